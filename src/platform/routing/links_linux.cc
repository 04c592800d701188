#include <net/if.h>
// In this order, or the two disagree on the flags of an interface.
#include <linux/if.h>
#include <linux/if_arp.h>
#include <linux/rtnetlink.h>

#include "platform/own_network.h"
#include "routing/links.h"
#include "routing/netlink.h"

namespace routing {

namespace {

Link::Kind kind_of(const ifinfomsg& link) {
  if (link.ifi_flags & IFF_LOOPBACK) return Link::loopback;
  if (link.ifi_type == ARPHRD_ETHER) return Link::ethernet;
  return link.ifi_type == ARPHRD_NONE ? Link::tunnel : Link::other;
}

std::string with_colons(netlink::Bytes address) {
  constexpr std::string_view digits = "0123456789abcdef";
  std::string text;
  for (std::uint8_t byte : address) {
    if (!text.empty()) text += ':';
    text += {digits[byte >> 4], digits[byte & 15]};
  }
  return text;
}

Link link_of(const netlink::Message& message) {
  auto header = message.header<ifinfomsg>();
  auto name = message.attribute<ifinfomsg>(IFLA_IFNAME);
  return {.name = std::string(name.begin(), std::ranges::find(name, 0)),
          .index = static_cast<std::uint32_t>(header.ifi_index),
          .kind = kind_of(header),
          .connected = (header.ifi_flags & IFF_UP) && (header.ifi_flags & IFF_LOWER_UP),
          .hardware_address = with_colons(message.attribute<ifinfomsg>(IFLA_ADDRESS))};
}

// Linux does not record who gave an address. One with a lifetime is a lease if it stands alone, and
// made from a router's advertisement if it has a network.
std::uint16_t flags_of(const ifaddrmsg& address) {
  if (address.ifa_family != AF_INET6) return 0;
  std::uint16_t flags = 0;
  if (address.ifa_flags & IFA_F_DEPRECATED) flags |= address_flags::deprecated;
  if (address.ifa_flags & IFA_F_TEMPORARY) flags |= address_flags::temporary;
  if (!(address.ifa_flags & IFA_F_PERMANENT)) {
    flags |= address.ifa_prefixlen == 128 ? address_flags::dynamic : address_flags::autoconfigured;
  }
  return flags;
}

void add_address(std::vector<Link>& links, const netlink::Message& message) {
  auto header = message.header<ifaddrmsg>();
  if (header.ifa_family != AF_INET && header.ifa_family != AF_INET6) return;
  if (header.ifa_flags & (IFA_F_TENTATIVE | IFA_F_DADFAILED)) return;
  // Where a link has a peer, IFA_ADDRESS is the peer's.
  auto address = message.attribute<ifaddrmsg>(IFA_LOCAL);
  if (address.empty()) address = message.attribute<ifaddrmsg>(IFA_ADDRESS);
  if (auto link = std::ranges::find(links, header.ifa_index, &Link::index); link != links.end()) {
    link->addresses.push_back({Prefix::of(address, header.ifa_prefixlen), flags_of(header)});
  }
}

platform::Result<> change_alias(std::uint16_t type, std::uint16_t flags, const Prefix& host) {
  if (auto own = platform::check_own_network(); !own) return own;
  auto socket = netlink::Socket::open(NETLINK_ROUTE);
  if (!socket) return std::unexpected(socket.error());
  ifaddrmsg header{.ifa_family = static_cast<std::uint8_t>(host.is_v6 ? AF_INET6 : AF_INET),
                   .ifa_prefixlen = host.length,
                   .ifa_scope = RT_SCOPE_HOST,
                   .ifa_index = if_nametoindex("lo")};
  return socket->ask(
      netlink::Request(type, flags, netlink::bytes_of(header)).with(IFA_LOCAL, host.address()));
}

}  // namespace

platform::Result<std::vector<Link>> links() {
  auto socket = netlink::Socket::open(NETLINK_ROUTE);
  if (!socket) return std::unexpected(socket.error());
  std::vector<Link> links;
  auto listed = socket->ask({RTM_GETLINK, NLM_F_DUMP, netlink::bytes_of(ifinfomsg{})},
                            [&](const auto& message) { links.push_back(link_of(message)); });
  if (listed) {
    listed = socket->ask({RTM_GETADDR, NLM_F_DUMP, netlink::bytes_of(ifaddrmsg{})},
                         [&](const auto& message) { add_address(links, message); });
  }
  if (!listed) return std::unexpected(listed.error());
  return links;
}

std::optional<std::uint32_t> index_of(const std::string& interface) {
  if (interface.contains('\0')) return std::nullopt;
  if (unsigned index = if_nametoindex(interface.c_str())) return index;
  return std::nullopt;
}

platform::Result<> add_loopback_alias(const Prefix& host) {
  return change_alias(RTM_NEWADDR, NLM_F_CREATE | NLM_F_REPLACE, host);
}

platform::Result<> remove_loopback_alias(const Prefix& host) {
  return change_alias(RTM_DELADDR, 0, host);
}

}  // namespace routing
