/*
 * Plays the daemon within the test's own process: connect() hands the app a Session with the
 * receiving ends of two new channels, and tell() and die() send into the other ends. Each
 * connection replaces both senders, so there must have been one before anything is sent.
 */
#include "ipc_manager/test_daemon.h"

namespace ipc_manager {

using async::Task;

namespace {

template <class Result>
Task<Result> refuse() {
  co_return std::unexpected(vayl_ipc::IpcError::of(vayl_ipc::IpcStatus::NotSupported));
}

}  // namespace

DaemonCalls refusing_calls() {
  DaemonCalls calls;
// Both kinds are refused alike, so no listed request is left as an empty std::function, which
// would throw when called.
#define READS(name) calls.name = [](auto&&...) { return refuse<ResultOf<decltype(calls.name)>>(); };
#define CHANGES READS
#include "ipc_manager/calls.inc"
  return calls;
}

Task<std::expected<Session, std::string>> TestDaemon::connect() {
  if (!is_running || !is_accepting) co_return std::unexpected("nobody is there");
  if (time_to_connect > async::Duration()) co_await async::sleep(time_to_connect);
  ++connections;
  auto [status_sender, statuses] = async::unbounded_channel<daemon_status::DaemonStatus>();
  auto [update_sender, updates] = async::unbounded_channel<vayl_ipc::TransientUpdate>();
  statuses_ = std::move(status_sender);
  updates_ = std::move(update_sender);
  is_silenced_ = false;
  const auto suppress = [this](const vayl_ipc::SuppressBroadcastMode& mode) {
    return silence(std::get<vayl_ipc::OnDemand>(mode).suppress);
  };
  co_return Session{calls, suppress, std::move(statuses), std::move(updates)};
}

Task<> TestDaemon::silence(bool is_wanted) {
  is_silenced_ = is_wanted;
  co_return;
}

Task<bool> TestDaemon::is_daemon_running() { co_return is_running; }

void TestDaemon::die() {
  is_running = false;
  // Sent past the silence that tell() respects, so the app hears of the loss even then.
  updates_->send(vayl_ipc::update::IpcError());
}

}  // namespace ipc_manager
