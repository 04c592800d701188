#include "actor_connection/base_firewall.h"

#include <fmt/ranges.h>

#include "actor_connection/exclusions.h"
#include "async/spawn.h"
#include "error/try.h"
#include "events/log.h"
#include "settings/global_configuration.h"

namespace actor_connection {

using async::Task;
using firewall::CaptiveLock;
using firewall::FirewallTransactionBuilder;

namespace {

std::vector<std::string> non_primary_names(const network_info::NetworkInfo& network) {
  return {network.non_primary_interfaces.begin(), network.non_primary_interfaces.end()};
}

void allow_exclusions(FirewallTransactionBuilder& builder, const BaseFirewall::Wanted& wanted) {
  const Situation& situation = wanted.situation;
  const auto& settings = *situation.settings;
  if (settings.firewall_scope == settings::FirewallScope::DefaultRouteInterfaces)
    builder.allow_interfaces(non_primary_names(situation.network));
  builder.allow_customer_managed_endpoints(customer_configured_managed_endpoint_ips(situation))
      .allow_anycast_excluded_ips(settings.anycast_split_ips.excludes(settings.organization))
      .allow_speedtest_excluded_ips(settings.speed_test_settings.exclude_ips);
  if (!wanted.fallback_split) return;
  auto fixed = calculate_fixed_fw_ips(situation, wanted.api_ips);
  split_tunnel::fallback_firewall_operation(calculate_active_split_config(situation, fixed), fixed,
                                            *wanted.fallback_split)
      .apply_to(builder);
}

Task<> report_failure(Task<firewall::Result<>> commit, std::vector<std::string> interfaces) {
  if (auto committed = co_await std::move(commit); !committed) {
    LOG_ERROR("Failed to update firewall with new non-primary interfaces")
        .with("err", committed.error())
        .with("new_interfaces", fmt::to_string(fmt::join(interfaces, ", ")));
  }
}

}  // namespace

Task<firewall::Result<>> BaseFirewall::switch_on(Wanted wanted, ConnectionRules rules) {
  const auto& settings = *wanted.situation.settings;
  const bool has_network = wanted.situation.has_primary_interface();

  FirewallTransactionBuilder builder;
  if (rules == ConnectionRules::Reset) builder.reset();
  builder.start(wanted.api_ips, settings.split_config.mode == settings::SplitConfig::Exclude
                                    ? firewall::CatchAllPolicy::Deny
                                    : firewall::CatchAllPolicy::Ignore);
  builder.set_apple_captive(has_network ? std::nullopt
                                        : std::optional(settings.apple_connectivity_check));
  allow_exclusions(builder, wanted);
  if (rules == ConnectionRules::Reset || has_network) {
    CO_TRY(co_await commit_and_end_detection(std::move(builder)));
  } else {
    CO_TRY(co_await builder.commit(commander_));
  }
  is_on_ = true;

  if (!has_network && !captive_lock_ && settings.captive_portal.value_or(0) != 0) {
    LOG_DEBUG("Allowing captive portal detection in a no-network state");
    captive_lock_ = co_await CaptiveLock::allow_captive_detection(commander_);
  }
  co_return {};
}

Task<firewall::Result<>> BaseFirewall::switch_off(ConnectionRules rules) {
  FirewallTransactionBuilder builder;
  if (rules == ConnectionRules::Reset) builder.reset();
  builder.stop();
  CO_TRY(co_await commit_and_end_detection(std::move(builder)));
  is_on_ = false;
  co_return {};
}

Task<firewall::Result<>> BaseFirewall::reset() {
  return commit_and_end_detection(FirewallTransactionBuilder().reset());
}

void BaseFirewall::allow_non_primary_interfaces(const network_info::NetworkInfo& network) const {
  auto names = non_primary_names(network);
  auto commit = FirewallTransactionBuilder().allow_interfaces(names).commit(commander_);
  async::spawn("non-primary interfaces", report_failure(std::move(commit), std::move(names)))
      .detach();
}

void BaseFirewall::on_network_found() const {
  FirewallTransactionBuilder().set_apple_captive(std::nullopt).fire_and_forget(commander_);
}

Task<firewall::Result<>> BaseFirewall::commit_and_end_detection(FirewallTransactionBuilder rules) {
  auto lock = take_captive_lock();
  if (lock) rules.revert_captive_portal_lock(*lock);
  return rules.commit_with_captive_lock(std::move(lock), commander_);
}

}  // namespace actor_connection
