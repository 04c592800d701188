// The app's one connection to the daemon: made, watched, and made again when it is lost.
//
//   IpcManager manager(link);
//   co_await manager.initialize();
//   auto following = manager.status().follow(show);
//   CO_TRY(co_await manager.calls().set_always_on(true));
//
//   state        problem()               leads to
//   connected    none; not_responding    a broken connection, or a daemon that stays silent: lost
//                while the status is late
//   lost         why, for the user       each call tries to connect; besides, so does the manager,
//                                        after 1, 2, 4, 8 and then every 16 seconds
//
// After each new connection the followers get the status, and updates() tells that everything may
// have changed meanwhile.

#pragma once

#include <memory>
#include <optional>

#include "async/spawn.h"
#include "ipc_manager/daemon_link.h"
#include "record/record.h"
#include "state/events.h"
#include "state/single_flight.h"
#include "state/state.h"

namespace ipc_manager {

enum class DaemonConnectionProblem : std::uint8_t {
  connection_lost,
  not_running,
  connection_refused,  // it runs, and does not take connections
  not_responding,
};
ENUMERATION(DaemonConnectionProblem);

class IpcManager {
 public:
  // The link outlives it.
  explicit IpcManager(DaemonLink& link);
  IpcManager(const IpcManager&) = delete;

  // Connects, and keeps trying from then on. Completes after the first attempt, however it ended.
  async::Task<> initialize();

  // The calls fail with a DaemonUnavailable while the daemon cannot be reached.
  const DaemonCalls& calls() const { return calls_; }

  const state::State<daemon_status::DaemonStatus>& status() const { return status_; }
  // Each status that the daemon tells, also one that is not new.
  const state::Events<daemon_status::DaemonStatus>& statuses() const { return statuses_; }
  const state::Events<vayl_ipc::TransientUpdate>& updates() const { return updates_; }
  const state::State<std::optional<DaemonConnectionProblem>>& problem() const { return problem_; }

  // Asks for the status, and tells it to those who follow statuses().
  async::Task<> sync_daemon_status();
  // Has the daemon keep its broadcasts to itself, as while the computer sleeps.
  async::Task<> set_suppress_broadcast(bool suppress);
  // Does what follows a new connection: the app may have missed some of the daemon's broadcasts.
  async::Task<> catch_up();

 private:
  using SharedSession = std::shared_ptr<Session>;
  template <class Result>
  using Request = std::function<async::Task<Result>(const DaemonCalls&)>;

  template <bool is_change, class Result, class... Parameters>
  std::function<async::Task<Result>(Parameters...)> with_rules(
      std::function<async::Task<Result>(Parameters...)> DaemonCalls::* call);
  template <class Result>
  async::Task<Result> read(Request<Result> request);
  template <class Result>
  async::Task<Result> change(Request<Result> request);

  async::Task<vayl_ipc::IpcResult<SharedSession>> session();
  async::Task<vayl_ipc::IpcResult<>> connect();
  async::Task<vayl_ipc::IpcResult<Session>> open_session();
  async::Task<> notice_slow_connection();
  async::Task<vayl_ipc::IpcResult<>> ping(SharedSession session);
  async::Task<> synchronize(SharedSession session);
  async::Task<> listen(SharedSession session);

  void give_up(const SharedSession& session);
  void on_lost();
  async::Task<> reconnect();

  void on_status(daemon_status::DaemonStatus status);
  void on_status_answer(daemon_status::DaemonStatus status, std::uint64_t told_before);
  void on_update(vayl_ipc::TransientUpdate update);
  bool is_for_this_user() const;

  DaemonLink& link_;
  DaemonCalls calls_;
  state::State<daemon_status::DaemonStatus> status_;
  state::Events<daemon_status::DaemonStatus> statuses_;
  state::Events<vayl_ipc::TransientUpdate> updates_;
  state::State<std::optional<DaemonConnectionProblem>> problem_;
  // The session of the user in front; nothing until the daemon tells of several users.
  std::optional<std::uint32_t> session_in_front_;

  SharedSession session_;  // null while there is none
  std::uint64_t statuses_told_ = 0;
  state::SingleFlight<vayl_ipc::IpcResult<>> connecting_;
  async::TaskHandle<> listening_;
  async::TaskHandle<> reconnecting_;
};

}  // namespace ipc_manager
