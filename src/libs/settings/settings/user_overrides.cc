/*
 * Reads and writes the user's preferences, and turns them into a layer of the configuration. The
 * record description maps the members to JSON; where a member has an older form, a converter above
 * it turns that form into the present type. restrict() clears what an organisation's users may not
 * set, and widen() hands the remaining settings to the merge.
 */
#include "settings/user_overrides.h"

#include "record/describe.h"
#include "settings/byte_texts.h"
#include "settings/widened.h"

namespace settings {
namespace {

using Version = std::optional<UserOverridesVersion>;

// Writing ignores the version that was read, so a file read as version 7 is written as version 1.
// Reading keeps the number, so callers can still tell where the preferences came from.
Version as_written(const Version&) { return UserOverridesVersion(); }
Version as_read(Version version) { return version; }

// ---- Forms that old files hold ----

std::set<std::string> from_trusted_ssids(std::vector<TrustedSSID> trusted) {
  // The set sorts the names and drops duplicates. Entries without a usable name are skipped, so a
  // list of nothing but empty entries becomes an empty set, not an unset one.
  std::set<std::string> names;
  for (const TrustedSSID& each : trusted) {
    auto name = each.name();
    if (name && !name->empty()) names.insert(*std::move(name));
  }
  return names;
}

std::optional<std::string> from_gateway_id(GatewayID gateway) { return gateway.id(); }

// Bytes that are no socket address leave the member unset instead of failing the whole file.
std::optional<ip::SocketAddress> from_custom_endpoint(CustomEndpoint endpoint) {
  return endpoint.as_sockaddr();
}

}  // namespace

std::string UserOverridesVersion::to_debug() const {
  return is_current() ? "Current" : "Invalid(" + std::to_string(number) + ")";
}

DESCRIBE_RECORD(UserOverrides) {
  record.field("version", version).as(as_written, as_read);
  // Unset members are left out of the file, except the two marked always_written(), which appear
  // as null.
  record.omit_unset();
  record.field("always_on", always_on);
  record.field("operation_mode", operation_mode);
  record.field("disable_for_wifi", disable_for_wifi);
  record.field("disable_for_ethernet", disable_for_ethernet);
  record.field("disable_for_networks", disable_for_networks).or_from(from_trusted_ssids);
  record.field("families", families);
  record.field("dns_log_until", dns_log_until).always_written();
  record.field("gateway_id", gateway_id).or_from(from_gateway_id);
  record.field("onboarding", onboarding);
  record.field("organization", organization);
  record.field("split_config", split_config).flattened();
  record.field("fallback_domains", fallback_domains).or_from(fallback_domains_from_pairs);
  record.field("proxy_port", proxy_port);
  record.field("disable_connectivity_checks", disable_connectivity_checks);
  // The older name is read too, but the present one is written. A file with both fails as having a
  // duplicate field.
  record.field("override_api_endpoint", override_api_endpoint).also("override_qz_api");
  record.field("override_doh_endpoint", override_doh_endpoint);
  record.field("override_vayl_endpoint", override_vayl_endpoint)
      .or_from(from_custom_endpoint)
      .also("override_endpoint");
  record.field("override_tunnel_mtu", override_tunnel_mtu);
  record.field("qlog_log_until", qlog_log_until).always_written();
  record.field("masque_settings", masque_settings);
  record.field("compliance_environment", compliance_environment);
  record.field("enable_pmtud", enable_pmtud);
  record.field("pmtud_search_interval_secs", pmtud_search_interval_secs);
  record.field("collect_device_active_state", collect_device_active_state);
  record.field("high_timeouts_enabled", high_timeouts_enabled);
  record.field("global_acceleration_override", global_acceleration_override);
  record.field("restricted_by", restricted_by);
}

// Members not listed here survive, among them always_on, organization and proxy_port.
// restricted_by must survive too: ConfigHolder::restrict_to_organization() sets it just before
// this call and compares with it the next time. A new member stays the user's to set unless it is
// added here.
void UserOverrides::restrict() {
  operation_mode.reset();
  disable_for_wifi.reset();
  disable_for_ethernet.reset();
  disable_for_networks.reset();
  families.reset();
  gateway_id.reset();
  split_config.reset();
  fallback_domains.reset();
  override_api_endpoint.reset();
  override_doh_endpoint.reset();
  override_vayl_endpoint.reset();
  override_tunnel_mtu.reset();
  masque_settings.reset();
  compliance_environment.reset();
  enable_pmtud.reset();
  pmtud_search_interval_secs.reset();
}

// The weaker layers play no part: members are copied by name, and those that are no setting, such
// as version, are passed over.
OptionalGlobalConfiguration UserOverrides::widen(const OptionalGlobalConfiguration&) const {
  return widened(*this);
}

}  // namespace settings
