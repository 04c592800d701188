#pragma once

#include <array>
#include <span>
#include <string>
#include <vector>

#include "ip/network.h"

// Which destinations go through the tunnel: from the settings (active_config.h) to a plan
// (routing_plan.h), to routes and firewall rules (route_manager.h, live_routes.h), and on through
// the addresses that DNS answers bring (dns_tracker.h, update_coordinator.h).
namespace split_tunnel {

// A set of addresses of both families. Its costs follow the number of networks, not their sizes.
class IpRange {
 public:
  IpRange() = default;
  explicit IpRange(std::span<const ip::Network> networks);

  // add() and remove() return whether the set has changed.
  bool add(const ip::Network& network);
  bool remove(const ip::Network& network);
  bool add(const ip::Address& address) { return add(ip::Network(address)); }
  bool remove(const ip::Address& address) { return remove(ip::Network(address)); }

  bool contains(const ip::Network& network) const;  // all of it
  bool contains(const ip::Address& address) const { return contains(ip::Network(address)); }
  bool empty() const { return families_[0].empty() && families_[1].empty(); }

  IpRange invert() const;

  // The fewest that make up the set, in ascending order, IPv4 first.
  std::vector<ip::Network> networks() const;

  std::string to_text() const;  // IpRange { ipv4_range: [10.0.0.0/8], ipv6_range: [] }
  bool operator==(const IpRange&) const = default;

 private:
  struct Run {
    unsigned __int128 first, last;
    bool operator==(const Run&) const = default;
  };
  static Run run_of(const ip::Network& network);

  // IPv4 and IPv6: runs of addresses in ascending order, no two of which touch.
  std::array<std::vector<Run>, 2> families_;
};

}  // namespace split_tunnel
