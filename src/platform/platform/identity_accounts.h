// The accounts at identity providers that the user has signed in to on this computer.
//
// On Linux each is a file in /var/db/platform/identity_accounts below the root, with lines of two
// words: "tenant ID" for each directory that knows the account, "id_token" and "access_token". One
// without tokens wants the user to sign in.

#pragma once

#include <optional>
#include <string>
#include <vector>

namespace platform {

struct IdentityAccount {
  std::string name;
  std::vector<std::string> tenants;
};
std::vector<IdentityAccount> identity_accounts();

struct IdentityTokens {
  std::string tenant;
  std::string id_token;
  std::string access_token;
};
// Fresh ones, for this program of the provider's. Never asks the user: nothing where it would have
// to.
std::optional<IdentityTokens> renew_identity_tokens(const IdentityAccount& account,
                                                    const std::string& client_id,
                                                    const std::vector<std::string>& scopes);

}  // namespace platform
