#pragma once

#include "connection_quality/dex_keeper.h"
#include "connection_quality/diagnostics_keeper.h"
#include "connection_quality/speed_test_keeper.h"
#include "connection_quality/system_load_keeper.h"

namespace connection_quality {

// Holds the keepers that the diagnostics page follows. Exists only while the page is open.
class Diagnostics {
 public:
  // The arguments must outlive this object.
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
