#include "vayl_diag/collection_plan.h"

#include "api_hosts/endpoint_manager.h"
#include "events/log.h"
#include "events/span.h"
#include "fs/async.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "registration/registration_config.h"
#include "settings/global_configuration.h"

namespace vayl_diag {
namespace {

using async::Task;
using registration::VaylAccount;

// For when the daemon does not tell it. Only root can read the file.
Task<bool> is_organization_from_conf_json() {
  const std::string path = paths::system_reg_config_path();
  auto text = co_await fs::async_::read_to_string_nofollow(path);
  if (!text) {
    if (text.error().kind() != error::IoKind::permission_denied) {
      LOG_WARN("Failed to read conf.json")
          .with("conf_path", platform::unresolve(path))
          .with("e", text.error());
    }
    co_return false;
  }
  auto config = record::from_json<registration::RegistrationConfig>(*text);
  if (!config) {
    LOG_WARN("Failed to parse conf.json").with("e", config.error());
    co_return false;
  }
  co_return std::holds_alternative<VaylAccount::Team>(config->account);
}

// Where the tunnel ends.
std::optional<ip::Address> edge_of(const DaemonState& state, KeyRoutes& routes) {
  if (!state || !state->vayl_stats) return std::nullopt;
  const vayl_stats::VaylStats& stats = *state->vayl_stats;
  const ip::Address v4(stats.v4_endpoint);
  const ip::Address v6 =
      std::apply([](auto... group) { return ip::Address(group...); }, stats.v6_endpoint);
  routes.addresses.push_back({"IPv4 Endpoint", v4});
  routes.addresses.push_back({"IPv6 Endpoint", v6});
  return v4.is_unspecified() ? v6 : v4;
}

Task<> add_api_addresses(KeyRoutes* routes, const settings::GlobalConfiguration* configuration) {
  SPAN_DEBUG(span, "get_api_ips");
  auto& hosts = api_hosts::EndpointManager::get();
  if (configuration) hosts.update_from_settings(*configuration);
  for (const ip::Address& address : (co_await hosts.get_config()).routable_ips())
    routes->addresses.push_back({"API IP", address});
}

}  // namespace

Task<CollectionPlan> plan_collection(const DaemonState* state, bool all_routes) {
  const auto* configuration = configuration_of(*state);
  const auto* registration = registration_of(*state);
  CollectionPlan plan;
  plan.edge = edge_of(*state, plan.routes);
  plan.is_organization = registration
                             ? std::holds_alternative<VaylAccount::Team>(registration->account)
                             : co_await is_organization_from_conf_json();
  co_await add_api_addresses(&plan.routes, configuration);
  if (all_routes && configuration) plan.routes.add(configuration->split_config);
  plan.outside_tunnel = configuration
                            ? configuration->anycast_split_ips.excludes(configuration->organization)
                            : settings::AnycastSplitIps::gf_hardcoded_excludes();
  co_return plan;
}

}  // namespace vayl_diag
