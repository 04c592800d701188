/*
 * Looks accounts up in one folder, where each file's name is the account's. Every question reads
 * the files anew, so nothing is kept between calls. renew_identity_tokens() goes back to the file
 * by name for the tokens, but takes the tenant from the account it is given.
 */
#include "platform/identity_accounts.h"

#include <filesystem>
#include <fstream>

#include "platform/paths.h"

namespace platform {

namespace {

std::filesystem::path folder() { return resolve("/var/db/platform/identity_accounts"); }

std::vector<std::string> values(const std::string& account, std::string_view key) {
  std::vector<std::string> found;
  std::ifstream file(folder() / account);
  // Pairs are split at any whitespace, not at line ends, so a line of one word or three would
  // shift all pairs after it. A file that cannot be opened gives an empty list.
  for (std::string word, value; file >> word >> value;)
    if (word == key) found.push_back(value);
  return found;
}

}  // namespace

std::vector<IdentityAccount> identity_accounts() {
  std::vector<IdentityAccount> accounts;
  std::error_code failure;
  std::filesystem::directory_iterator file(folder(), failure);
  // A missing folder gives no accounts, and an error on the way ends the list with those found so
  // far.
  for (; !failure && file != std::filesystem::directory_iterator(); file.increment(failure)) {
    const std::string name = file->path().filename();
    accounts.push_back({name, values(name, "tenant")});
  }
  return accounts;
}

std::optional<IdentityTokens> renew_identity_tokens(const IdentityAccount& account,
                                                    const std::string&,
                                                    const std::vector<std::string>&) {
  const auto id_token = values(account.name, "id_token");
  const auto access_token = values(account.name, "access_token");
  if (account.tenants.empty() || id_token.empty() || access_token.empty()) return std::nullopt;
  return IdentityTokens{account.tenants[0], id_token[0], access_token[0]};
}

}  // namespace platform
