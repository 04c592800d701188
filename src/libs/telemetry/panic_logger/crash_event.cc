/*
 * Wraps a crash event with the run's id, the time and the source, and stores it as a JSON file
 * unless the directory is full. from_event() makes the record, and write_event_to_disk() counts
 * the files, derives the name from the record and logs the outcome. It logs under "no-filter",
 * which CrashReportLayer ignores, so writing one report leaves no trace in the next.
 */
#include "panic_logger/crash_event.h"

#include <fmt/format.h>

#include <filesystem>

#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/atomic_write.h"
#include "paths/paths.h"
#include "record/describe.h"

namespace panic_logger {

// These texts also begin the file names, through record::text_of().
DESCRIBE_ENUMERATION(EventSource) {
  enumeration.value<EventSource::Daemon>("daemon");
  enumeration.value<EventSource::Gui>("gui");
  enumeration.value<EventSource::Updater>("updater");
  enumeration.value<EventSource::PacketTunnel>("packet_tunnel");
}

DESCRIBE_ENUMERATION(EventType) {
  enumeration.value<EventType::Message>("message");
  enumeration.value<EventType::Panic>("panic");
}

DESCRIBE_RECORD(SentryEventDiskFormat) {
  record.field("daemon_instance_id", daemon_instance_id);
  record.field("timestamp", timestamp);
  record.field("event_type", event_type);
  record.field("source", source);
  record.field("event", event);
}

namespace {

constexpr int most_files = 256;

// Counts regular files alone, not directories or links. A missing directory counts as empty, which
// leaves it to the write to fail.
platform::Result<int> count_files(const std::string& directory) {
  std::error_code failure;
  int files = 0;
  std::filesystem::directory_iterator entry(directory, failure);
  if (failure == std::errc::no_such_file_or_directory) return 0;
  while (!failure && entry != std::filesystem::directory_iterator()) {
    // An entry that vanishes or cannot be examined is just not counted; only a failure of the
    // iteration itself ends the count.
    std::error_code unknown;
    if (entry->symlink_status(unknown).type() == std::filesystem::file_type::regular) ++files;
    entry.increment(failure);
  }
  if (failure) return std::unexpected(failure);
  return files;
}

}  // namespace

const uuid::Uuid& DaemonRunId::get() {
  // Made at the first call and the same for the rest of the process, whichever thread comes first.
  static const auto id = uuid::Uuid::random();
  return id;
}

SentryEventDiskFormat SentryEventDiskFormat::from_event(json::Value event, EventSource source) {
  auto* logger = event.find("logger");
  auto* name = logger ? logger->as_string() : nullptr;
  // An event without a logger, or with one that is no string, counts as a panic.
  bool is_message = name && *name == "sentry-message";
  return {.daemon_instance_id = DaemonRunId::get(),
          .timestamp = async::wall_now(),
          .event_type = is_message ? EventType::Message : EventType::Panic,
          .source = source,
          .event = std::move(event)};
}

// Events of one source with the same timestamp get the same name.
std::string SentryEventFilename::name() const {
  return fmt::format("{}_{}.json", record::text_of(source),
                     timestamp.time().time_since_epoch().count());
}

fs::Result<> write_event_to_disk(const SentryEventDiskFormat& event) {
  auto directory = paths::crash_reports_path();
  // With 255 files the event is still written and becomes the 256th.
  bool full = TRY(count_files(directory)) >= most_files;
  if (!full) {
    auto file = SentryEventFilename{event.timestamp, event.source}.name();
    TRY(fs::atomic_write_with(directory + "/" + file, record::to_json(event)));
  }
  // The id is optional: when it is missing or no string, an empty one is logged.
  auto* id = event.event.find("event_id");
  LOG_DEBUG_TO("no-filter", "Processed crash report")
      .with("id", id && id->as_string() ? *id->as_string() : "")
      .with("outcome", full ? "Dropped" : "Written");
  return {};
}

}  // namespace panic_logger
