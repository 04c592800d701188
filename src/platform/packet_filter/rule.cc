/*
 * Puts a rule into words, one clause after another in a fixed order. A clause whose member is
 * unset adds nothing, but an endpoint without a network still reads "any".
 */
#include "packet_filter/rule.h"

#include <utility>

namespace packet_filter {

namespace {

std::string text_of(const Endpoint& endpoint) {
  std::string text = "any";
  if (const auto& network = endpoint.network) {
    // A network equal to the host network of its own address holds just that address, which is
    // then printed bare.
    bool is_host = *network == routing::Prefix::host(network->address());
    text = is_host ? network->address_text() : network->to_text();
  }
  if (endpoint.port) text += " port = " + std::to_string(*endpoint.port);
  return text;
}

}  // namespace

std::string Rule::to_text() const {
  // Each table is indexed by the value of its enum, so its entries must stand in the order of the
  // enumerators in rule.h.
  constexpr const char* actions[] = {"pass", "block drop", "block return"};
  constexpr const char* directions[] = {"", " in", " out"};
  constexpr const char* families[] = {"", " inet", " inet6"};
  constexpr const char* protocols[] = {"", " proto icmp", " proto tcp", " proto udp",
                                       " proto icmp6"};
  std::string text = actions[std::to_underlying(action)];
  text += directions[std::to_underlying(direction)];
  if (quick) text += " quick";
  if (!interface.empty()) text += " on " + interface;
  text += families[std::to_underlying(family)];
  text += protocols[std::to_underlying(protocol)];
  text += " from " + text_of(from) + " to " + text_of(to);
  if (echo_requests_only) text += " icmp-type echoreq";
  if (user) text += " user = " + std::to_string(*user);
  if (keep_state) text += " keep state";
  if (window != 0) text += " label \"window " + std::to_string(window) + '"';
  return text;
}

}  // namespace packet_filter
