// The records in responses that no other library defines.

#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "ip/socket_address.h"
#include "record/record.h"
#include "settings/global_acceleration.h"
#include "vayl_ipc/payloads.h"
#include "vayl_stats/vayl_stats.h"

namespace vayl_ipc {

// ---- DNS ----

struct DnsStats {
  bool dns_proxy_enabled = false;
  double avg_duration_millis = 0;
  std::uint32_t timed_out = 0;
  std::uint32_t no_records_found = 0;
  std::uint32_t other_error = 0;
  std::uint32_t success = 0;
  std::uint32_t total = 0;
  RECORD(DnsStats);

  std::string to_text() const;
};

struct FallbacksDisabled {};
// As a set, the resolvers are sorted and hold no duplicates; to_text lists them in that order, not
// in the order they were given.
struct Fallbacks {
  std::set<ip::SocketAddress> resolvers;
};
struct DefaultDnsFallbacks : std::variant<FallbacksDisabled, Fallbacks> {
  using variant::variant;
  UNION(DefaultDnsFallbacks);

  std::string to_text() const;
};

// One DNS log entry that is passed on as its bare string: to_form and from_form hand over the text
// without parsing it, so it is not checked here to be valid JSON.
struct DnsLog {
  std::string json;  // of one query and its answer

  bool operator==(const DnsLog&) const = default;
  const std::string& to_form() const { return json; }
  static DnsLog from_form(std::string json) { return {std::move(json)}; }
};

// ---- Settings ----

struct MdmConfigurations {
  std::optional<std::string> active;
  std::vector<std::string> available;
  RECORD(MdmConfigurations);
};

struct UninstallProtectionStatus {
  bool enabled = false;
  std::optional<std::uint64_t> grace_period_remaining_seconds;
  RECORD(UninstallProtectionStatus);
};

// Which of the two sets of endpoints is used.
enum class EndpointSelection : std::uint8_t { Anycast, GlobalAcceleration };
ENUMERATION(EndpointSelection);

struct GlobalAccelerationStatus {
  std::optional<vayl_stats::VaylStats> vayl_stats;
  std::optional<settings::GlobalAcceleration> global_acceleration;
  std::optional<settings::GlobalAccelerationOverride> global_acceleration_override;
  // The empty braces give the enumerator with value 0, which is Anycast. Another enumerator put
  // before it would change this default.
  EndpointSelection selected_vayl_endpoints{};
  EndpointSelection selected_api_endpoints{};
  RECORD(GlobalAccelerationStatus);
};

// ---- Work that takes its time, and where it stands ----

struct NotStarted {};
// Shared by three unions below, as Saved is by two, so a change of its members reaches all of
// their descriptions in answers.cc.
struct Failed {
  std::string error;
};
struct Saved {
  std::string path;
};

// A default-constructed value holds the first alternative, Saved with an empty path, and so looks
// like a success. Set it explicitly. The two state unions below start as NotStarted instead.
struct FileWritten : std::variant<Saved, Failed> {
  using variant::variant;
  UNION(FileWritten);
};

struct SpeedTestInProgress {
  // Work may be under way with nothing to tell yet; that is nullopt, and still differs from
  // NotStarted.
  std::optional<std::string> progress;  // JSON
};
struct SpeedTestSuccess {
  std::string results;  // in the format that was asked for
};
struct SpeedTestIpcReportState
    : std::variant<NotStarted, SpeedTestInProgress, SpeedTestSuccess, Failed> {
  using variant::variant;
  UNION(SpeedTestIpcReportState);
};

struct Collecting {
  DiagnosticsCollection collection{};
};
struct DiagnosticsCollectionState : std::variant<NotStarted, Collecting, Saved, Failed> {
  using variant::variant;
  UNION(DiagnosticsCollectionState);
};

// The log's age stands beside the state, not in it, so it can be told whether or not a collection
// has run.
struct DiagnosticsCollectionStatus {
  DiagnosticsCollectionState state;
  std::optional<std::int64_t> oldest_daemon_log_unix_ms;  // how far back a collection reaches
  RECORD(DiagnosticsCollectionStatus);
};

}  // namespace vayl_ipc
