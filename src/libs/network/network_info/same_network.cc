#include "network_info/same_network.h"

#include <algorithm>

namespace network_info {

namespace {

// A tunnel's own interface may be the primary one, but leads out through another. Null without any.
const Interface* way_out(const std::vector<Interface>& interfaces) {
  auto has_hardware = [](const Interface& interface) {
    return !std::holds_alternative<machine::OtherInterface>(interface.kind);
  };
  auto found = std::ranges::find_if(interfaces, has_hardware);
  if (found != interfaces.end()) return &*found;
  return interfaces.empty() ? nullptr : &interfaces.front();
}

bool lead_the_same_way(const Interface& one, const Interface& other) {
  const auto* wifi = std::get_if<machine::WiFi>(&one.kind);
  const auto* other_wifi = std::get_if<machine::WiFi>(&other.kind);
  if (wifi && other_wifi && !wifi->ssid.empty() && !other_wifi->ssid.empty())
    return wifi->ssid == other_wifi->ssid;
  return one.name == other.name && one.gateway == other.gateway;
}

}  // namespace

// Compares each family that both have, since the routers of many networks have the address fe80::1.
bool is_same_network(const NetworkInfo& one, const NetworkInfo& other) {
  const Interface *v4 = way_out(one.v4_ifaces), *other_v4 = way_out(other.v4_ifaces);
  const Interface *v6 = way_out(one.v6_ifaces), *other_v6 = way_out(other.v6_ifaces);
  if (v4 && other_v4 && !lead_the_same_way(*v4, *other_v4)) return false;
  if (v6 && other_v6) return lead_the_same_way(*v6, *other_v6);
  if (v4 && other_v4) return true;
  const Interface *any = v4 ? v4 : v6, *other_any = other_v4 ? other_v4 : other_v6;
  return any && other_any && lead_the_same_way(*any, *other_any);
}

}  // namespace network_info
