// How busy the computer is, for the app and for the service. Every share is one of the whole
// computer, from 0 to 1.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "record/record.h"

namespace machine {

struct CpuPctByApp {
  std::string name;
  float cpu_pct = 0;
  RECORD(CpuPctByApp);
};

struct RamUsagePctByApp {
  std::string name;
  float ram_used_pct = 0;
  RECORD(RamUsagePctByApp);
};

struct BatteryInfo {
  float battery_pct = 0;
  std::optional<std::uint32_t> battery_cycles;
  bool battery_charging = false;
  RECORD(BatteryInfo);
};

struct WifiSignal {
  std::int32_t strength_dbm = 0;
  std::uint64_t age_secs = 0;
  RECORD(WifiSignal);
};

struct SystemLoad {
  float cpu_pct = 0;
  std::vector<CpuPctByApp> cpu_pct_by_app;  // the busiest first
  float ram_used_pct = 0;
  std::vector<RamUsagePctByApp> ram_used_pct_by_app;  // the largest first
  std::uint64_t ram_total_kb = 0;
  std::uint64_t num_cpus = 0;
  float disk_used_pct = 0;
  std::optional<BatteryInfo> battery;
  std::optional<WifiSignal> wifi_signal;
  RECORD(SystemLoad);
};

}  // namespace machine
