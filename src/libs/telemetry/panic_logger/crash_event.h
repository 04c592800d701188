// Crash events on disk: one JSON file each in the crash-report directory, from where the daemon
// uploads and removes them.

#pragma once

#include <cstdint>
#include <string>

#include "fs/result.h"
#include "json/value.h"
#include "record/record.h"
#include "timing/date_time.h"
#include "uuid/identifier.h"

namespace panic_logger {

// The process that wrote an event.
enum class EventSource : std::uint8_t { Daemon, Gui, Updater, PacketTunnel };
ENUMERATION(EventSource);

enum class EventType : std::uint8_t { Message, Panic };
ENUMERATION(EventType);

// The random id of this run of the process, which matches crash files with the log.
struct DaemonRunId {
  static const uuid::Uuid& get();
};

struct SentryEventDiskFormat {
  // Makes the file's contents for an event of this process, with the time now.
  static SentryEventDiskFormat from_event(json::Value event, EventSource source);

  uuid::Uuid daemon_instance_id;
  timing::DateTime timestamp;
  EventType event_type = EventType::Panic;
  EventSource source = EventSource::Daemon;
  json::Value event;  // in the Sentry event format
  RECORD(SentryEventDiskFormat);
};

struct SentryEventFilename {
  timing::DateTime timestamp;
  EventSource source = EventSource::Daemon;

  std::string name() const;  // daemon_1741356249042000000.json
};

// Blocks. Drops the event, which is no failure, when the directory holds 256 files already; fails
// when there is no directory.
fs::Result<> write_event_to_disk(const SentryEventDiskFormat& event);

}  // namespace panic_logger
