// The daemon, as tests of the app have it:
//
//   TestDaemon daemon;
//   daemon.calls.set_always_on = [&](bool on) { return daemon.answer<>({}); };
//
// Requests that nobody has set an answer for are refused.

#pragma once

#include "async/time.h"
#include "ipc_manager/daemon_link.h"

namespace ipc_manager {

// A call that completes at once, with this result.
template <class T>
async::Task<vayl_ipc::IpcResult<T>> answer(vayl_ipc::IpcResult<T> result) {
  co_return result;
}
inline async::Task<vayl_ipc::IpcResult<>> done() { return answer<void>({}); }

// Calls that are all refused with IpcStatus::NotSupported.
DaemonCalls refusing_calls();

class TestDaemon : public DaemonLink {
 public:
  async::Task<std::expected<Session, std::string>> connect() override;
  async::Task<bool> is_daemon_running() override;

  // Nobody hears it while the app has asked for silence.
  void tell(daemon_status::DaemonStatus status) {
    if (!is_silenced_) statuses_->send(std::move(status));
  }
  void tell(vayl_ipc::TransientUpdate update) {
    if (!is_silenced_) updates_->send(std::move(update));
  }
  void die();

  DaemonCalls calls = refusing_calls();  // of the next connection
  bool is_running = true;
  bool is_accepting = true;
  async::Duration time_to_connect{};
  int connections = 0;

 private:
  async::Task<> silence(bool is_wanted);

  bool is_silenced_ = false;
  std::optional<async::UnboundedSender<daemon_status::DaemonStatus>> statuses_;
  std::optional<async::UnboundedSender<vayl_ipc::TransientUpdate>> updates_;
};

}  // namespace ipc_manager
