/*
 * Works out, from one view of the situation, which addresses and routes the firewall and the split
 * tunnel treat apart from the rest of the traffic. The fixed addresses are gathered first, and the
 * split configuration is then built on their excluded part, so calculate_fixed_fw_ips must run
 * before calculate_active_split_config. Nothing is kept between calls: a result holds for the
 * situation it was given.
 */
#include "actor_connection/exclusions.h"

#include "registration/registration.h"
#include "settings/global_configuration.h"

namespace actor_connection {

using settings::AnycastSplitIps;

std::vector<ip::Address> customer_configured_managed_endpoint_ips(const Situation& situation) {
  std::vector<ip::Address> addresses;
  auto registration = situation.registration.get_registration();
  if (registration && registration->config.alternate_networks) {
    for (const auto& network : *registration->config.alternate_networks) {
      // Exclusions go by address, so the probe's port is dropped; a check that yields no socket
      // adds nothing.
      if (auto probe = network.check.get_ip_socket()) addresses.push_back(probe->address);
    }
  }
  if (const auto& signal = situation.settings->external_emergency_signal_settings)
    addresses.push_back(signal->get_signal_ip());
  return addresses;
}

split_tunnel::FixedIps calculate_fixed_fw_ips(const Situation& situation,
                                              const std::vector<ip::Address>& api_ips) {
  const auto& settings = *situation.settings;
  const auto& [always_exclude, always_include] = settings.anycast_split_ips;
  const auto& speed_test = settings.speed_test_settings.exclude_ips;

  split_tunnel::FixedIps fixed;
  auto& excluded = fixed.fixed_excluded_ips;
  excluded = customer_configured_managed_endpoint_ips(situation);
  excluded.insert(excluded.end(), api_ips.begin(), api_ips.end());
  excluded.insert(excluded.end(), speed_test.begin(), speed_test.end());

  // An empty list in the settings stands for the built-in one, so the settings cannot ask for no
  // includes.
  fixed.anycast_includes =
      always_include.empty() ? AnycastSplitIps::hardcoded_includes() : always_include;
  auto registration = situation.registration.get_registration();
  if (registration &&
      std::holds_alternative<registration::VaylAccount::Team>(registration->config.account)) {
    fixed.anycast_excludes =
        always_exclude.empty() ? AnycastSplitIps::gf_hardcoded_excludes() : always_exclude;
  }
  return fixed;
}

split_tunnel::ActiveSplitConfig calculate_active_split_config(const Situation& situation,
                                                              const split_tunnel::FixedIps& fixed) {
  // Stays empty without a registration or connector. It only views the routes, so `registration`
  // must outlive the call below.
  std::span<const ip::Network> connector_routes;
  auto registration = situation.registration.get_registration();
  if (registration && registration->config.connector_config)
    connector_routes = registration->config.connector_config->routes;
  return split_tunnel::active_split_config(*situation.settings, fixed.fixed_excluded_ips,
                                           connector_routes, situation.network);
}

}  // namespace actor_connection
