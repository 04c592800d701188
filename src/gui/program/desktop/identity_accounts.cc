/*
 * Gets tokens for a directory without asking the user, and gives up with a distinct error wherever
 * a choice or a sign-in would be needed. The arguments are checked first, then the computer's
 * accounts are narrowed down to one, and its renewed tokens are checked last. All this may block,
 * so it runs through async::blocking().
 */
#include "desktop/identity_accounts.h"

#include <algorithm>

#include "async/blocking.h"
#include "platform/identity_accounts.h"
#include "uuid/identifier.h"

namespace desktop {

namespace {

using Result = host::IdentityProvider::Result;
using vayl_ipc::SsoTokenError;

Result acquire(const std::string& client_id, const std::string& tenant_id,
               const std::vector<std::string>& scopes) {
  const auto client = uuid::Uuid::from_text(client_id), tenant = uuid::Uuid::from_text(tenant_id);
  const auto is_blank = [](const std::string& scope) {
    return scope.find_first_not_of(" \t") == scope.npos;
  };
  // One blank scope spoils the whole request. Scopes with blanks around a word pass, and are
  // handed on as they are.
  if (!client || !tenant || scopes.empty() || std::ranges::any_of(scopes, is_blank))
    return std::unexpected(SsoTokenError::InvalidConfiguration);

  // Compares ids and not spellings, so upper and lower case match. An unreadable id gives an empty
  // value, which differs from `tenant`, known here to be valid.
  const auto is_tenant = [&](const std::string& id) { return uuid::Uuid::from_text(id) == tenant; };
  auto accounts = platform::identity_accounts();
  std::erase_if(accounts, [&](const platform::IdentityAccount& account) {
    return std::ranges::none_of(account.tenants, is_tenant);
  });
  if (accounts.empty()) return std::unexpected(SsoTokenError::NoAccount);
  // With two that fit there is no ground for a choice, so neither is asked for tokens.
  if (accounts.size() > 1) return std::unexpected(SsoTokenError::MultipleAccounts);

  auto tokens = platform::renew_identity_tokens(accounts[0], client->to_text(), scopes);
  if (!tokens) return std::unexpected(SsoTokenError::InteractionRequired);
  // An account may belong to several tenants, so its tokens can be for another one than was asked
  // for.
  if (!is_tenant(tokens->tenant)) return std::unexpected(SsoTokenError::TenantMismatch);
  if (tokens->id_token.empty() || tokens->access_token.empty())
    return std::unexpected(SsoTokenError::TokenUnavailable);
  return vayl_ipc::SsoTokens{secret::Text(std::move(tokens->id_token)),
                             secret::Text(std::move(tokens->access_token))};
}

}  // namespace

async::Task<Result> IdentityAccounts::acquire_token_silently(std::string client_id,
                                                             std::string tenant_id,
                                                             std::vector<std::string> scopes) {
  // The closure owns the three arguments, so the work does not depend on the caller's strings.
  co_return co_await async::blocking(
      [client = std::move(client_id), tenant = std::move(tenant_id), wanted = std::move(scopes)] {
        return acquire(client, tenant, wanted);
      });
}

}  // namespace desktop
