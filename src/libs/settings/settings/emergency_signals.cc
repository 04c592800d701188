#include "settings/emergency_signals.h"

#include <algorithm>

#include "events/log.h"
#include "json/value.h"
#include "record/describe.h"
#include "text/hex.h"

namespace settings {
namespace {

constexpr std::string_view url_key = "external_emergency_signal_url";
constexpr std::string_view fingerprint_key = "external_emergency_signal_fingerprint";
constexpr std::string_view interval_key = "external_emergency_signal_interval";

std::string to_hex(const std::vector<std::uint8_t>& bytes) { return text::to_hex(bytes); }
std::expected<std::vector<std::uint8_t>, std::string> from_hex(const std::string& digits) {
  return text::from_hex(digits);
}

std::chrono::seconds written_interval(const std::chrono::seconds& interval) { return interval; }
std::chrono::seconds read_interval(std::chrono::seconds interval) {
  return std::max(interval, std::chrono::seconds(30));
}

}  // namespace

DESCRIBE_RECORD(ExternalEmergencyDisconnectConfiguration) {
  record.field("signal_url", signal_url).also(url_key).secret();  // it may hold a password
  record.field("certificate_fingerprint", certificate_fingerprint)
      .as(to_hex, from_hex)
      .also(fingerprint_key);
  record.field("polling_interval", polling_interval)
      .as(written_interval, read_interval)
      .also(interval_key);
}

DESCRIBE_RECORD(LocalEmergencyDisconnectConfiguration) {
  record.field("enabled", enabled).also("local_emergency_signal_enabled");
}

std::optional<ExternalEmergencyDisconnectConfiguration> extract_external_emergency_signal_settings(
    const json::Value& policy) {
  auto settings = record::from_value<ExternalEmergencyDisconnectConfiguration>(policy);
  if (settings) return *std::move(settings);
  for (std::string_view key : {url_key, fingerprint_key, interval_key}) {
    if (!policy.find(key)) continue;
    LOG_WARN("Couldn't configure emergency disconnect: {}", settings.error());
    break;
  }
  return std::nullopt;
}

}  // namespace settings
