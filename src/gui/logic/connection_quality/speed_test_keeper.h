#pragma once

#include "async/spawn.h"
#include "connection_quality/speed_tests.h"
#include "ipc_manager/calls.h"
#include "state/state.h"

namespace connection_quality {

// Starts speed tests and follows them, once a second. Lives as long as the app, since the daemon
// tells it only once how a test has ended.
class SpeedTestKeeper {
 public:
  // The calls outlive it.
  explicit SpeedTestKeeper(const ipc_manager::DaemonCalls& calls) : calls_(calls) {}

  const state::State<SpeedTestState>& state() const { return state_; }
  // Does nothing while one runs.
  void run();
  // Follows a test that another client has started, if one runs.
  void catch_up();

 private:
  using Answer = async::Task<vayl_ipc::IpcResult<std::string>>;

  async::Task<std::optional<SpeedTestState>> read(Answer answer);
  async::Task<> take_over();
  async::Task<> start_test();
  async::Task<> follow_test();
  SpeedTestState with_earlier_samples(SpeedTestState next) const;

  const ipc_manager::DaemonCalls& calls_;
  state::State<SpeedTestState> state_;
  async::TaskHandle<> working_;
};

}  // namespace connection_quality
