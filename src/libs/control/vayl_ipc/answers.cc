/*
 * Maps the records and unions of the IPC answers to the names they have in JSON, and turns two of
 * them into text for people. The descriptions tie each name to a member or alternative, so the C++
 * names can change freely while the quoted ones are shared with the other end of the connection.
 * The to_text methods do not use the descriptions.
 */
#include "vayl_ipc/answers.h"

#include <fmt/format.h>

#include "record/describe.h"

namespace vayl_ipc {

DESCRIBE_ENUMERATION(EndpointSelection) {
  enumeration.value<EndpointSelection::Anycast>("Anycast");
  enumeration.value<EndpointSelection::GlobalAcceleration>("GlobalAcceleration");
}

DESCRIBE_RECORD(DnsStats) {
  record.field("dns_proxy_enabled", dns_proxy_enabled);
  record.field("avg_duration_millis", avg_duration_millis).nullable();
  record.field("timed_out", timed_out);
  record.field("no_records_found", no_records_found);
  record.field("other_error", other_error);
  record.field("success", success);
  record.field("total", total);
}

DESCRIBE_RECORD(MdmConfigurations) {
  record.field("active", active);
  record.field("available", available);
}

DESCRIBE_RECORD(UninstallProtectionStatus) {
  record.field("enabled", enabled);
  record.field("grace_period_remaining_seconds", grace_period_remaining_seconds);
}

DESCRIBE_RECORD(GlobalAccelerationStatus) {
  record.field("vayl_stats", vayl_stats);
  record.field("global_acceleration", global_acceleration);
  record.field("global_acceleration_override", global_acceleration_override);
  record.field("selected_vayl_endpoints", selected_vayl_endpoints);
  record.field("selected_api_endpoints", selected_api_endpoints);
}

DESCRIBE_RECORD(DiagnosticsCollectionStatus) {
  record.field("state", state);
  record.field("oldest_daemon_log_unix_ms", oldest_daemon_log_unix_ms);
}

DESCRIBE_UNION(DefaultDnsFallbacks) {
  choice.variant<FallbacksDisabled>("Disabled").named("Disabled");
  choice.variant<Fallbacks>("Fallbacks", &Fallbacks::resolvers);
}

// The name of an alternative belongs to the union, not to its struct: Saved is "Ok" here but
// "Saved" in DiagnosticsCollectionState, and NotStarted is "None" for a speed test but "Idle" for
// a collection.
DESCRIBE_UNION(FileWritten) {
  choice.variant<Saved>("Ok", &Saved::path);
  choice.variant<Failed>("Err", &Failed::error);
}

DESCRIBE_UNION(SpeedTestIpcReportState) {
  choice.variant<NotStarted>("None");
  choice.variant<SpeedTestInProgress>("InProgress", &SpeedTestInProgress::progress);
  choice.variant<SpeedTestSuccess>("Success", &SpeedTestSuccess::results);
  choice.variant<Failed>("Failed", &Failed::error);
}

DESCRIBE_UNION(DiagnosticsCollectionState) {
  choice.variant<NotStarted>("Idle");
  choice.variant<Collecting>("Running", &Collecting::collection);
  choice.variant<Saved>("Saved", &Saved::path);
  choice.variant<Failed>("Failed", &Failed::error);
}

std::string DnsStats::to_text() const {
  if (!dns_proxy_enabled) return "DNS Proxy not enabled";
  // With no queries each share is 0, which avoids a division by zero. The 100.0 comes first so
  // that the sum is done in double: 1 of 3 gives 33.3, and a large count cannot overflow 32 bits.
  auto share = [this](std::uint32_t count) { return total == 0 ? 0.0 : 100.0 * count / total; };
  return fmt::format(
      "Queries: {}\nAverage Duration: {:.2f}ms\nSuccess: {:.1f}%\nTimed Out: {:.1f}%\n"
      "No Records Found: {:.1f}%\nOther Error: {:.1f}%\n",
      total, avg_duration_millis, share(success), share(timed_out), share(no_records_found),
      share(other_error));
}

// An empty set of resolvers gives an empty text, which differs from "disabled". Line breaks stand
// only between resolvers, so two of them give one break and none at the end.
std::string DefaultDnsFallbacks::to_text() const {
  const auto* fallbacks = std::get_if<Fallbacks>(this);
  if (!fallbacks) return "disabled";
  std::string text;
  for (const auto& resolver : fallbacks->resolvers)
    text += (text.empty() ? "" : "\n") + resolver.to_text();
  return text;
}

}  // namespace vayl_ipc
