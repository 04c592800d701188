/*
 * Builds a snapshot of the network from the system's configuration store and the routing table. A
 * collector used once learns which service owns which interface, turns the default routes of each
 * address family into an ordered list of services, and reads addresses, resolvers and link details
 * for each. The captive state and the leftover interfaces follow, the latter being what remains
 * once the chosen interfaces are taken out. If the store cannot be opened or the links cannot be
 * listed, there is no snapshot; a missing store entry only leaves its part out.
 */
#include "network_info/collect.h"

#include <algorithm>
#include <mutex>

#include "async/blocking.h"
#include "error/try.h"
#include "events/log.h"
#include "network_info/dynamic_store.h"
#include "network_info/own_service.h"
#include "network_info/tunnel_interface.h"
#include "network_info/wifi_name.h"
#include "routing/links.h"
#include "routing/routes.h"
#include "text/unicode_case.h"

namespace network_info {

namespace {

template <class T>
void add_once(std::vector<T>& list, T value) {
  // Appends instead of sorting, so the order of first appearance survives; for services that is
  // the order of their routes.
  if (std::ranges::count(list, value) == 0) list.push_back(std::move(value));
}

// Makes one snapshot.
class Collector {
 public:
  Collector(DynamicStore store, std::vector<routing::Link> links)
      : store_(std::move(store)), links_(std::move(links)) {}

  // Callable only on a temporary, because the result is moved out of the collector. map_services()
  // has to run first, since network_services() looks interfaces up in its map, and
  // non_primary_interfaces() has to follow both loops, since it subtracts what they gathered.
  NetworkInfo collect() && {
    map_services();
    for (const ServiceId& id : network_services("IPv4")) {
      if (auto interface = v4_info(id)) info_.v4_ifaces.push_back(std::move(*interface));
    }
    for (const ServiceId& id : network_services("IPv6")) {
      if (auto interface = v6_info(id)) info_.v6_ifaces.push_back(std::move(*interface));
    }
    info_.captive_network = is_captive();
    info_.non_primary_interfaces = non_primary_interfaces();
    return std::move(info_);
  }

 private:
  void map_services() {
    for (const auto& [id, interface] : store_.services()) {
      if (store_.service_state(id, "IPv4") || store_.service_state(id, "IPv6")) {
        // When two services name the same interface, the one that services() yields later replaces
        // the earlier.
        service_of_interface_[interface] = id;
      } else {
        LOG_TRACE("Service has neither an IPv4 nor IPv6 network state! Skipping!").with("id", id);
      }
    }
  }

  // Services with a default route of the family, the primary one first.
  std::vector<ServiceId> network_services(const std::string& family) const {
    std::vector<ServiceId> services;
    auto routes = routing::default_routes(family == "IPv6", links_);
    // A failed route query is logged and then treated as no routes, so the primary service below
    // can still be found.
    if (!routes) LOG_ERROR("Unable to fetch {} interfaces", family).with("err", routes.error());
    for (const routing::Route& route : routes.value_or(std::vector<routing::Route>())) {
      auto link = std::ranges::find(links_, route.interface, &routing::Link::index);
      // Routes over links without a known service, such as a foreign tunnel, are passed over.
      if (link == links_.end() || !service_of_interface_.contains(link->name)) continue;
      add_once(services, service_of_interface_.at(link->name));
    }
    auto primary = text_of(store_.global_state(family), "PrimaryService");
    // A primary service that no route led to goes to the front; one already in the list keeps its
    // place there. The warning is sent once per process, however many snapshots are taken.
    if (primary && std::ranges::count(services, *primary) == 0) {
      services.insert(services.begin(), *primary);
      static std::once_flag once;
      std::call_once(once, [] {
        LOG_WARN_TO("sentry-message",
                    "Primary network service not found via interface_service_map");
      });
    }
    // Done after the primary service was inserted, so that the daemon's own service is dropped
    // even when it is the primary one.
    std::erase(services, own_service_id);
    return services;
  }

  std::optional<Interface> v4_info(const ServiceId& id) {
    auto state = store_.service_state(id, "IPv4");
    auto addresses = state ? v4_addresses_of(*state) : std::vector<ip::Network>();
    // Leaves before any resolver is added, so a service without an IPv4 address contributes none
    // here. Of several addresses the last one represents the service.
    if (addresses.empty()) return std::nullopt;
    add_given_dns(id);
    add_setup_dns(id);
    return interface_of(id, *state, addresses.back());
  }

  std::optional<Interface> v6_info(const ServiceId& id) {
    auto state = store_.service_state(id, "IPv6");
    auto name = text_of(state, "InterfaceName");
    if (!name || !state->texts("Addresses")) return std::nullopt;
    add_setup_dns(id);

    auto of_service = addresses_of(state, "Addresses");
    auto of_interface = store_.interface_state(*name, "IPv6");
    // The service entry tells which addresses belong to it, the interface entry has their prefix
    // lengths and flags. The best ranked address found in both and not link-local is taken, and
    // only then do the service's given resolvers count.
    for (const IfV6Addr& candidate : ranked_v6_addresses_of(of_interface.value_or(Dictionary()))) {
      const ip::Address& address = candidate.address.address();
      if (address.is_link_local() || std::ranges::count(of_service, address) == 0) continue;
      add_given_dns(id);
      return interface_of(id, *state, candidate.address);
    }
    return std::nullopt;
  }

  Interface interface_of(const ServiceId& id, const Dictionary& state, ip::Network address) const {
    std::string name = text_of(state, "InterfaceName").value_or("n/a");
    auto link = std::ranges::find(links_, name, &routing::Link::name);
    return {.name = name,
            .id = id,
            .addr = address.address(),
            .kind = iface_kind(id, address.address()),
            .gateway = address_of(state, "Router"),
            .network = address.masked(),
            .mac_address = link == links_.end() ? "" : link->hardware_address};
  }

  machine::IfaceKind iface_kind(const ServiceId& id, const ip::Address& address) const {
    auto setup = store_.service_setup(id, "Interface");
    auto hardware = text_of(setup, "Hardware");
    // A missing setup entry leaves hardware without a value, which equals none of these names and
    // so ends as OtherInterface.
    if (hardware == "com.apple.CommCenter") return machine::Cellular();
    if (hardware == "Ethernet") return machine::Ethernet();
    if (hardware != "AirPort") return machine::OtherInterface();
    auto device = text_of(setup, "DeviceName");
    return machine::WiFi{device ? wifi_name(store_, *device, address) : ""};
  }

  void add_given_dns(const ServiceId& id) {
    for (const auto& server : resolvers_of(store_.service_state(id, "DNS")))
      add_once(info_.dns_servers, server);
  }

  void add_setup_dns(const ServiceId& id) {
    for (const auto& server : resolvers_of(store_.service_setup(id, "DNS")))
      add_once(info_.setup_dns, server.address);
  }

  // Only this stage of the system's portal assistant means that a portal waits for the user.
  bool is_captive() const {
    // Looks at all links, also those without a service. The stage is lowercased first because its
    // spelling varies, as in "WebSheet".
    return std::ranges::any_of(links_, [&](const routing::Link& link) {
      auto stage = text_of(store_.interface_state(link.name, "CaptiveNetwork"), "Stage");
      if (!stage || text::to_lower_unicode(*stage) != "websheet") return false;
      LOG_DEBUG("Detected interface in captive network state").with("interface", link.name);
      return true;
    });
  }

  std::set<InterfaceName> non_primary_interfaces() const {
    std::set<InterfaceName> names;
    for (const routing::Link& link : links_) {
      if (link.kind != routing::Link::loopback) names.insert(link.name);
    }
    for (const Interface& interface : info_.v4_ifaces) names.erase(interface.name);
    for (const Interface& interface : info_.v6_ifaces) names.erase(interface.name);
    // The daemon's tunnel is neither an uplink nor a leftover, so it is taken out here although no
    // service list contains it.
    if (auto tunnel = VaylTunnelInterface::find(store_)) names.erase(tunnel->name);
    return names;
  }

  const DynamicStore store_;
  const std::vector<routing::Link> links_;
  std::map<InterfaceName, ServiceId> service_of_interface_;
  NetworkInfo info_;
};

}  // namespace

error::IoResult<NetworkInfo> collect() {
  DynamicStore store = TRY(DynamicStore::open());
  return Collector(std::move(store), TRY(routing::links())).collect();
}

async::Task<error::IoResult<NetworkInfo>> collect_off_thread() {
  // The query blocks, so it runs apart from the awaiting coroutine's thread.
  co_return co_await async::blocking([] { return collect(); });
}

}  // namespace network_info
