// The rules of the Mac's packet filter.
//
// A packet of a connection that a rule keeps the state of passes at once. For any other, the first
// quick rule that matches decides; if there is none, the last other one; if none matches, it
// passes.

#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "routing/prefix.h"

namespace packet_filter {

enum class Action : std::uint8_t {
  pass,
  drop,    // without a word
  refuse,  // with a TCP reset, or an ICMP "unreachable"
};
enum class Direction : std::uint8_t { any, in, out };
enum class Family : std::uint8_t { any, inet, inet6 };
enum class Protocol : std::uint8_t { any, icmp, tcp, udp, icmp6 };

// A member that is not set matches everything. A port needs TCP or UDP.
struct Endpoint {
  std::optional<routing::Prefix> network;
  std::optional<std::uint16_t> port;
  bool operator==(const Endpoint&) const = default;
};

inline constexpr std::uint8_t most_windows = 8;

struct Rule {
  Action action = Action::pass;
  Direction direction = Direction::any;
  bool quick = true;
  std::string interface;  // empty: any; "lo0" is the loopback interface
  Family family = Family::any;
  Protocol protocol = Protocol::any;
  Endpoint from;
  Endpoint to;
  bool echo_requests_only = false;         // of ICMP
  std::optional<std::uint32_t> user = {};  // whose sockets it matches, of what goes out
  // The rest of a connection that this rule has passed passes too, in both directions and whatever
  // the rules become, until the states are cleared. If the rule names an interface, only there.
  bool keep_state = false;
  // For rules that are loaded for a while, a number below `most_windows` that they share. Their
  // states end when rules are loaded among which none has that number. 0 is no window.
  std::uint8_t window = 0;

  // As the Mac's tool prints it: pass out quick inet proto tcp from any to 192.0.2.1 port = 443 ...
  std::string to_text() const;
  bool operator==(const Rule&) const = default;
};

}  // namespace packet_filter
