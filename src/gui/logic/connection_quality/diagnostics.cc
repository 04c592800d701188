/*
 * Starts and pauses the page's three keepers together and leaves the speed test alone, so a pause
 * does not end one under way.
 */
#include "connection_quality/diagnostics.h"

namespace connection_quality {

Diagnostics::Diagnostics(const ipc_manager::DaemonCalls& calls, FrequentStats& frequent_stats,
                         SpeedTestKeeper& app_speed_test)
    : connection(calls, frequent_stats), load(calls), dex(calls), speed_test(app_speed_test) {
  speed_test.catch_up();
  // A speed test loads the connection itself, so samples taken meanwhile must not be rated.
  speed_tests_ = speed_test.state().follow([this](const SpeedTestState& state) {
    connection.set_speed_test_running(state.phase == SpeedTestPhase::running);
  });
}

void Diagnostics::start() {
  connection.start();
  dex.start();
  load.start();
}

void Diagnostics::pause() {
  connection.pause();
  dex.pause();
  load.pause();
}

}  // namespace connection_quality
