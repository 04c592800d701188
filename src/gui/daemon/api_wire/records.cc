/*
 * Turns the library's own data into the flatter records that the app is shown. AppSettings::of()
 * condenses a whole configuration, replacing unset values by defaults and dropping those that are
 * not valid, and the display functions then work on that result alone. SystemLoadFfi::from_json()
 * reads the machine's record first and moves it over field by field, narrowing the integers on the
 * way. The descriptions at the top give the fields and variants their names.
 */
#include "api_wire/records.h"

#include <algorithm>
#include <limits>

#include "events/log.h"
#include "machine/system_load.h"
#include "record/describe.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"

namespace api_wire {

// ---- Settings ----

DESCRIBE_UNION(IpcLanAllowMinutes) {
  choice.variant<NotAllowed>("NotAllowed");
  choice.variant<AllowedUntilReconnect>("AllowedUntilReconnect");
  choice.variant<AllowedForMinutes>("AllowedForMinutes", &AllowedForMinutes::minutes);
}

// The names are texts of their own, so renaming a member does not change the name it is described
// by.
DESCRIBE_RECORD(AppSettings) {
  record.field("always_on", always_on);
  record.field("auto_connect", auto_connect);
  record.field("lan_allow_minutes", lan_allow_minutes);
  record.field("disable_for_networks", disable_for_networks);
  record.field("vayl_tunnel_protocol", vayl_tunnel_protocol);
  record.field("compliance_environment", compliance_environment);
  record.field("families", families);
  record.field("proxy_port", proxy_port);
  record.field("disable_for_wifi", disable_for_wifi);
  record.field("disable_for_ethernet", disable_for_ethernet);
  record.field("show_onboarding_screen", show_onboarding_screen);
  record.field("daemon_guild_auth", daemon_guild_auth);
  record.field("allow_updates", allow_updates);
  record.field("organization_locked", organization_locked);
  record.field("switch_locked", switch_locked);
  record.field("no_auth_no_internet", no_auth_no_internet);
  record.field("uses_network_extension", uses_network_extension);
  record.field("gives_time_for_portals", gives_time_for_portals);
  record.field("operation_mode", operation_mode);
  record.field("gateway_id", gateway_id);
  record.field("profile_id", profile_id);
}

namespace {

// Unset gives NotAllowed, 0 gives AllowedUntilReconnect, and 30 gives AllowedForMinutes with 30.
// The 0 must be caught before the last line, or it would be shown as a permission for no minutes.
IpcLanAllowMinutes lan_access_of(const std::optional<settings::LanAllowMinutes>& setting) {
  if (!setting) return NotAllowed{};
  if (setting->minutes == 0) return AllowedUntilReconnect{};
  return AllowedForMinutes{setting->minutes};
}

// One bad name does not spoil the list: it is logged and left out, and the others keep the sorted
// order of the set.
std::vector<settings::TrustedSSID> trusted_ssids(const std::set<std::string>& names) {
  std::vector<settings::TrustedSSID> ssids;
  for (const auto& name : names) {
    auto ssid = settings::TrustedSSID::of(name);
    // Tested before the result of of(), so that an empty name gets its own warning whatever of()
    // says about it.
    if (name.empty()) {
      LOG_WARN("Dropping empty trusted SSID");
    } else if (ssid) {
      ssids.push_back(*ssid);
    } else {
      // The log gets the length and the error, not the name itself.
      LOG_WARN("Dropping invalid trusted SSID")
          .with("length", name.size())
          .with("error", ssid.error());
    }
  }
  return ssids;
}

}  // namespace

AppSettings AppSettings::of(const settings::GlobalConfiguration& configuration) {
  // The credentials shrink to a flag that is true only if both the id and the secret are there. A
  // missing proxy port becomes 0, and a captive_portal that is unset or 0 gives no time for
  // portals. The cast of the operation mode relies on kind() and vayl_ipc::OperationMode numbering
  // their modes alike.
  AppSettings shown{
      .always_on = settings::is_switched_on(configuration),
      .auto_connect = configuration.auto_connect,
      .lan_allow_minutes = lan_access_of(configuration.lan_allow_settings.minutes),
      .disable_for_networks = trusted_ssids(configuration.disable_for_networks),
      .vayl_tunnel_protocol = configuration.vayl_tunnel_protocol,
      .compliance_environment = configuration.compliance_environment,
      .families = configuration.families.value_or(settings::Families::Off),
      .proxy_port = configuration.operation_mode.proxy_port().value_or(0),
      .disable_for_wifi = configuration.disable_for_wifi,
      .disable_for_ethernet = configuration.disable_for_ethernet,
      .show_onboarding_screen = configuration.onboarding,
      .daemon_guild_auth = configuration.auth_client_id && configuration.auth_client_secret,
      .allow_updates = configuration.allow_updates,
      .organization_locked = configuration.allowed_to_leave == false,
      .switch_locked = configuration.switch_locked,
      .no_auth_no_internet = configuration.no_auth_no_internet,
      .uses_network_extension = settings::uses_network_extension(configuration),
      .gives_time_for_portals = configuration.captive_portal.value_or(0) > 0,
      .operation_mode = static_cast<vayl_ipc::OperationMode>(configuration.operation_mode.kind()),
      .gateway_id = configuration.gateway_id,
      .profile_id = configuration.profile_id};
  // An auto_connect of 0 is shown like one that is not set.
  if (shown.auto_connect == 0) shown.auto_connect.reset();
  // An id that is empty or that GatewayID refuses is shown as none. The id is tested for presence
  // first, because the other tests look into it.
  if (auto& id = shown.gateway_id; id && (id->empty() || !settings::GatewayID::of(*id))) id.reset();
  return shown;
}

std::string AppSettings::dns_mode_display_name() const {
  using enum vayl_ipc::OperationMode;
  // A mode with the tunnel shares its name with the one without: VaylWithDnsOverTls and DnsOverTls
  // give the same text.
  switch (operation_mode) {
    case DnsOverHttps:
    case VaylWithDnsOverHttps:
      return std::string(record::display_of(settings::DnsMode::DnsOverHttps));
    case DnsOverTls:
    case VaylWithDnsOverTls:
      return std::string(record::display_of(settings::DnsMode::DnsOverTls));
    case Vayl:
      return std::string(record::display_of(settings::DnsMode::DnsOverVayl));
    case VaylProxy:
    case PostureOnly:
    case TunnelOnly:
      return "N/A";
  }
  // operation_mode comes from a cast, so it may hold a number that no case names; that ends here.
  return "N/A";
}

std::string AppSettings::vayl_tunnel_protocol_display_name() const {
  return std::string(record::display_of(vayl_tunnel_protocol));
}

// ---- The load of the computer ----

namespace {

// Limits a value at the top instead of letting it wrap: 4294967296 becomes 4294967295 for a
// uint32, not 0. The limit is converted to From before the comparison, so From must be able to
// hold the largest To.
template <class To, class From>
To at_most_largest(From value) {
  return static_cast<To>(std::min<From>(value, std::numeric_limits<To>::max()));
}

}  // namespace

std::expected<SystemLoadFfi, record::ReadError> SystemLoadFfi::from_json(std::string_view json) {
  auto load = record::from_json<machine::SystemLoad>(json);
  // A read error is handed on as it is, and no partly filled result leaves the function.
  if (!load) return std::unexpected(std::move(load.error()));
  SystemLoadFfi result{.cpu_pct = load->cpu_pct,
                       .ram_used_pct = load->ram_used_pct,
                       .ram_total_kb = at_most_largest<std::int64_t>(load->ram_total_kb),
                       .num_cpus = at_most_largest<std::uint32_t>(load->num_cpus),
                       .disk_used_pct = load->disk_used_pct};
  // The names are moved out of load, which is not used for them again.
  for (auto& app : load->cpu_pct_by_app)
    result.cpu_pct_by_app.push_back({std::move(app.name), app.cpu_pct});
  for (auto& app : load->ram_used_pct_by_app)
    result.ram_used_pct_by_app.push_back({std::move(app.name), app.ram_used_pct});
  // Without a battery in the JSON, result.battery keeps its initial state; the same goes for the
  // signal below.
  if (load->battery) {
    result.battery = {.battery_pct = load->battery->battery_pct,
                      .battery_cycles = load->battery->battery_cycles,
                      .battery_charging = load->battery->battery_charging};
  }
  if (load->wifi_signal) {
    result.wifi_signal = {.strength_dbm = load->wifi_signal->strength_dbm,
                          .age_secs = at_most_largest<std::uint32_t>(load->wifi_signal->age_secs)};
  }
  return result;
}

}  // namespace api_wire
