#pragma once

#include <functional>
#include <map>
#include <memory>

#include "actor_configuration/configuration_actor.h"
#include "async/broadcast.h"
#include "bus/send.h"
#include "dns_log/entry.h"
#include "ipc_socket/ipc_socket.h"
#include "users/users.h"
#include "vayl_ipc/messages.h"

namespace stats {
class StatisticsRecorder;
}

namespace actor_ipc {

namespace request = vayl_ipc::request;
using async::Task;
using vayl_ipc::IpcResponse;
using vayl_ipc::IpcStatus;
using vayl_ipc::Outcome;

// The parts of the daemon that handlers use directly instead of over the bus. All are thread-safe.
struct Daemon {
  actor_configuration::ConfigurationActorInitOutput configuration;
  std::shared_ptr<stats::StatisticsRecorder> recorder;
  std::function<std::string()> dump_tasks;
  // Log entries of the DNS proxy. Clients get them while the settings have DNS logging on.
  async::BroadcastSender<dns_log::DnsLogEntry> dns_log{1024};
};

// The context in which a handler answers its request.
struct Call {
  const Daemon& daemon;                  // outlives the handler
  const ipc_socket::ClientInfo& client;  // so does this
  // As they were when the request came.
  settings::SharedConfiguration settings;
  std::shared_ptr<const registration::Registration> registration;  // null when there is none
  // The answer to a request that needs a registration, if there is none.
  IpcStatus why_unregistered() const;

  bool is_root() const { return client.exec_context == ipc_socket::ExecContext::Privileged; }
  // The person for whom the client works. A collector that the daemon runs as "nobody" works for
  // whoever has asked for it.
  users::UserId user() const;
  // Whether that person, or root, is the one who sits at the Mac.
  bool is_at_mac() const;
  // Whether another person does, and this one's session is in the background or remote.
  bool is_somebody_else_at_mac() const;
  bool is_managed() const;  // by an organisation: enrolled with one, or told by policy to be
  const settings_manager::VaylSettingsManager& manager() const {
    return daemon.configuration.settings;
  }
  Task<Outcome<>> change(settings_manager::UserMutator mutator) const;
};

// Checks who may send a request, and hands it to its handler. One without a handler is answered
// NotSupported. Handlers are added by topic (topics.h) before the first request comes; then they
// run side by side, each on a task of its own.
class Dispatcher {
 public:
  explicit Dispatcher(Daemon daemon) : daemon_(std::move(daemon)) {}

  // `handler(request, call)` returns the request's Answer, an Outcome of it, or a Task of that.
  template <vayl_ipc::Request R, class F>
  void on(F handler) {
    add(R::request_kind, [handler](const vayl_ipc::IpcRequest& request, Call call) {
      return respond<R>(handler(*request.as<R>(), std::move(call)));
    });
  }

  // For a request that changes one of the user's settings: `mutator_for(request.value)`.
  template <vayl_ipc::Request R, class F>
  void on_change(F mutator_for) {
    on<R>([mutator_for](R request, const Call& call) {
      if constexpr (std::is_empty_v<R>) {
        return call.change(mutator_for());
      } else {
        return call.change(mutator_for(std::move(request.value)));
      }
    });
  }

  // For one that an actor answers itself: a vayl_ipc::Forwarded. Those for which `is_barred` holds
  // are refused.
  template <class Message>
  void forward(bool (Call::*is_barred)() const = nullptr) {
    using R = decltype(Message::request);
    add(R::request_kind, [is_barred](const vayl_ipc::IpcRequest& request, const Call& call) {
      if (is_barred && (call.*is_barred)()) return ready(IpcStatus::NotAuthorized);
      return relay(bus::ask(Message{*request.as<R>(), !call.is_root()}, bus::no_timeout));
    });
  }

  bool handles(vayl_ipc::RequestKind kind) const { return handlers_.contains(kind); }

  // The sender's description outlives the task.
  Task<IpcResponse> handle_ipc_request(vayl_ipc::IpcRequest request,
                                       const ipc_socket::ClientInfo& sender) const;

 private:
  using Handler = std::function<Task<IpcResponse>(const vayl_ipc::IpcRequest&, Call)>;

  void add(vayl_ipc::RequestKind kind, Handler handler);
  static Task<IpcResponse> ready(IpcResponse response);
  static Task<IpcResponse> relay(Task<std::expected<IpcResponse, bus::RequestError>> asked);

  template <class R>
  static Task<IpcResponse> respond(Outcome<typename R::Answer> outcome) {
    return ready(vayl_ipc::response_to<R>(std::move(outcome)));
  }
  template <class R>
  static Task<IpcResponse> respond(Task<Outcome<typename R::Answer>> outcome) {
    co_return vayl_ipc::response_to<R>(co_await std::move(outcome));
  }

  Daemon daemon_;
  std::map<vayl_ipc::RequestKind, Handler> handlers_;
};

// Waits for a change of the settings, and returns the outcome that the client is told.
Task<Outcome<>> outcome_when_made(Task<settings_manager::Answer> change);

// Asks an actor on behalf of a client, who has a time-out of its own.
template <bus::Request M>
Task<Outcome<typename M::Answer>> ask_actor(M message) {
  auto answer = co_await bus::ask(std::move(message), bus::no_timeout);
  if (!answer) co_return std::unexpected(IpcStatus::Timeout);
  co_return std::move(*answer);
}

}  // namespace actor_ipc
