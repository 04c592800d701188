// The changes of the user's settings, one for each thing that clients may ask for, and some that
// registrations cause. They are given to VaylSettingsManager::update_user_prefs_with() and
// update_consumer_prefs_with(). A setting that a change leaves unset is up to the weaker layers.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "ip/address.h"
#include "ip/network.h"
#include "settings/byte_texts.h"
#include "settings/compliance_environment.h"
#include "settings/dns.h"
#include "settings/future_system_time.h"
#include "settings/global_acceleration.h"
#include "settings/non_zero_seconds.h"
#include "settings/operation_mode.h"
#include "settings/organization.h"
#include "settings/split_tunnel.h"
#include "settings/tunnel.h"
#include "settings_manager/mutator.h"

namespace settings_manager {

// ---- Preferences ----

UserMutator set_always_on(bool always_on);
UserMutator set_gateway_id(std::optional<std::string> id);
UserMutator set_disable_wifi(bool disabled);
UserMutator set_disable_ethernet(bool disabled);
UserMutator set_trusted_ssid(std::string name);    // AlreadyExists when it is one
UserMutator clear_trusted_ssid(std::string name);  // NotFound when it is none
UserMutator set_families_mode(settings::Families mode);
UserMutator set_custom_endpoint(settings::CustomEndpoint endpoint);  // unset if it is no address
UserMutator set_vayl_override_ip(std::optional<ip::Address> api);
UserMutator set_vayl_proxy_port(std::uint16_t port);
UserMutator set_disable_connectivity_checks(bool disabled);
UserMutator set_doh_endpoint(std::optional<ip::Address> endpoint);
UserMutator set_tunnel_mtu(std::optional<std::uint64_t> mtu);
UserMutator set_pmtud(std::optional<bool> enabled, std::optional<settings::NonZeroSeconds> search);
UserMutator set_device_active_state_enabled(std::optional<bool> enabled);
UserMutator set_high_timeouts(std::optional<bool> enabled);
UserMutator set_dns_log_until(settings::FutureSystemTime end);
UserMutator set_qlog_log_until(settings::FutureSystemTime end);
UserMutator set_masque_protocol_options(std::optional<settings::MasqueProtocolSettings> options);
UserMutator set_compliance_environment(std::optional<settings::ComplianceEnvironment> environment);
UserMutator set_global_acceleration_override(
    std::optional<settings::GlobalAccelerationOverride> override);

// ---- Lists. The user's own list takes the place of those of weaker layers. So that the first
// change does not empty it, it begins as a copy of the one in effect, `current`. An entry that is
// there only gets the new description; NotFound when there is nothing to remove. ----

// In a split tunnel that includes rather than excludes, nothing can be excluded: NotFound.
UserMutator add_excluded_ip(settings::SplitAddress entry, settings::SplitConfig current);
UserMutator clear_excluded_ip(ip::Network network, settings::SplitConfig current);
UserMutator add_excluded_host(settings::SplitHost entry, settings::SplitConfig current);
UserMutator clear_excluded_host(std::string host, settings::SplitConfig current);
UserMutator exclude_private_ips();  // what the weaker layers exclude, and nothing else

// Suffixes are normalised: settings::normalize_domain().
UserMutator add_fallback_domain(std::string suffix, std::optional<std::string> description,
                                std::vector<settings::FallbackDomain> current);
UserMutator clear_fallback_domain(std::string suffix,
                                  std::vector<settings::FallbackDomain> current);
UserMutator restore_default_fallback_domains();

// ---- Registrations ----

UserMutator set_organization(settings::Organization organization);
// Forgets all preferences.
UserMutator start_anew(std::optional<settings::Organization> organization = {});
// Forgets the preferences if they belong to an organisation.
UserMutator forget_organization();
// Forgets all preferences but the switch, which only its user turns off.
UserMutator keep_only_switch();
// Preferences of files from before there were versions get the current one, and the organisation.
UserMutator upgrade(std::optional<settings::Organization> organization);

// ---- Consumer settings ----

ConsumerMutator set_mode(settings::OperationMode mode);
ConsumerMutator set_tunnel_protocol(std::optional<settings::VaylTunnelProtocol> protocol);
ConsumerMutator set_allow_unrestricted_lan_override(std::optional<bool> allowed);
ConsumerMutator unset_consumer_overrides();

}  // namespace settings_manager
