/*
 * Runs one diagnostics collection at a time, from the request to the copied archive, and tells how
 * it ended through an event. collect() marks the kind as running and spawns run(), which picks a
 * path for the copy, has the daemon start, asks once a second until it is done and copies the zip.
 * The running mark is cleared on success and on failure alike, or no later collection could start.
 */
#include "connection_quality/troubleshooting_keeper.h"

#include "connection_quality/polling.h"
#include "connection_quality/saved_files.h"
#include "platform/paths.h"

namespace connection_quality {

using async::Task;
using std::chrono::hours;
using std::chrono::minutes;
using std::chrono::seconds;
using vayl_ipc::DiagnosticsCollection;

namespace {

constexpr auto longest_collection = seconds(600);

std::string text_of(const std::optional<vayl_ipc::DiagnosticsCollectionStatus>& status) {
  return status ? record::to_debug(status->state) : "no answer";
}

}  // namespace

void TroubleshootingKeeper::collect(DiagnosticsCollection kind) {
  // The refusal goes out on the same event as real results, so listeners may hear it while the
  // first collection is still under way.
  if (*running_) return results_.tell({.outcome = VaylDiagOutcome::already_running});
  running_.set(kind);
  collecting_ = async::spawn_local("diagnostics collection", run(kind));
}

Task<> TroubleshootingKeeper::run(DiagnosticsCollection kind) {
  CollectionResult result{.outcome = VaylDiagOutcome::failed};
  if (const auto path = co_await new_output_path("vayl-debugging-info-", ".zip"))
    result = co_await collect_to(kind, *path);
  if (result.outcome == VaylDiagOutcome::saved) result.oldest_log = co_await oldest_log_time();
  // Cleared before the result is told, so that a listener who looks at running() does not find the
  // finished collection there.
  running_.set(std::nullopt);
  results_.tell(std::move(result));
}

Task<CollectionResult> TroubleshootingKeeper::collect_to(DiagnosticsCollection kind,
                                                         std::string path) {
  const auto started =
      value_of(co_await calls_.start_diagnostics_collection(kind), "diagnostics collection");
  const auto* running = started ? std::get_if<vayl_ipc::Collecting>(&started->state) : nullptr;
  if (!running) {
    LOG_ERROR("Failed to start vayl-diag: {}", text_of(started));
    co_return {.outcome = VaylDiagOutcome::failed};
  }
  // The daemon may already be busy with another kind. Its archive would not be the one asked for,
  // so it is not waited for.
  if (running->collection != kind) co_return {.outcome = VaylDiagOutcome::already_running};

  const Status ended = co_await wait_for_end();
  const auto* saved = ended ? std::get_if<vayl_ipc::Saved>(&ended->state) : nullptr;
  if (!saved) {
    LOG_ERROR("vayl-diag did not finish: {}", text_of(ended));
    co_return {.outcome = VaylDiagOutcome::failed};
  }
  const auto copied = co_await save_private_copy(platform::resolve(saved->path), path);
  if (copied) co_return {.outcome = VaylDiagOutcome::saved, .path = std::move(path)};
  LOG_ERROR("Failed to copy the vayl-diag zip").with("err", copied.error());
  co_return {.outcome = VaylDiagOutcome::failed};
}

Task<TroubleshootingKeeper::Status> TroubleshootingKeeper::wait_for_end() {
  const auto deadline = async::after(longest_collection);
  while (async::now() < deadline) {
    co_await async::sleep(seconds(1));
    auto status = value_of(co_await calls_.get_diagnostics_collection(), "diagnostics collection");
    // A call without an answer does not end the wait: it is tried again a second later, until the
    // ten minutes are over.
    if (status && !std::holds_alternative<vayl_ipc::Collecting>(status->state)) co_return status;
  }
  co_return std::nullopt;
}

Task<std::optional<timing::WallTime>> TroubleshootingKeeper::oldest_log_time() {
  const auto status =
      value_of(co_await calls_.get_diagnostics_collection(), "reach of the daemon's logs");
  if (!status || !status->oldest_daemon_log_unix_ms) co_return std::nullopt;
  co_return timing::WallTime(std::chrono::milliseconds(*status->oldest_daemon_log_unix_ms));
}

// Whole units, rounded down, with days from 48 hours on: 59 seconds are less than a minute, 119
// minutes are 1 hour, 47 hours stay hours and 71 hours are 2 days.
Text coverage_text(std::chrono::nanoseconds span, const Texts& t) {
  if (span < minutes(1)) return t.coversLessThanMinute();
  if (span >= hours(48)) return t.coversTheLast(t.daysCount(span / hours(24)));
  return t.coversTheLast(span >= hours(1) ? t.hoursCount(span / hours(1))
                                          : t.minutesCount(span / minutes(1)));
}

}  // namespace connection_quality
