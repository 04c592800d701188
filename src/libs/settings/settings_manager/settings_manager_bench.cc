// How long a change of the settings takes until everybody knows.

#include "settings_manager/settings_manager.h"

#include <benchmark/benchmark.h>

#include <filesystem>

#include "async/runtime.h"
#include "async/task_set.h"
#include "fs/atomic_write.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "settings/global_configuration.h"
#include "settings/network_policy_settings.h"
#include "settings_manager/mutators.h"

namespace settings_manager {
namespace {

using namespace std::chrono_literals;
using async::Task;

constexpr int subscribers = 10;

// Sends one message each time changed() wakes it, so that the benchmark can count who has seen a
// change. changed() gives false once the channel has ended, and that ends the loop.
Task<> follow(settings::ConfigurationReceiver settings, async::UnboundedSender<int> seen) {
  while (co_await settings.changed()) seen.send(settings.latest()->unpause_time.is_none());
}

// The layer has no file.
Task<> pause(benchmark::State* state) {
  auto manager = co_await VaylSettingsManager::start({});
  auto [sender, seen] = async::unbounded_channel<int>();
  async::TaskSet<> following;
  for (int i = 0; i < subscribers; ++i) {
    following.spawn("subscriber", follow(manager.configuration(), sender));
  }
  bool paused = false;
  for (auto _ : *state) {
    // Zero and nullopt take turns so that each pass gives a new configuration. Subscribers are not
    // woken for an equal one, and the receives below would then wait forever.
    paused = !paused;
    std::ignore = co_await manager.pause(paused ? std::optional(0s) : std::nullopt);
    for (int i = 0; i < subscribers; ++i) co_await seen.receive();
  }
}

// Most of this is the disk's work.
Task<> change_preference(benchmark::State* state) {
  auto manager = co_await VaylSettingsManager::start({});
  bool on = false;
  for (auto _ : *state) {
    on = !on;
    std::ignore = co_await manager.update_user_prefs_with(set_always_on(on));
  }
}

// From the file's change to the new configuration, less the second for which it must be quiet.
Task<> change_policy(benchmark::State* state) {
  std::string next = paths::mdm_path_override() + ".next";
  auto manager = co_await VaylSettingsManager::start({});
  std::ignore =
      co_await manager.update_api(settings::NetworkPolicySettings{.mdm_file_debounce_secs = 1});
  auto configuration = manager.configuration();
  // The update above may count as a change. Taking the latest value marks it as seen, so that the
  // first changed() waits for the file.
  configuration.latest();
  int number = 0;
  for (auto _ : *state) {
    // The number makes each support URL differ from the last, as an equal configuration would wake
    // nobody.
    std::ignore = fs::atomic_write_with(next, "<dict><key>support_url</key><string>" +
                                                  std::to_string(++number) + "</string></dict>");
    auto start = async::now();
    std::filesystem::rename(next, paths::mdm_path_override());
    co_await configuration.changed();
    // With 1.2 seconds between the rename and the wake-up, 0.2 seconds are reported.
    state->SetIterationTime(std::chrono::duration<double>(async::now() - start - 1s).count());
  }
}

void run(benchmark::State& state, Task<> (*measure)(benchmark::State*)) {
  // Declared before the runtime and so destroyed after it.
  platform::TemporaryRoot root;
  std::ignore = paths::create_data_dir();
  async::Runtime runtime;
  runtime.block_on(measure(&state));
}
BENCHMARK_CAPTURE(run, setting_seen_by_ten, pause)->UseRealTime();
BENCHMARK_CAPTURE(run, setting_with_a_file, change_preference)->UseRealTime();
// The manual time leaves out the quiet second, so the count is fixed: the benchmark would
// otherwise repeat the slow passes until the small times add up.
BENCHMARK_CAPTURE(run, managed_policy, change_policy)->UseManualTime()->Iterations(5);

}  // namespace
}  // namespace settings_manager
