/*
 * Takes acquire_token_silently() through its errors in the order in which the code checks them.
 * Accounts are files that add_account() writes, and each step adds or rewrites one, so the steps
 * build on each other and cannot be reordered. The temporary root has to exist before the first
 * account is written.
 */
#include "desktop/identity_accounts.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "async/testing.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace desktop {
namespace {

using vayl_ipc::SsoTokenError;

// In upper case, while the "work" account below gives the same id in lower case: they must match
// all the same.
const std::string tenant = "8F14E45F-CEEA-467F-A2F4-5E3B1C0D9A77";
// Serves both as a valid client id and as a directory that is not the wanted one.
const std::string other = "00000000-0000-0000-0000-000000000001";

// An account's file; without tokens when it wants the user to sign in.
void add_account(const std::string& name, const std::string& known_to, bool has_tokens = true) {
  const std::string folder = platform::resolve("/var/db/platform/identity_accounts");
  std::filesystem::create_directories(folder);
  // Opening empties a file of that name, so a second call for "work" replaces the account and does
  // not add one.
  std::ofstream file(folder + "/" + name);
  file << "tenant " << known_to << "\n";
  if (has_tokens) file << "id_token an-id\naccess_token an-access\n";
}

ASYNC_TEST_ON_THREADS(IdentityAccounts, GiveTokensOfTheOneAccountThatFits) {
  const platform::TemporaryRoot root;
  IdentityAccounts accounts;
  const auto ask = [&](const std::string& client, const std::string& directory,
                       std::vector<std::string> scopes) {
    return accounts.acquire_token_silently(client, directory, std::move(scopes));
  };
  // Neither "app" nor "acme.example" is a UUID. No account exists yet, so an answer of
  // InvalidConfiguration and not NoAccount shows that the arguments are checked first.
  EXPECT_EQ((co_await ask("app", tenant, {"a"})).error(), SsoTokenError::InvalidConfiguration);
  EXPECT_EQ((co_await ask(other, "acme.example", {"a"})).error(),
            SsoTokenError::InvalidConfiguration);
  EXPECT_EQ((co_await ask(other, tenant, {})).error(), SsoTokenError::InvalidConfiguration);
  // One good scope does not make up for a blank one.
  EXPECT_EQ((co_await ask(other, tenant, {"a", " \t"})).error(),
            SsoTokenError::InvalidConfiguration);

  // This account has tokens but belongs to another directory, so it is passed over.
  add_account("private", other);
  EXPECT_EQ((co_await ask(other, tenant, {"a"})).error(), SsoTokenError::NoAccount);
  // It fits, but there is nothing to renew from.
  add_account("work", "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77", false);
  EXPECT_EQ((co_await ask(other, tenant, {"a"})).error(), SsoTokenError::InteractionRequired);
  add_account("work", "8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77");
  // The blanks around the scope do not make it blank. "private" is still there and must not count
  // as a second account.
  const auto tokens = co_await ask(other, tenant, {" a "});
  CO_ASSERT(tokens);
  EXPECT_EQ(tokens->access_token.reveal(), "an-access");
  // Now two accounts fit, though both have tokens.
  add_account("second", tenant);
  EXPECT_EQ((co_await ask(other, tenant, {"a"})).error(), SsoTokenError::MultipleAccounts);
}

}  // namespace
}  // namespace desktop
