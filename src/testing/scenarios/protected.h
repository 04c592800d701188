// The fixture of the stories about a Mac that is connected, and stays protected whatever happens.

#pragma once

#include <gmock/gmock.h>

#include <optional>
#include <ostream>
#include <string>
#include <vector>

#include "scenarios/product.h"

namespace scenarios {

// How the tunnel is carried, by which process, for whom, and over which network.
struct Carrier {
  std::string protocol;               // as the test bed names it: "h3", "h2", "wireguard"
  std::string provider;               // the setting tunnel_provider
  std::string organization = "acme";  // as the test bed names it: "consumer" for none
  std::string uplink = "home";        // in which the story begins, also by its name there

  friend void PrintTo(const Carrier& carrier, std::ostream* out) {
    if (carrier.organization == "consumer") *out << "consumer_";
    *out << carrier.protocol << "_in_" << carrier.provider;
    if (carrier.uplink != "home") *out << "_on_" << carrier.uplink;
  }
};

// For stories in which the protocol matters, and for the others. HTTP/3 may fall back to HTTP/2.
std::vector<Carrier> each_protocol();
std::vector<Carrier> any_protocol();
// The same, and then once more for a consumer.
std::vector<Carrier> for_consumers_too(std::vector<Carrier> carriers);

#define TELL_WITH(stories, carriers)                               \
  INSTANTIATE_TEST_SUITE_P(, stories, testing::ValuesIn(carriers), \
                           testing::PrintToStringParamName())

// What the firewall lets pass beside the tunnel by design. Each includes those before it.
enum class Terms {
  tunnel_is_up,  // nothing
  // ICMPv6, which the rules never hold back; and DNS to the router, since the system has its
  // resolver back and the local network is excluded. Once a start has failed, as some do on an
  // overloaded machine, the daemon is searching.
  between_tunnels,
  // The ports of the web to any address, and DNS to all but the site that users' programs try: the
  // daemon looks for a network or a portal, for which the filter opens these ports to root alone.
  searching,
};

// From watch() on, a careless program sends TCP, UDP, ICMP and DNS in both families, and the router
// is watched. A story fails when any of that has left the Mac by its end.
class ProtectedMac : public Product {
 protected:
  explicit ProtectedMac(Carrier carrier);
  void TearDown() override;

  // Both start the daemon; the second has it enrol.
  void start_for_carrier();
  void enrol_for_carrier(const std::string& further_keys = "");
  // As a user does it. They return when the status says so, and the second when the extension has
  // gone.
  void switch_on();
  void switch_off();
  // Returns when site.example is reached through the tunnel.
  void connect();
  void enrol_connect_and_watch();

  void watch();
  void stop_watching();  // and expects that nothing has leaked
  void abandon_watch();
  // Returns the forbidden traffic that has left the Mac since the last call, a line each.
  std::vector<std::string> take_leaks();
  // Whether anything has left it since then that these terms forbid. Takes nothing.
  bool has_leaked(Terms terms);
  // Expects that nothing has leaked so far, and holds what follows to other terms.
  void from_now_on(Terms terms);

  // How a host, given by name or address, is reached: "tunnel", "direct", or "" when it is not.
  std::string way_to(const std::string& host, const bed::Words& options = {});
  // The same for site.example, over TLS and with little patience.
  std::string way(const bed::Words& options = {});
  // As mac.wait_for_status(), without starting a program each time it asks.
  void wait_for_status(const std::string& text);
  // Until the status says Connected, and it is true.
  void wait_for_protection();
  // Until the extension has ended for good, which the status does not wait for: while it is armed,
  // the system launches it again.
  void wait_until_retired();
  // The edge's newest tunnel, once that is none of these.
  bed::Tunnel wait_for_tunnel_other_than(const std::vector<bed::Tunnel>& known);
  // Whether a program that insists on the uplink gets past the tunnel.
  bool can_bypass(const std::string& address = "203.0.113.10");

 private:
  std::size_t count_searches() const;

  Carrier carrier_;
  std::optional<bed::Capture> router_;
  std::optional<bed::Process> chatter_;
  Terms terms_ = Terms::tunnel_is_up;
  std::size_t searches_ = 0;  // before these terms
};

// Such stories, each told with several carriers.
class Protected : public ProtectedMac, public testing::WithParamInterface<Carrier> {
 protected:
  Protected() : ProtectedMac(GetParam()) {}
};

}  // namespace scenarios
