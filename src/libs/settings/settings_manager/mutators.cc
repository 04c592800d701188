#include "settings_manager/mutators.h"

#include "events/log.h"
#include "settings/consumer_overrides.h"
#include "settings/user_overrides.h"

namespace settings_manager {
namespace {

using settings::ConsumerOverrides;
using settings::UserOverrides;
using settings::UserOverridesVersion;
using enum MutateResult;

template <class Layer, class T>
auto set(std::optional<T> Layer::* setting, std::type_identity_t<std::optional<T>> value) {
  return [setting, value = std::move(value)](Layer& layer) mutable {
    layer.*setting = std::move(value);
    return Applied;
  };
}

}  // namespace

UserMutator set_always_on(bool always_on) { return set(&UserOverrides::always_on, always_on); }

UserMutator set_gateway_id(std::optional<std::string> id) {
  return set(&UserOverrides::gateway_id, std::move(id));
}

UserMutator set_disable_wifi(bool disabled) {
  return set(&UserOverrides::disable_for_wifi, disabled);
}

UserMutator set_disable_ethernet(bool disabled) {
  return set(&UserOverrides::disable_for_ethernet, disabled);
}

UserMutator set_trusted_ssid(std::string name) {
  return [name = std::move(name)](UserOverrides& user) {
    if (!user.disable_for_networks) user.disable_for_networks.emplace();
    return user.disable_for_networks->insert(name).second ? Applied : AlreadyExists;
  };
}

UserMutator clear_trusted_ssid(std::string name) {
  return [name = std::move(name)](UserOverrides& user) {
    auto& names = user.disable_for_networks;
    return names && names->erase(name) ? Applied : NotFound;
  };
}

UserMutator set_families_mode(settings::Families mode) {
  return set(&UserOverrides::families, mode);
}

UserMutator set_custom_endpoint(settings::CustomEndpoint endpoint) {
  return set(&UserOverrides::override_vayl_endpoint, endpoint.as_sockaddr());
}

UserMutator set_vayl_override_ip(std::optional<ip::Address> api) {
  return set(&UserOverrides::override_api_endpoint, api);
}

UserMutator set_vayl_proxy_port(std::uint16_t port) {
  return set(&UserOverrides::proxy_port, port);
}

UserMutator set_disable_connectivity_checks(bool disabled) {
  return set(&UserOverrides::disable_connectivity_checks, disabled);
}

UserMutator set_doh_endpoint(std::optional<ip::Address> endpoint) {
  return set(&UserOverrides::override_doh_endpoint, endpoint);
}

UserMutator set_tunnel_mtu(std::optional<std::uint64_t> mtu) {
  return set(&UserOverrides::override_tunnel_mtu, mtu);
}

UserMutator set_pmtud(std::optional<bool> enabled, std::optional<settings::NonZeroSeconds> search) {
  return [=](UserOverrides& user) {
    user.enable_pmtud = enabled;
    user.pmtud_search_interval_secs = search;
    return Applied;
  };
}

UserMutator set_device_active_state_enabled(std::optional<bool> enabled) {
  return set(&UserOverrides::collect_device_active_state, enabled);
}

UserMutator set_high_timeouts(std::optional<bool> enabled) {
  return set(&UserOverrides::high_timeouts_enabled, enabled);
}

UserMutator set_dns_log_until(settings::FutureSystemTime end) {
  return set(&UserOverrides::dns_log_until, std::optional(end));
}

UserMutator set_qlog_log_until(settings::FutureSystemTime end) {
  return set(&UserOverrides::qlog_log_until, std::optional(end));
}

UserMutator set_masque_protocol_options(std::optional<settings::MasqueProtocolSettings> options) {
  return set(&UserOverrides::masque_settings, options);
}

UserMutator set_compliance_environment(std::optional<settings::ComplianceEnvironment> environment) {
  return set(&UserOverrides::compliance_environment, environment);
}

UserMutator set_global_acceleration_override(
    std::optional<settings::GlobalAccelerationOverride> override) {
  return set(&UserOverrides::global_acceleration_override, override);
}

// ---- Registrations ----

UserMutator set_organization(settings::Organization organization) {
  return set(&UserOverrides::organization, std::move(organization));
}

UserMutator start_anew(std::optional<settings::Organization> organization) {
  return [organization = std::move(organization)](UserOverrides& user) {
    user = {.version = UserOverridesVersion(), .organization = organization};
    return Applied;
  };
}

UserMutator forget_organization() {
  return [](UserOverrides& user) {
    if (user.organization) user = {};
    return Applied;
  };
}

UserMutator keep_only_switch() {
  return [](UserOverrides& user) {
    user = {.version = UserOverridesVersion(), .always_on = user.always_on};
    return Applied;
  };
}

UserMutator upgrade(std::optional<settings::Organization> organization) {
  return [organization = std::move(organization)](UserOverrides& user) {
    if (!user.version) {
      LOG_DEBUG("Upgrading user prefs JSON from unversioned file");
      if (organization) user.organization = organization;
      user.version.emplace();
    } else if (!user.version->is_current()) {
      LOG_ERROR("UserOverrides version is invalid, no upgrade performed")
          .with("version", user.version->number);
    }
    return Applied;
  };
}

// ---- Consumer settings ----

ConsumerMutator set_mode(settings::OperationMode mode) {
  return set(&ConsumerOverrides::operation_mode, mode);
}

ConsumerMutator set_tunnel_protocol(std::optional<settings::VaylTunnelProtocol> protocol) {
  return set(&ConsumerOverrides::tunnel_protocol, protocol);
}

ConsumerMutator set_allow_unrestricted_lan_override(std::optional<bool> allowed) {
  return set(&ConsumerOverrides::allow_unrestricted_lan_override, allowed);
}

ConsumerMutator unset_consumer_overrides() {
  return [](ConsumerOverrides& consumer) {
    consumer = {};
    return Applied;
  };
}

}  // namespace settings_manager
