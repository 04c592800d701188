#pragma once

#include "connection_quality/dex_keeper.h"
#include "connection_quality/diagnostics_keeper.h"
#include "connection_quality/speed_test_keeper.h"
#include "connection_quality/system_load_keeper.h"

namespace connection_quality {

// What the diagnostics page follows. It is made when the page is opened, and goes when it is left.
class Diagnostics {
 public:
  // All outlive it.
  Diagnostics(const ipc_manager::DaemonCalls& calls, FrequentStats& frequent_stats,
              SpeedTestKeeper& app_speed_test);

  // While the page can be seen. What was measured stays in a pause.
  void start();
  void pause();

  DiagnosticsKeeper connection;
  SystemLoadKeeper load;
  DexKeeper dex;
  SpeedTestKeeper& speed_test;

 private:
  state::Following speed_tests_;
};

}  // namespace connection_quality
