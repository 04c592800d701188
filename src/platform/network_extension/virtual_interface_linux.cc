/*
 * Steers traffic into a tunnel device by policy routing: the tunnel's routes live in a table of
 * their own, and rules placed before the main table's lead to it. VirtualInterface forwards to
 * Applied, whose apply sets the link, then the routes, then the resolvers, and stops at the first
 * failure. Applied remembers the addresses, MTU and routes that are in place, so the next call
 * changes only what differs. The free functions that remove things need no such record, which lets
 * clear_leftovers tidy up after another process.
 */
#include "network_extension/virtual_interface.h"

#include <linux/fib_rules.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include <map>

#include "config_store/resolv_conf.h"
#include "platform/own_network.h"
#include "routing/links.h"
#include "routing/netlink.h"
#include "tun_device/device.h"

namespace network_extension {

namespace {

using platform::Result;
using routing::Prefix;
using namespace routing::netlink;

// Routes in this table count as ours, whoever added them: remove_routing deletes all it finds
// there.
constexpr std::uint8_t tunnel_table = 200;
// The priorities of our rules. They come before the rule of the main table, which has 32766.
constexpr std::uint32_t local_networks_priority = 32000;
// Lower numbers are asked first. At 32000 the main table answers for local networks, at 32001 the
// tunnel's table answers, and what neither settles reaches the full main table at 32766.
constexpr std::uint32_t tunnel_priority = 32001;

std::uint8_t family_of(const Prefix& prefix) { return prefix.is_v6 ? AF_INET6 : AF_INET; }

// The rule for local networks asks the main table but suppresses matches of prefix length 0. Its
// default route thus does not count there, and such traffic goes on to the tunnel's rule.
// NLM_F_EXCL makes the kernel refuse a rule that exists, which add_rules accepts.
Request rule(std::uint16_t type, std::uint8_t family, std::uint32_t priority) {
  bool is_tunnel = priority == tunnel_priority;
  fib_rule_hdr header{.family = family,
                      .table = is_tunnel ? tunnel_table : std::uint8_t{RT_TABLE_MAIN},
                      .action = FR_ACT_TO_TBL};
  Request request(type, type == RTM_NEWRULE ? NLM_F_CREATE | NLM_F_EXCL : 0, bytes_of(header));
  request.with(FRA_PRIORITY, bytes_of(priority));
  if (!is_tunnel) request.with(FRA_SUPPRESS_PREFIXLEN, bytes_of(std::uint32_t{0}));
  return request;
}

// Without `way`, the request is about the route of this network, whichever way it has.
Request route(std::uint16_t type, const Prefix& network, std::uint8_t way = RTN_UNSPEC) {
  // Replacing lets a network switch between RTN_UNICAST and RTN_THROW without a moment in which it
  // has no route. For a removal, RT_SCOPE_NOWHERE and RTN_UNSPEC match whatever scope and type the
  // route has.
  bool adds = type == RTM_NEWROUTE;
  rtmsg header{.rtm_family = family_of(network),
               .rtm_dst_len = network.length,
               .rtm_table = tunnel_table,
               .rtm_protocol = RTPROT_STATIC,
               .rtm_scope = std::uint8_t(adds ? RT_SCOPE_UNIVERSE : RT_SCOPE_NOWHERE),
               .rtm_type = way};
  Request request(type, adds ? NLM_F_CREATE | NLM_F_REPLACE : 0, bytes_of(header));
  request.with(RTA_DST, network.address());
  return request;
}

// The rules go first, and with them all that the table does.
Result<> remove_routing(Socket& kernel) {
  for (std::uint8_t family : {AF_INET, AF_INET6}) {
    // The tunnel's rule goes before the one for local networks; the other way round, local traffic
    // could enter the tunnel in between.
    for (auto priority : {tunnel_priority, local_networks_priority}) {
      auto removed = kernel.ask(rule(RTM_DELRULE, family, priority));
      // A rule that is not there is no failure, so this may run twice, or when routes are enforced
      // and the local rule was never added.
      if (!removed && removed.error() != std::errc::no_such_file_or_directory) return removed;
    }
  }
  // The networks are collected first, because the socket is still busy with the listing while the
  // callback runs.
  std::vector<Prefix> networks;
  auto listed =
      kernel.ask({RTM_GETROUTE, NLM_F_DUMP, bytes_of(rtmsg{})}, [&](const Message& found) {
        auto header = found.header<rtmsg>();
        if (header.rtm_table != tunnel_table) return;
        networks.push_back(Prefix::of(found.attribute<rtmsg>(RTA_DST), header.rtm_dst_len));
        networks.back().is_v6 = header.rtm_family == AF_INET6;  // a default route has no address
      });
  // Failures are ignored here: without its rules, nothing leads to this table any more.
  for (const Prefix& network : networks) std::ignore = kernel.ask(route(RTM_DELROUTE, network));
  return listed;
}

// Without DNS servers the entry is withdrawn, and search domains alone have no effect. Default
// settings therefore serve as a removal.
Result<> set_resolvers(const TunnelNetworkSettings& settings) {
  auto store = config_store::Store::open();
  if (!store) return std::unexpected(store.error());
  if (!settings.dns_servers.empty()) {
    return store->set(config_store::tunnel_dns_key, {{"ServerAddresses", settings.dns_servers},
                                                     {"SearchDomains", settings.search_domains}});
  }
  if (!store->get(config_store::tunnel_dns_key)) return {};
  return store->remove(config_store::tunnel_dns_key);
}

// The VPN's entry among the services of the configuration store.
constexpr char service_setup_key[] = "Setup:/Network/Service/PacketTunnel/VPN";
constexpr char service_ipv4_key[] = "State:/Network/Service/PacketTunnel/IPv4";
constexpr char service_ipv6_key[] = "State:/Network/Service/PacketTunnel/IPv6";

Result<> publish_service(const std::string& provider, const std::string& interface,
                         const std::vector<Prefix>& addresses) {
  auto store = config_store::Store::open();
  if (!store) return std::unexpected(store.error());
  auto state_of = [&](bool v6) -> config_store::Dictionary {
    config_store::Texts texts;
    for (const Prefix& address : addresses) {
      if (address.is_v6 == v6) texts.push_back(address.address_text());
    }
    return {{"InterfaceName", interface}, {"Addresses", texts}};
  };
  // The entry with the provider comes last, so whoever finds the device by it finds the name and
  // addresses already there. A family without addresses gets an empty list. remove_service starts
  // with the provider's entry for the same reason.
  auto done = store->set(service_ipv6_key, state_of(true));
  if (done) done = store->set(service_ipv4_key, state_of(false));
  return done ? store->set(service_setup_key, {{"NEProviderBundleIdentifier", provider}}) : done;
}

Result<> remove_service() {
  auto store = config_store::Store::open();
  if (!store) return std::unexpected(store.error());
  for (const char* key : {service_setup_key, service_ipv4_key, service_ipv6_key}) {
    if (!store->get(key)) continue;
    if (auto removed = store->remove(key); !removed) return removed;
  }
  return {};
}

}  // namespace

// Records each entry that the kernel has taken, so that the record is true after a failure too.
class VirtualInterface::Applied {
 public:
  Applied(platform::Descriptor device, Socket kernel, std::string provider, bool enforces_routes)
      : descriptor_(std::move(device)),
        device_(descriptor_.get()),
        name_(device_.name().value_or("")),
        index_(routing::index_of(name_).value_or(0)),
        kernel_(std::move(kernel)),
        provider_(std::move(provider)),
        enforces_routes_(enforces_routes) {}
  // Runs before the members are destroyed, so the netlink socket and the device are still open. A
  // destructor has nobody to report a failure to.
  ~Applied() { std::ignore = withdraw(); }

  const std::string& name() const { return name_; }

  Result<> apply(const TunnelNetworkSettings& settings) {
    auto done = set_link(settings);
    if (done) done = set_routes(settings);
    return done ? set_resolvers(settings) : done;
  }

  // Each step is tried even if an earlier one failed. The resolvers go first, while their servers
  // can still be reached; of several errors, that of the routes is answered.
  Result<> withdraw() {
    auto resolvers = set_resolvers({});
    auto routes = remove_routes_and_addresses();
    auto service = remove_service();
    return !routes ? routes : !resolvers ? resolvers : service;
  }

 private:
  // The engine may have changed the MTU since, which settings with the same one leave alone.
  Result<> set_link(const TunnelNetworkSettings& settings) {
    // A change of routes or resolvers alone ends here and leaves the link undisturbed. The lists
    // are compared in order, so the same addresses in another order set the link up anew.
    if (settings.addresses == addresses_ && settings.mtu == mtu_) return {};
    auto done = remove_routes_and_addresses();
    // Published first, so that nobody takes the device for that of another network.
    if (done) done = publish_service(provider_, name_, settings.addresses);
    if (done) done = device_.set_mtu(settings.mtu);
    if (done) done = device_.start();
    if (!done) return done;
    for (const Prefix& address : settings.addresses) {
      if (done = device_.add_address(address.address()); !done) return done;
      addresses_.push_back(address);
    }
    // Noted last, so that a new MTU counts as set only after every step has succeeded.
    mtu_ = settings.mtu;
    return {};
  }

  Result<> remove_routes_and_addresses() {
    // If the rules cannot be removed, the records stay as they are, since the routes and addresses
    // do too.
    if (auto removed = remove_routing(kernel_); !removed) return removed;
    routes_.clear();
    for (const Prefix& address : std::exchange(addresses_, {})) {
      ifaddrmsg header{
          .ifa_family = family_of(address), .ifa_prefixlen = address.length, .ifa_index = index_};
      std::ignore =
          kernel_.ask(Request(RTM_DELADDR, 0, bytes_of(header)).with(IFA_LOCAL, address.address()));
    }
    return {};
  }

  // Longer routes come first and go last, so that no shorter one ever stands in for one of them.
  Result<> set_routes(const TunnelNetworkSettings& settings) {
    Routes wanted;
    // Masking drops the host bits, so two spellings of one network share a key. Exclusions are
    // written second and thus win over an equal inclusion.
    for (const Prefix& network : settings.included_routes) wanted[network.masked()] = RTN_UNICAST;
    for (const Prefix& network : settings.excluded_routes) wanted[network.masked()] = RTN_THROW;

    // For an included /0 and an excluded /24, the /24 is added first, so its traffic does not
    // enter the tunnel for a moment. RTN_THROW ends the search in this table and passes the packet
    // to the next rule; it names no device.
    for (auto [network, way] : wanted) {
      if (auto known = routes_.find(network); known != routes_.end() && known->second == way)
        continue;
      Request request = route(RTM_NEWROUTE, network, way);
      if (way == RTN_UNICAST) request.with(RTA_OIF, bytes_of(index_));
      if (auto added = kernel_.ask(std::move(request)); !added) return added;
      routes_[network] = way;
    }
    // Walks a copy, as the loop erases from routes_, and backwards, so a /8 goes before a /24. A
    // route that the kernel no longer has is simply dropped from the record.
    for (auto [network, way] : std::vector(routes_.rbegin(), routes_.rend())) {
      if (wanted.contains(network)) continue;
      auto removed = kernel_.ask(route(RTM_DELROUTE, network));
      if (!removed && removed.error() != std::errc::no_such_process) return removed;
      routes_.erase(network);
    }
    // The rules come after the routes, so that at first use the table is complete before anything
    // consults it.
    return add_rules();
  }

  Result<> add_rules() {
    for (std::uint8_t family : {AF_INET, AF_INET6}) {
      // The local exception is in place before the tunnel's rule takes effect. With enforced
      // routes it is left out, and the tunnel's table is asked first even for local networks.
      for (auto priority : {local_networks_priority, tunnel_priority}) {
        if (priority == local_networks_priority && enforces_routes_) continue;
        auto added = kernel_.ask(rule(RTM_NEWRULE, family, priority));
        if (!added && added.error() != std::errc::file_exists) return added;
      }
    }
    return {};
  }

  struct LongestFirst {
    bool operator()(const Prefix& a, const Prefix& b) const {
      // Networks of equal length need the second comparison, or the map would take them for one
      // key.
      return a.length != b.length ? a.length > b.length : a < b;
    }
  };
  using Routes = std::map<Prefix, std::uint8_t, LongestFirst>;  // to RTN_UNICAST or RTN_THROW

  // Members are initialized in this order: the device needs the descriptor, the name needs the
  // device, and the index needs the name.
  platform::Descriptor descriptor_;
  tun_device::Device device_;
  const std::string name_;
  const std::uint32_t index_;
  Socket kernel_;
  const std::string provider_;
  const bool enforces_routes_;
  std::vector<Prefix> addresses_;
  std::uint16_t mtu_ = 0;
  Routes routes_;
};

VirtualInterface::VirtualInterface(std::unique_ptr<Applied> applied)
    : applied_(std::move(applied)) {}
// Moving leaves the source without an Applied, so the settings are withdrawn once, by the last
// owner. The source must not be asked for its name or settings again.
VirtualInterface::VirtualInterface(VirtualInterface&&) noexcept = default;
VirtualInterface::~VirtualInterface() = default;

Result<VirtualInterface> VirtualInterface::create(std::string provider, bool enforces_routes) {
  auto device = tun_device::open();  // only in the root's own network
  if (!device) return std::unexpected(device.error());
  auto kernel = Socket::open(NETLINK_ROUTE);
  if (!kernel) return std::unexpected(kernel.error());
  return VirtualInterface(std::make_unique<Applied>(std::move(*device), std::move(*kernel),
                                                    std::move(provider), enforces_routes));
}

const std::string& VirtualInterface::name() const { return applied_->name(); }

Result<> VirtualInterface::apply(const std::optional<TunnelNetworkSettings>& settings) {
  return settings ? applied_->apply(*settings) : applied_->withdraw();
}

// Works from the table number and the store's keys alone. Each step runs whether or not the one
// before it succeeded.
void VirtualInterface::clear_leftovers() {
  if (!platform::check_own_network()) return;
  std::ignore = set_resolvers({});
  std::ignore = remove_service();
  if (auto kernel = Socket::open(NETLINK_ROUTE)) std::ignore = remove_routing(*kernel);
}

}  // namespace network_extension
