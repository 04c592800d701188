/*
 * Checks whether the client of an IPC request may make it, then passes the request to the handler
 * registered for its kind. handle_ipc_request first gathers the sender, the current settings and
 * the registration in a Call. The access check and the handler both work from that Call, so they
 * judge by the same settings. A kind can have one handler, and a request whose kind has none is
 * answered with NotSupported.
 */
#include "actor_ipc/dispatcher.h"

#include <stdexcept>

#include "actor_configuration/state.h"
#include "child_process/user_session.h"
#include "events/log.h"
#include "privileged_collection/privileged_collection.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"
#include "vayl_ipc/unregistered.h"

namespace actor_ipc {

namespace {

// The consumers rule comes first and spares nobody: on a managed device even root gets
// InvalidAccountType. With root_if_managed, root is needed on a managed device only. Other kinds
// of access pass.
Outcome<> check_access(vayl_ipc::Access access, const Call& call) {
  using enum vayl_ipc::Access;
  if (access == consumers && call.is_managed())
    return std::unexpected(IpcStatus::InvalidAccountType);
  bool needs_root = access == root || (access == root_if_managed && call.is_managed());
  if (needs_root && !call.is_root()) return std::unexpected(IpcStatus::NotAuthorized);
  return {};
}

}  // namespace

Task<Outcome<>> outcome_when_made(Task<settings_manager::Answer> change) {
  co_return actor_configuration::outcome_of(co_await std::move(change));
}

IpcStatus Call::why_unregistered() const {
  return vayl_ipc::why_unregistered(daemon.configuration.registration.value());
}

users::UserId Call::user() const {
  return privileged_collection::user_behind(
      {.process = client.process_id, .user = {client.user_id}});
}

bool Call::is_at_mac() const {
  if (user() == users::UserId()) return true;
  // Two layers again: the lookup may fail, and it may find nobody at the console. Both give false,
  // as an empty inner value equals no user id.
  const auto console_user = child_process::current_console_user();
  return console_user && *console_user == user().value;
}

bool Call::is_somebody_else_at_mac() const {
  // Not the plain opposite of is_at_mac. A failed lookup and an empty console both become nullopt
  // here, so with nobody at the console an ordinary user gets false from both methods.
  return !is_at_mac() && child_process::current_console_user().value_or(std::nullopt);
}

bool Call::is_managed() const {
  // Either sign is enough: an organization in the settings, or one in the registration, which may
  // be absent.
  return settings->organization || (registration && registration->config.organization());
}

Task<Outcome<>> Call::change(settings_manager::UserMutator mutator) const {
  return outcome_when_made(manager().update_user_prefs_with(std::move(mutator)));
}

void Dispatcher::add(vayl_ipc::RequestKind kind, Handler handler) {
  // emplace keeps the first handler and reports false for the second, so a kind registered twice
  // is a programming error that shows at once.
  if (!handlers_.emplace(kind, std::move(handler)).second)
    throw std::logic_error("two handlers for " + std::string(to_text(kind)));
}

Task<IpcResponse> Dispatcher::handle_ipc_request(vayl_ipc::IpcRequest request,
                                                 const ipc_socket::ClientInfo& sender) const {
  Call call{.daemon = daemon_,
            .client = sender,
            .settings = daemon_.configuration.settings.configuration().value(),
            .registration = daemon_.configuration.registration.value().get_registration()};
  if (auto allowed = check_access(access_to(request.kind()), call); !allowed) {
    LOG_INFO("Refused IPC request")
        .with("request", request.kind())
        .with("exec_context", sender.exec_context);
    return ready(allowed.error());
  }
  auto handler = handlers_.find(request.kind());
  if (handler == handlers_.end()) return ready(IpcStatus::NotSupported);
  return handler->second(request, std::move(call));
}

// handle_ipc_request is no coroutine but returns the handler's task as it is. An answer known at
// once therefore has to be wrapped in a task of its own.
Task<IpcResponse> Dispatcher::ready(IpcResponse response) { co_return response; }

// Only a failed ask becomes Timeout. A response that did come is passed on unchanged, even if it
// holds an error status.
Task<IpcResponse> Dispatcher::relay(Task<std::expected<IpcResponse, bus::RequestError>> asked) {
  co_return (co_await std::move(asked)).value_or(IpcStatus::Timeout);
}

}  // namespace actor_ipc
