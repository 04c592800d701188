#pragma once

#include "async/spawn.h"
#include "connection_quality/formats.h"
#include "ipc_manager/calls.h"
#include "state/events.h"
#include "state/state.h"

namespace connection_quality {

enum class VaylDiagOutcome : std::uint8_t { saved, failed, already_running };

struct CollectionResult {
  VaylDiagOutcome outcome{};
  std::string path;                            // of the archive, when it was saved
  std::optional<timing::WallTime> oldest_log;  // that is in it, when that is known
};

// Has the daemon collect diagnostics, and puts the archive where the user finds it. That takes
// minutes, so it goes on when the page is left: this lives as long as the app.
class TroubleshootingKeeper {
 public:
  // The calls outlive it.
  explicit TroubleshootingKeeper(const ipc_manager::DaemonCalls& calls) : calls_(calls) {}

  // The collection that is running, if any.
  const state::State<std::optional<vayl_ipc::DiagnosticsCollection>>& running() const {
    return running_;
  }
  const state::Events<CollectionResult>& results() const { return results_; }

  void collect(vayl_ipc::DiagnosticsCollection kind);
  // How far back the daemon's logs reach; nothing when it does not tell.
  async::Task<std::optional<timing::WallTime>> oldest_log_time();

 private:
  using Status = std::optional<vayl_ipc::DiagnosticsCollectionStatus>;

  async::Task<> run(vayl_ipc::DiagnosticsCollection kind);
  async::Task<CollectionResult> collect_to(vayl_ipc::DiagnosticsCollection kind, std::string path);
  async::Task<Status> wait_for_end();

  const ipc_manager::DaemonCalls& calls_;
  state::State<std::optional<vayl_ipc::DiagnosticsCollection>> running_;
  state::Events<CollectionResult> results_;
  async::TaskHandle<> collecting_;
};

// Covers the last 5 hours.
Text coverage_text(std::chrono::nanoseconds span, const Texts& texts);

}  // namespace connection_quality
