/*
 * Answers the daemon's requests for a token from the computer's identity provider. The follower
 * picks such requests out of the updates and spawns a serve() task for each, so that a slow one
 * does not hold up the next. serve() waits for acquire(), which turns a timeout or an error of the
 * provider into an outcome, and reports that with the request's id.
 */
#include "sign_in/silent_sign_in.h"

#include "events/log.h"

namespace sign_in {

using async::Task;
using vayl_ipc::SsoTokenError;
using vayl_ipc::SsoTokenOutcome;
using vayl_ipc::update::RequestSsoToken;

namespace {

constexpr auto patience = std::chrono::seconds(50);

Task<SsoTokenOutcome> acquire(host::IdentityProvider* provider, vayl_ipc::Entra entra) {
  auto tokens =
      co_await async::timeout(patience, provider->acquire_token_silently(std::move(entra.client_id),
                                                                         std::move(entra.tenant_id),
                                                                         std::move(entra.scopes)));
  // Two results are nested: the outer one is empty when time ran out, the inner one holds the
  // provider's own error.
  if (!tokens) co_return vayl_ipc::SsoTokenFailure{SsoTokenError::TimedOut};
  if (!*tokens) co_return vayl_ipc::SsoTokenFailure{tokens->error()};
  co_return **std::move(tokens);
}

}  // namespace

SilentSignIn::SilentSignIn(const ipc_manager::IpcManager& manager, host::IdentityProvider& provider)
    : calls_(manager.calls()),
      provider_(provider),
      updates_(manager.updates().follow([this](const vayl_ipc::TransientUpdate& update) {
        const auto* request = std::get_if<RequestSsoToken>(&update);
        if (!request) return;
        // A task stops when its handle goes, so running ones stay in the list and only ended ones
        // are dropped.
        requests_.remove_if([](const auto& task) { return task.ended(); });
        requests_.push_back(async::spawn_local("silent sign-in", serve(*request)));
      })) {}

Task<> SilentSignIn::serve(RequestSsoToken request) {
  auto outcome = co_await acquire(&provider_, std::get<vayl_ipc::Entra>(request.provider));
  auto reported = co_await calls_.report_sso_token(request.id, std::move(outcome));
  if (!reported) LOG_ERROR("Could not report the token").with("err", reported.error());
}

}  // namespace sign_in
