/*
 * Answers store keys from one snapshot of the kernel's links and default routes, filled in with
 * the per-interface files of the network directory. collect() takes the snapshot; after that
 * links_ and default_routes_ stay as they are, while the files are read anew at each question.
 * get() splits a key into an interface name and an entity, finds the link and hands both to the
 * function for that family of keys. primary() ties routes to links, and both the global keys and
 * the choice of resolvers rest on it.
 */
#include <algorithm>

#include "config_store/live_keys.h"
#include "config_store/resolv_conf.h"
#include "config_store/store_files.h"

namespace config_store {

namespace {

using routing::Link;

// The end of a key in two parts: "en0/IPv4" is the name en0 and the entity IPv4.
struct KeyEnd {
  std::string_view name;
  std::string_view entity;
};

// Splits at the first slash after the beginning: "State:/Network/Service/en0/IPv4" gives en0 and
// IPv4. A key that ends with the name gives nothing. The views point into the caller's key, which
// must outlive the result.
std::optional<KeyEnd> below(std::string_view key, std::string_view beginning) {
  if (!key.starts_with(beginning)) return std::nullopt;
  key.remove_prefix(beginning.size());
  auto slash = key.find('/');
  if (slash == key.npos) return std::nullopt;
  return KeyEnd{key.substr(0, slash), key.substr(slash + 1)};
}

// A link that is not connected counts as having no addresses, even if some are still listed. This
// one test decides both whether address keys exist and whether a link can be primary.
bool has_addresses(const Link& link, bool v6) {
  return link.connected && std::ranges::any_of(link.addresses, [&](const auto& address) {
           return address.prefix.is_v6 == v6;
         });
}

// The lists run in parallel: entry n of each belongs to the same address, so all must grow
// together in the loop.
Dictionary addresses_of(const Link& link, bool v6) {
  constexpr std::array<std::uint8_t, 4> all_ones{255, 255, 255, 255};
  Texts addresses, masks, lengths, flags;
  for (const auto& [prefix, address_flags] : link.addresses) {
    if (prefix.is_v6 != v6) continue;
    addresses.push_back(prefix.address_text());
    // The mask is the all-ones address cut to the prefix length: 24 gives 255.255.255.0.
    masks.push_back(routing::Prefix::of(all_ones, prefix.length).masked().address_text());
    lengths.push_back(std::to_string(prefix.length));
    flags.push_back(std::to_string(address_flags));
  }
  if (v6) return {{"Addresses", addresses}, {"PrefixLength", lengths}, {"Flags", flags}};
  return {{"Addresses", addresses}, {"SubnetMasks", masks}};
}

std::optional<Dictionary> interface_state(const Link& link, std::string_view entity) {
  if (entity == "IPv6" && has_addresses(link, true)) return addresses_of(link, true);
  // The empty dictionary is an answer in itself: the key exists, without properties, as long as
  // the interface has a Wi-Fi name.
  if (entity == "AirPort" && wifi_name(link.name)) return Dictionary();
  if (entity == "CaptiveNetwork" && link.connected) {
    if (auto stage = interface_line(link.name, "captive")) return Dictionary{{"Stage", *stage}};
  }
  return std::nullopt;
}

Dictionary interface_setup(const Link& link) {
  Dictionary setup{{"DeviceName", link.name}};
  if (link.kind == Link::ethernet) setup["Hardware"] = "Ethernet";
  // Must come after the test for Ethernet, because a Wi-Fi interface may be of that kind too and
  // "AirPort" has to win.
  if (wifi_name(link.name)) setup["Hardware"] = "AirPort";
  return setup;
}

}  // namespace

// The links are filtered before the routes are asked for, since default_routes() is given the
// links that remain. IPv4 routes go in before IPv6, and within a family the order of preference is
// kept, which primary() and address_state() depend on. A failure of either query fails the whole
// snapshot.
platform::Result<LiveKeys> LiveKeys::collect() {
  auto links = routing::links();
  if (!links) return std::unexpected(links.error());
  LiveKeys live;
  for (Link& link : *links) {
    if (link.kind == Link::loopback || link.kind == Link::tunnel) continue;
    live.links_.push_back(std::move(link));
  }
  for (bool v6 : {false, true}) {
    auto routes = routing::default_routes(v6, live.links_);
    if (!routes) return std::unexpected(routes.error());
    std::ranges::copy(*routes, std::back_inserter(live.default_routes_));
  }
  return live;
}

std::optional<Dictionary> LiveKeys::get(std::string_view key) const {
  if (key == "State:/Network/Global/IPv4" || key == "State:/Network/Global/IPv6") {
    // Only the two global keys get here, so the last character is enough to tell the family.
    const Link* link = primary(key.ends_with('6'));
    if (!link) return std::nullopt;
    return Dictionary{{"PrimaryService", link->name}, {"PrimaryInterface", link->name}};
  }
  if (auto end = below(key, "State:/Network/Service/")) {
    if (const Link* link = link_named(end->name)) return service_state(*link, end->entity);
  }
  if (auto end = below(key, "State:/Network/Interface/")) {
    if (const Link* link = link_named(end->name)) return interface_state(*link, end->entity);
  }
  if (auto end = below(key, "Setup:/Network/Service/"); end && end->entity == "Interface") {
    if (const Link* link = link_named(end->name)) return interface_setup(*link);
  }
  return std::nullopt;
}

std::vector<Service> LiveKeys::services() const {
  std::vector<Service> services;
  for (const Link& link : links_) services.push_back({.id = link.name, .interface = link.name});
  return services;
}

// IPv4 decides first, then IPv6. Without a primary link, the first one with a "dns" file is taken.
// It looks at that file directly, as given_resolvers() calls back into this method and would never
// return.
std::optional<std::string> LiveKeys::resolving_service() const {
  for (bool v6 : {false, true}) {
    if (const Link* link = primary(v6)) return link->name;
  }
  for (const Link& link : links_) {
    if (interface_file(link.name, "dns")) return link.name;
  }
  return std::nullopt;
}

std::optional<std::string> LiveKeys::given_resolvers(const std::string& service) const {
  if (auto given = interface_file(service, "dns")) return given;
  // A computer that knows nothing of these files has its resolv.conf.
  return service == resolving_service() ? original_resolv_conf() : std::nullopt;
}

const Link* LiveKeys::link_named(std::string_view name) const {
  auto link = std::ranges::find(links_, name, &Link::name);
  return link == links_.end() ? nullptr : &*link;
}

// Takes the first default route of the family whose link is a service and has an address of that
// family. A preferred route over a link without such an address is thus passed over for the next
// one. The pointer leads into links_ and is good only as long as that vector.
const Link* LiveKeys::primary(bool v6) const {
  for (const routing::Route& route : default_routes_) {
    auto link = std::ranges::find(links_, route.interface, &Link::index);
    if (route.destination.is_v6 == v6 && link != links_.end() && has_addresses(*link, v6)) {
      return &*link;
    }
  }
  return nullptr;
}

std::optional<Dictionary> LiveKeys::service_state(const Link& link, std::string_view entity) const {
  if (entity == "IPv4" || entity == "IPv6") return address_state(link, entity == "IPv6");
  if (entity == "DNS" && link.connected) {
    if (auto given = given_resolvers(link.name)) return parse_resolv_conf(*given);
  }
  return std::nullopt;
}

std::optional<Dictionary> LiveKeys::address_state(const Link& link, bool v6) const {
  if (!has_addresses(link, v6)) return std::nullopt;
  Dictionary state = addresses_of(link, v6);
  state["InterfaceName"] = link.name;
  for (const routing::Route& route : default_routes_) {
    if (route.interface == link.index && route.destination.is_v6 == v6 && route.gateway) {
      // emplace() keeps a value that is already there, so the first and therefore preferred route
      // gives the router; assignment would leave the last one.
      state.emplace("Router", route.gateway->address_text());
    }
  }
  return state;
}

}  // namespace config_store
