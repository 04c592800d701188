#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "connection_quality/polling.h"
#include "ipc_manager/calls.h"
#include "state/state.h"

namespace connection_quality {

struct BusyApp {
  std::string name;
  double percent = 0;
  bool operator==(const BusyApp&) const = default;
};
struct BatteryReading {
  double level_percent = 0;
  bool charging = false;
  std::optional<std::uint32_t> cycles;
  bool operator==(const BatteryReading&) const = default;
};
struct WifiReading {
  int rssi_dbm = 0;
  std::chrono::seconds age{};  // when the daemon told it
  bool operator==(const WifiReading&) const = default;
};

// How busy the computer is at one moment.
struct SystemLoadSample {
  double cpu_percent = 0;
  double memory_percent = 0;
  double memory_total_gb = 0;
  std::uint32_t cpu_count = 0;
  std::vector<BusyApp> cpu_by_app, memory_by_app;  // the busiest first
  double disk_percent = 0;
  std::optional<BatteryReading> battery;
  std::optional<WifiReading> wifi;
  bool operator==(const SystemLoadSample&) const = default;

  static SystemLoadSample of(const api_wire::SystemLoadFfi& load);
};

struct SystemLoadState {
  std::vector<SystemLoadSample> samples;  // at most 100, oldest first
  std::uint64_t readings = 0;             // so that equal readings in a row are all told
  bool operator==(const SystemLoadState&) const = default;

  const SystemLoadSample* newest() const { return samples.empty() ? nullptr : &samples.back(); }
};

// Follows the load every five seconds while it is started.
class SystemLoadKeeper {
 public:
  // The calls outlive it.
  explicit SystemLoadKeeper(const ipc_manager::DaemonCalls& calls);

  const state::State<SystemLoadState>& state() const { return state_; }
  void start() { polling_.start(); }
  void pause() { polling_.pause(); }

 private:
  async::Task<> poll();

  const ipc_manager::DaemonCalls& calls_;
  state::State<SystemLoadState> state_;
  Polling polling_;
};

}  // namespace connection_quality
