#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include <set>

#include "platform/own_network.h"
#include "platform/socket_options.h"
#include "routing/links.h"
#include "routing/netlink.h"
#include "routing/routes.h"

namespace routing {

namespace {

using netlink::bytes_of;
using netlink::Message;
using netlink::read_as;

constexpr std::uint32_t any_interface = 0;

std::uint8_t family_of(bool v6) { return v6 ? AF_INET6 : AF_INET; }

Route route_of(const Message& message) {
  auto header = message.header<rtmsg>();
  Route route{.destination = Prefix::of(message.attribute<rtmsg>(RTA_DST), header.rtm_dst_len),
              .interface = read_as<std::uint32_t>(message.attribute<rtmsg>(RTA_OIF)),
              .metric = read_as<std::uint32_t>(message.attribute<rtmsg>(RTA_PRIORITY))};
  route.destination.is_v6 = header.rtm_family == AF_INET6;  // a default route has no address
  if (auto gateway = message.attribute<rtmsg>(RTA_GATEWAY); !gateway.empty()) {
    route.gateway = Prefix::host(gateway);
  }
  return route;
}

// The route that a packet to this host would take, of all or of one interface. Only the second kind
// of answer has the route's own destination and metric.
platform::Result<Route> route_towards(netlink::Socket& socket, const Prefix& host,
                                      std::uint32_t interface) {
  rtmsg header{.rtm_family = family_of(host.is_v6), .rtm_dst_len = host.length};
  if (interface != any_interface) header.rtm_flags = RTM_F_FIB_MATCH;
  netlink::Request request(RTM_GETROUTE, 0, bytes_of(header));
  request.with(RTA_DST, host.address());
  if (interface != any_interface) request.with(RTA_OIF, bytes_of(interface));
  Route route;
  auto found = socket.ask(std::move(request), [&](auto& message) { route = route_of(message); });
  if (!found) return std::unexpected(found.error());
  return route;
}

// The kernel has further tables, for the computer's own addresses among others.
bool is_ordinary(const rtmsg& route) {
  return route.rtm_table == RT_TABLE_MAIN && !(route.rtm_flags & RTM_F_CLONED);
}

bool leads_everywhere(const rtmsg& route) {
  return is_ordinary(route) && route.rtm_dst_len == 0 && route.rtm_type == RTN_UNICAST &&
         !(route.rtm_flags & RTNH_F_DEAD);
}

std::optional<Change> change_of(const Message& message) {
  switch (message.type) {
    case RTM_NEWROUTE:
    case RTM_DELROUTE: {
      if (!is_ordinary(message.header<rtmsg>())) return std::nullopt;
      Route route = route_of(message);
      return Change{message.type == RTM_NEWROUTE ? Change::route_added : Change::route_deleted,
                    route.destination, route.gateway, route.interface};
    }
    case RTM_NEWADDR:
    case RTM_DELADDR: {
      auto header = message.header<ifaddrmsg>();
      return Change{
          .kind = message.type == RTM_NEWADDR ? Change::address_added : Change::address_deleted,
          .subject = Prefix::of(message.attribute<ifaddrmsg>(IFA_ADDRESS), header.ifa_prefixlen),
          .interface = header.ifa_index};
    }
    case RTM_NEWLINK:
    case RTM_DELLINK:
      return Change{.kind = Change::link_changed,
                    .interface = static_cast<std::uint32_t>(message.header<ifinfomsg>().ifi_index)};
    default:
      return std::nullopt;
  }
}

}  // namespace

// The kernel sends a long list in pieces, and for IPv6 finds its place again by counting: when a
// tunnel's routes go meanwhile, it skips others. So each link is asked for its own few, which fit
// into one piece. The list of IPv4 has no such trouble, and as a whole also orders equal metrics.
platform::Result<std::vector<Route>> default_routes(bool v6, std::span<const Link> links) {
  auto socket = netlink::Socket::open(NETLINK_ROUTE);
  if (!socket) return std::unexpected(socket.error());
  auto filters = platform::set_option(socket->descriptor(), SOL_NETLINK, NETLINK_GET_STRICT_CHK, 1);
  if (!filters) return std::unexpected(filters.error());

  std::set<std::uint32_t> interfaces;
  for (const Link& link : links) {
    if (link.kind != Link::tunnel && link.kind != Link::loopback) interfaces.insert(link.index);
  }
  std::vector<Route> routes;
  auto keep = [&](const Message& message) {
    auto header = message.header<rtmsg>();
    // A kernel without IPv6 answers with the routes of the other families.
    if (header.rtm_family != family_of(v6) || !leads_everywhere(header)) return;
    if (Route route = route_of(message); interfaces.contains(route.interface)) {
      routes.push_back(route);
    }
  };
  for (std::uint32_t interface : v6 ? interfaces : std::set{any_interface}) {
    netlink::Request request(RTM_GETROUTE, NLM_F_DUMP,
                             bytes_of(rtmsg{.rtm_family = family_of(v6)}));
    if (interface != any_interface) request.with(RTA_OIF, bytes_of(interface));
    auto listed = socket->ask(std::move(request), keep);
    if (!listed && listed.error() != std::errc::no_such_device) {  // it has gone since
      return std::unexpected(listed.error());
    }
  }
  std::ranges::stable_sort(routes, {}, &Route::metric);
  return routes;
}

platform::Result<std::uint32_t> interface_towards(const Prefix& host) {
  auto socket = netlink::Socket::open(NETLINK_ROUTE);
  if (!socket) return std::unexpected(socket.error());
  auto route = route_towards(*socket, host, any_interface);
  if (!route) return std::unexpected(route.error());
  return route->interface;
}

platform::Result<std::optional<std::string>> interface_beside(const std::string& tunnel,
                                                              const Prefix& host) {
  auto socket = netlink::Socket::open(NETLINK_ROUTE);
  if (!socket) return std::unexpected(socket.error());
  auto usual = route_towards(*socket, host, any_interface);
  if (!usual) return std::unexpected(usual.error());
  if (usual->interface != index_of(tunnel)) return std::nullopt;

  auto all = links();
  if (!all) return std::unexpected(all.error());
  std::optional<std::string> name;
  Route best;
  for (const Link& link : *all) {
    if (link.name == tunnel || link.kind == Link::loopback) continue;
    auto route = route_towards(*socket, host, link.index);
    if (!route) continue;
    auto rank = [](const Route& each) { return std::pair(-each.destination.length, each.metric); };
    if (name && rank(*route) >= rank(best)) continue;
    name = link.name;
    best = *route;
  }
  if (!name) return std::unexpected(std::make_error_code(std::errc::host_unreachable));
  return name;
}

InterfaceRoutes::InterfaceRoutes(netlink::Socket socket, std::uint32_t index)
    : socket_(std::make_unique<netlink::Socket>(std::move(socket))), index_(index) {}
InterfaceRoutes::InterfaceRoutes(InterfaceRoutes&&) noexcept = default;
InterfaceRoutes& InterfaceRoutes::operator=(InterfaceRoutes&&) noexcept = default;
InterfaceRoutes::~InterfaceRoutes() = default;

platform::Result<InterfaceRoutes> InterfaceRoutes::open(const std::string& interface) {
  // Once is enough: the socket stays in this network.
  if (auto own = platform::check_own_network(); !own) return std::unexpected(own.error());
  auto index = index_of(interface);
  if (!index) return std::unexpected(std::error_code(ENODEV, std::system_category()));
  auto socket = netlink::Socket::open(NETLINK_ROUTE);
  if (!socket) return std::unexpected(socket.error());
  return InterfaceRoutes(std::move(*socket), *index);
}

platform::Result<> InterfaceRoutes::add(const Prefix& network) {
  // Not NLM_F_REPLACE, which would destroy the local network's own route for good. A new route goes
  // before those of its metric, and only the very same one counts as existing.
  auto added = change(RTM_NEWROUTE, NLM_F_CREATE, network);
  if (!added && added.error() == std::errc::file_exists) return {};
  return added;
}

platform::Result<> InterfaceRoutes::remove(const Prefix& network) {
  return change(RTM_DELROUTE, 0, network);
}

platform::Result<std::vector<Prefix>> InterfaceRoutes::list() {
  std::vector<Prefix> networks;
  for (bool v6 : {false, true}) {
    netlink::Request request(RTM_GETROUTE, NLM_F_DUMP,
                             bytes_of(rtmsg{.rtm_family = family_of(v6)}));
    auto listed = socket_->ask(std::move(request), [&](const Message& message) {
      auto header = message.header<rtmsg>();
      if (header.rtm_family != family_of(v6) || header.rtm_protocol != RTPROT_STATIC ||
          !is_ordinary(header))
        return;
      if (Route route = route_of(message); route.interface == index_)
        networks.push_back(route.destination);
    });
    if (!listed) return std::unexpected(listed.error());
  }
  return networks;
}

platform::Result<> InterfaceRoutes::change(std::uint16_t type, std::uint16_t flags,
                                           const Prefix& network) {
  rtmsg header{.rtm_family = family_of(network.is_v6),
               .rtm_dst_len = network.length,
               .rtm_table = RT_TABLE_MAIN,
               .rtm_protocol = RTPROT_STATIC,
               .rtm_scope = RT_SCOPE_LINK,
               .rtm_type = RTN_UNICAST};
  std::uint32_t best_metric = network.is_v6 ? 1 : 0;  // IPv6 takes 0 for "the usual"
  return socket_->ask(std::move(netlink::Request(type, flags, bytes_of(header))
                                    .with(RTA_DST, network.masked().address())
                                    .with(RTA_OIF, bytes_of(index_))
                                    .with(RTA_PRIORITY, bytes_of(best_metric))));
}

std::string Change::to_text() const {
  constexpr const char* names[] = {"Add", "Delete", "NewAddr", "DelAddr", "Link", "Lost"};
  std::string text = names[kind];
  bool of_route = kind == route_added || kind == route_deleted;
  if (subject)
    text += (of_route ? "; Destination: " : "; Interface address: ") + subject->to_text();
  if (gateway) text += "; Gateway: " + gateway->address_text();
  if (interface) text += "; Interface " + std::to_string(interface);
  return text;
}

ChangeWatch::ChangeWatch(netlink::Socket socket)
    : socket_(std::make_unique<netlink::Socket>(std::move(socket))) {}
ChangeWatch::ChangeWatch(ChangeWatch&&) noexcept = default;
ChangeWatch& ChangeWatch::operator=(ChangeWatch&&) noexcept = default;
ChangeWatch::~ChangeWatch() = default;

platform::Result<ChangeWatch> ChangeWatch::start() {
  auto socket =
      netlink::Socket::open(NETLINK_ROUTE, RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR |
                                               RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_ROUTE);
  if (!socket) return std::unexpected(socket.error());
  // A tunnel's routes come by the hundred, and are announced faster than they are read.
  std::ignore = platform::set_option(socket->descriptor(), SOL_SOCKET, SO_RCVBUFFORCE, 4 << 20);
  return ChangeWatch(std::move(*socket));
}

int ChangeWatch::descriptor() const { return socket_->descriptor(); }

platform::Result<std::vector<Change>> ChangeWatch::read_changes() {
  std::vector<Change> changes;
  while (true) {
    auto drained = socket_->drain([&](const Message& message) {
      if (auto change = change_of(message)) changes.push_back(*change);
    });
    if (drained) return changes;
    if (drained.error() != std::errc::no_buffer_space) return std::unexpected(drained.error());
    changes.push_back({.kind = Change::lost});
  }
}

}  // namespace routing
