#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "ip/address.h"
#include "ip/socket_address.h"
#include "record/record.h"
#include "settings/compliance_environment.h"
#include "settings/dns.h"
#include "settings/future_system_time.h"
#include "settings/global_acceleration.h"
#include "settings/non_zero_seconds.h"
#include "settings/operation_mode.h"
#include "settings/organization.h"
#include "settings/split_tunnel.h"
#include "settings/tunnel.h"

namespace settings {

struct OptionalGlobalConfiguration;

// The version of the file that the preferences came from.
struct UserOverridesVersion {
  static constexpr std::uint32_t current = 1;
  std::uint32_t number = current;

  bool is_current() const { return number == current; }
  std::string to_debug() const;  // Current, Invalid(7)
  std::uint32_t to_form() const { return number; }
  static UserOverridesVersion from_form(std::uint32_t number) { return {number}; }
  bool operator==(const UserOverridesVersion&) const = default;
};

// The user's preferences, from the GUI or the command line. They are stored in the file
// settings.json, always in the current version.
struct UserOverrides {
  std::optional<UserOverridesVersion> version;  // unset in files from before there were versions
  std::optional<bool> always_on;
  std::optional<OperationMode> operation_mode;
  std::optional<bool> disable_for_wifi;
  std::optional<bool> disable_for_ethernet;
  std::optional<std::set<std::string>> disable_for_networks;
  std::optional<Families> families;
  std::optional<FutureSystemTime> dns_log_until;
  std::optional<std::string> gateway_id;
  std::optional<bool> onboarding;
  std::optional<Organization> organization;
  std::optional<SplitConfig> split_config;
  std::optional<std::vector<FallbackDomain>> fallback_domains;
  std::optional<std::uint16_t> proxy_port;
  std::optional<bool> disable_connectivity_checks;
  std::optional<ip::Address> override_api_endpoint;
  std::optional<ip::Address> override_doh_endpoint;
  std::optional<ip::SocketAddress> override_vayl_endpoint;
  std::optional<std::uint64_t> override_tunnel_mtu;
  std::optional<FutureSystemTime> qlog_log_until;
  std::optional<MasqueProtocolSettings> masque_settings;
  std::optional<ComplianceEnvironment> compliance_environment;
  std::optional<bool> enable_pmtud;
  std::optional<NonZeroSeconds> pmtud_search_interval_secs;
  std::optional<bool> collect_device_active_state;
  std::optional<bool> high_timeouts_enabled;
  std::optional<GlobalAccelerationOverride> global_acceleration_override;
  // Set while another layer names the organisation: the one in force when the settings that its
  // users may not make were last dropped.
  std::optional<Organization> restricted_by;
  RECORD(UserOverrides);

  // Drops what the users of an organisation may not set, or only its administrators.
  void restrict();

  OptionalGlobalConfiguration widen(const OptionalGlobalConfiguration& weaker) const;
};

}  // namespace settings
