#include "actor_connection/portal_limit.h"

#include <algorithm>

#include "registration/registration.h"
#include "settings/global_configuration.h"

namespace actor_connection {

using network_info::Interface;
using network_info::NetworkInfo;

namespace {

bool share_a_router(const std::vector<Interface>& some, const std::vector<Interface>& others) {
  return std::ranges::any_of(some, [&](const Interface& one) {
    return std::ranges::any_of(others, [&](const Interface& other) {
      return one.name == other.name && one.gateway == other.gateway;
    });
  });
}

}  // namespace

void PortalLimit::on_portal(connect_attempt::PortalSighting seen) {
  if (!first_) first_ = std::move(seen);
}

void PortalLimit::on_network(const NetworkInfo& network) {
  const bool is_nowhere = network.v4_ifaces.empty() && network.v6_ifaces.empty();
  if (first_ && !is_nowhere && !is_same_network(first_->network, network)) first_.reset();
}

settings::EndTime PortalLimit::window(const Situation& situation) const {
  return is_over(situation) ? settings::EndTime() : until(situation);
}

bool PortalLimit::is_over(const Situation& situation) const {
  const settings::EndTime end = until(situation);
  return !end.is_none() && end.expired();
}

settings::EndTime PortalLimit::until(const Situation& situation) const {
  auto registration = situation.registration.get_registration();
  if (!registration) return {};
  return captive_portal_fw_until(*registration, *situation.settings,
                                 first_ ? first_->at : async::now());
}

bool is_same_network(const NetworkInfo& one, const NetworkInfo& other) {
  auto name = one.ssid(), other_name = other.ssid();
  if (name && other_name && !name->empty() && !other_name->empty()) return name == other_name;
  return share_a_router(one.v4_ifaces, other.v4_ifaces) ||
         share_a_router(one.v6_ifaces, other.v6_ifaces);
}

}  // namespace actor_connection
