#include "actor_snapshot/snapshot.h"

#include <fmt/chrono.h>
#include <fmt/format.h>

#include <array>

#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "fs/async.h"
#include "platform/random.h"

namespace actor_snapshot {

namespace {

constexpr const char* target = "snapshots-collection";
constexpr async::Duration time_limit = std::chrono::seconds(60);

}  // namespace

std::string new_snapshot_id() {
  constexpr std::string_view letters =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
  std::string suffix;
  while (suffix.size() < 4) {
    std::array<std::uint8_t, 1> random;
    platform::fill_random(random);
    if ((random[0] &= 63) < letters.size()) suffix += letters[random[0]];
  }
  return fmt::format("{:%Y%m%d-%H%M%S}-{}",
                     std::chrono::floor<std::chrono::seconds>(async::wall_now()), suffix);
}

async::Task<fs::Result<std::string>> run(Snapshot snapshot, async::Task<Sections> collector) {
  SPAN_DEBUG_TO(target, span, "Capturing snapshots").with("id", snapshot.id);
  LOG_DEBUG_TO(target, "Capturing snapshot").with("id", snapshot.id).with("name", snapshot.kind);
  LOG_DEBUG_TO(target, "Creating snapshot file");
  auto created = co_await fs::async_::atomic_write_world_readable(
      snapshot.path, format_in_progress_text(async::wall_now(), snapshot.id, snapshot.kind));
  if (!created) {
    LOG_ERROR_TO(target, "Failed to create snapshot file").with("err", created.error());
    co_return std::unexpected(created.error());
  }
  LOG_DEBUG_TO(target, "Starting collection");
  Sections sections = co_await std::move(collector);
  LOG_DEBUG_TO(target, "Writing snapshot reports to file");
  auto written = co_await fs::async_::atomic_write_world_readable(
      snapshot.path, format_snapshot_reports(snapshot.kind, sections));
  if (!written) {
    LOG_ERROR_TO(target, "Failed to write snapshots").with("err", written.error());
    co_return std::unexpected(written.error());
  }
  LOG_DEBUG_TO(target, "Done writing snapshot");
  co_return snapshot.path;
}

async::Task<error::Result<std::string>> run_for_a_minute(Snapshot snapshot,
                                                         async::Task<Sections> collector) {
  auto finished = co_await async::timeout(time_limit, run(snapshot, std::move(collector)));
  if (finished) co_return CO_TRY(*std::move(finished), "snapshot capture failed");
  auto marked = co_await fs::async_::atomic_write_world_readable(snapshot.path,
                                                                 "Snapshot timed out after 60s\n");
  if (!marked) {
    LOG_DEBUG_TO(target, "Failed to write timeout marker; file may not exist yet")
        .with("write_err", marked.error())
        .with("path", snapshot.path);
  }
  co_return std::unexpected("snapshot timed out after 60s");
}

}  // namespace actor_snapshot
