/*
 * Defines how each measurement maps to JSON, and so the exact keys and values that the API
 * receives. Small records such as IpInfo nest inside InterfaceInfo, while flattened ones put their
 * keys straight into the record around them. An unset optional disappears only where omit_unset is
 * given, either for one field or for the whole record. The prefix length is the one value here
 * converted by a pair of functions, one for each direction.
 */
#include "api_uploads/device_measurements.h"

#include <charconv>

#include "record/describe.h"

namespace api_uploads {
namespace {

// The API takes the length of a prefix as a text.
std::optional<std::string> prefix_to_text(const std::optional<std::uint8_t>& length) {
  // A length of 24 becomes "24". An unset length stays unset, which lets omit_unset drop the key.
  return length.transform([](unsigned number) { return std::to_string(number); });
}

// The inverse of prefix_to_text. A missing text is a valid unset length, not an error; "24" gives
// 24.
std::expected<std::optional<std::uint8_t>, std::string> prefix_from_text(
    std::optional<std::string> text) {
  if (!text) return std::nullopt;
  std::uint8_t length = 0;
  const char* end = text->data() + text->size();
  auto read = std::from_chars(text->data(), end, length);
  // The error code catches an empty text, one that does not start with a digit, and a number above
  // 255 such as "256". The comparison with `end` catches trailing characters, as in "24x", where
  // reading stops after the 4.
  if (read.ec != std::errc() || read.ptr != end) return std::unexpected("invalid prefix length");
  return length;
}

}  // namespace

DESCRIBE_RECORD(IpInfo) {
  record.field("address", address);
  record.field("netmask", netmask).as(prefix_to_text, prefix_from_text).omit_unset();
}

DESCRIBE_RECORD(WiFi) {
  record.field("network_ssid", network_ssid);
  record.field("wifi_strength_dbm", wifi_strength_dbm).omit_unset();
}

// The tag stands beside the variant's own fields, as in
// "connection_type":"wifi","network_ssid":"cafe". Ethernet and Cellular have no fields, so the tag
// is all they write.
DESCRIBE_UNION(InterfaceType) {
  choice.tagged_by("connection_type");
  choice.variant<Ethernet>("ethernet");
  choice.variant<WiFi>("wifi");
  choice.variant<Cellular>("cellular");
}

DESCRIBE_RECORD(InterfaceInfo) {
  // Applies to all the fields below, so an interface with no known type or addresses shrinks to
  // its name and the two rates.
  record.omit_unset();
  record.field("name", name);
  // Flattening puts "connection_type" and the fields of the variant next to "name" instead of
  // under a "type" key.
  record.field("type", type).flattened();
  record.field("network_sent_bps", network_sent_bps);
  record.field("network_rcvd_bps", network_rcvd_bps);
  record.field("device_ipv4", device_ipv4);
  record.field("device_ipv6", device_ipv6);
  record.field("gateway_ipv4", gateway_ipv4);
  record.field("gateway_ipv6", gateway_ipv6);
  record.field("isp_ipv4", isp_ipv4);
  record.field("isp_ipv6", isp_ipv6);
}

DESCRIBE_RECORD(FirewallInfo) {
  // A firewall in an unknown state has no key, which keeps it apart from one that is off. If both
  // are unknown the record is written as {}.
  record.omit_unset();
  record.field("system", system);
  record.field("application", application);
}

DESCRIBE_ENUMERATION(LockState) {
  using enum LockState;
  enumeration.value<Locked>("locked");
  enumeration.value<Unlocked>("unlocked");
}

DESCRIBE_RECORD(ExperimentalExtra) {
  record.omit_unset();
  record.field("lock_state", lock_state);
  record.field("wake_state", wake_state);
  record.field("idle_seconds", idle_seconds);
}

DESCRIBE_RECORD(SystemInfo) {
  record.field("cpu_pct", cpu_pct);
  record.field("cpu_pct_by_app", cpu_pct_by_app);
  record.field("ram_used_pct", ram_used_pct);
  record.field("ram_used_pct_by_app", ram_used_pct_by_app);
  record.field("ram_available_kb", ram_available_kb);
  record.field("disk_usage_pct", disk_usage_pct);
  record.field("disk_read_bps", disk_read_bps);
  record.field("disk_write_bps", disk_write_bps);
  // Only this field and the next can be left out. The ones above are plain values, so one that was
  // not measured is sent as its default of 0 or an empty list.
  record.field("experimental_extra", experimental_extra).omit_unset();
  record.field("profile_id", profile_id).omit_unset();
}

DESCRIBE_RECORD(TunnelStatsInnerDiff) {
  record.field("packets_sent", packets_sent);
  record.field("packets_recvd", packets_recvd);
  record.field("packets_lost", packets_lost);
  record.field("packets_retrans", packets_retrans);
  record.field("bytes_sent", bytes_sent);
  record.field("bytes_recvd", bytes_recvd);
  record.field("bytes_lost", bytes_lost);
  record.field("bytes_retrans", bytes_retrans);
}

DESCRIBE_RECORD(TunnelStatsSnapshot) {
  // The keys of this record differ from the member names and mix two spellings. The record is
  // flattened into the device state, so each key also has to be distinct from the keys there.
  record.field("window_duration_msec", window_duration_msec).key("tunnel_stats_window_ms");
  record.field("upstream", upstream).key("tunnelStatsUpstream");
  record.field("upstream_diff", upstream_diff).key("tunnel_stats_upstream_diff");
  record.field("downstream", downstream).key("tunnelStatsDownstream");
  record.field("downstream_diff", downstream_diff).key("tunnel_stats_downstream_diff");
}

}  // namespace api_uploads
