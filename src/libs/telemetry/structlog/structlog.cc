/*
 * Turns log events into flat JSON records and hands them to a channel without waiting. interest()
 * picks the events, and on_event() adds the common members, among them a session id and the system
 * version, which are each found once and then reused.
 */
#include "structlog/structlog.h"

#include <chrono>
#include <future>

#include "async/runtime.h"
#include "async/time.h"
#include "events/log.h"
#include "product/version.h"
#include "uuid/identifier.h"

namespace structlog {

namespace {

constexpr const char* unknown = "unknown";

// The same in every record of this process.
const std::string& session_id() {
  // Allocated and never freed, so events logged while the process exits can still read it.
  static const auto& id = *new std::string(uuid::Uuid::random().to_text());
  return id;
}

// The caller may be a task, which cannot wait for another: the look-up has its own thread.
std::string read_os_version(const StructLogLayer::OsVersion& look_up) {
  // Capturing by reference is sound because get() blocks until the thread is done. It also
  // rethrows here what the look-up threw.
  return std::async(std::launch::async,
                    [&] {
                      async::Runtime runtime({.threads = 1});
                      return runtime.block_on(look_up()).value_or(unknown);
                    })
      .get();
}

}  // namespace

const std::string& StructLogLayer::os_version() {
  // Exceptions are caught inside the call: one that escaped would leave the flag unset, and the
  // next event would look again.
  std::call_once(os_version_known_, [this] {
    os_version_ = unknown;
    if (!look_up_os_version_) return;
    try {
      os_version_ = read_os_version(look_up_os_version_);
    } catch (const std::exception& failure) {
      // This target does not begin with "structlog". If it did, the event would come back here and
      // wait on the call_once that is still running.
      LOG_ERROR_TO("utilities::device_info", "Failed to retrieve OS version")
          .with("error", failure.what());
    }
  });
  return os_version_;
}

events::Interest StructLogLayer::interest(const events::CallSite& site) {
  return site.level >= events::Level::debug && site.target().starts_with("structlog")
             ? events::Interest::always
             : events::Interest::never;
}

void StructLogLayer::on_event(const events::Event& event) {
  auto time = std::chrono::floor<std::chrono::microseconds>(event.time.time_since_epoch());
  json::Object record;
  if (!event.message.empty()) record["message"] = event.message;
  for (const auto& field : event.fields) {
    field.value.visit([&](auto value) { record[field.name] = value; });
  }
  // Written after the event's own fields, so these values win where a name is the same.
  record["version"] = 0;
  record["client_sample_rate"] = 1;
  record["app_version"] = product::version;
  record["os"] = "macOS";
  record["os_version"] = os_version();
  record["timestamp"] = std::int64_t{time.count()};
  record["session_id"] = session_id();

  auto outcome = uploader_.try_send(std::move(record));
  if (outcome != async::TrySend::sent) {
    // The target keeps a failed send from producing another record, which would fail in turn.
    LOG_ERROR_TO("no-filter", "Failed to send structured log to uploader")
        .with("error", outcome == async::TrySend::full ? "Full(..)" : "Closed(..)");
  }
}

}  // namespace structlog
