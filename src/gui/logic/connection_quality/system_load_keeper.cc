/*
 * Turns the daemon's load reports into a bounded history that the GUI can follow. The polling
 * calls poll() on a period; an answer is converted from fractions and kilobytes to percent and
 * gigabytes, and appended to the state in one change. When no answer comes, the history stays as
 * it was. The polling callback holds this object's address, so the keeper must stay where it was
 * built.
 */
#include "connection_quality/system_load_keeper.h"

namespace connection_quality {

namespace {

constexpr auto poll_period = std::chrono::seconds(5);
constexpr std::size_t most_samples = 100;
// For example, 16'777'216 kB of memory become 16.0.
constexpr double kilobytes_per_gb = 1'048'576;

std::vector<BusyApp> in_percent(const std::vector<api_wire::ProcessLoadFfi>& processes) {
  std::vector<BusyApp> apps;
  for (const auto& process : processes) apps.push_back({process.name, process.pct * 100.0});
  return apps;
}

}  // namespace

SystemLoadSample SystemLoadSample::of(const api_wire::SystemLoadFfi& load) {
  SystemLoadSample sample{
      .cpu_percent = load.cpu_pct * 100.0,
      .memory_percent = load.ram_used_pct * 100.0,
      .memory_total_gb = static_cast<double>(load.ram_total_kb) / kilobytes_per_gb,
      .cpu_count = load.num_cpus,
      .cpu_by_app = in_percent(load.cpu_pct_by_app),
      .memory_by_app = in_percent(load.ram_used_pct_by_app),
      .disk_percent = load.disk_used_pct * 100.0,
      .battery = {},
      .wifi = {}};
  if (const auto& battery = load.battery)
    sample.battery = {battery->battery_pct * 100.0, battery->battery_charging,
                      battery->battery_cycles};
  if (const auto& wifi = load.wifi_signal)
    sample.wifi = {wifi->strength_dbm, std::chrono::seconds(wifi->age_secs)};
  return sample;
}

SystemLoadKeeper::SystemLoadKeeper(const ipc_manager::DaemonCalls& calls)
    : calls_(calls), polling_("system load", poll_period, [this] { return poll(); }) {}

async::Task<> SystemLoadKeeper::poll() {
  const auto load = value_of(co_await calls_.get_system_load(), "system load");
  if (!load) co_return;
  state_.change([&](SystemLoadState& state) {
    state.samples.push_back(SystemLoadSample::of(*load));
    // The push comes first, so the size reaches 101 for a moment before the oldest goes. At five
    // seconds a sample, 100 of them span at least eight minutes.
    if (state.samples.size() > most_samples) state.samples.erase(state.samples.begin());
    ++state.readings;
  });
}

}  // namespace connection_quality
