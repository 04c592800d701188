// Each mode from `connect` to `disconnect`: which way pages and names take meanwhile, and that
// nothing is left afterwards.

#include "scenarios/protected.h"

namespace scenarios {
namespace {

using testing::HasSubstr;
using testing::Optional;

struct Mode {
  std::string name;  // for `vayl-cli mode`
  std::string pages;
  std::string names;  // the resolver, the transport, and the way there
};

class Modes : public Protected {
 protected:
  // Resolves a name that nobody has asked for before, and returns the way that its query took.
  std::string way_of(const std::string& name) {
    EXPECT_THAT(mac.run({"getent", "ahostsv4", name}).output, HasSubstr("203.0.113.10"));
    for (const bed::Query& query : bed.queries()) {
      if (query.name == name + ".") return query.resolver + " " + query.transport + " " + query.via;
    }
    return "nowhere";
  }

  void expect_traffic_and_nothing_left_behind(const Mode& mode) {
    bed.set_policy(R"({"gateway_id": null})");  // which would be asked over HTTPS in all modes
    enrol_for_carrier();
    mac.cli({"mode", mode.name});
    const std::string before = mac.network_state();

    switch_on();
    EXPECT_THAT(mac.fetch("https://site.example", {"-4"}), Optional(HasSubstr(mode.pages)));
    EXPECT_THAT(mac.fetch("https://site.example", {"-6"}), Optional(HasSubstr(mode.pages)));
    EXPECT_TRUE(mac.downloads(1'000'000));
    EXPECT_EQ(way_of("connected.site.example"), mode.names);

    switch_off();
    EXPECT_EQ(mac.network_state(), before);
    EXPECT_THAT(mac.fetch("https://site.example"), Optional(HasSubstr("direct")));
    EXPECT_EQ(way_of("disconnected.site.example"), "router udp direct");
  }
};
TELL_WITH(Modes, any_protocol());

TEST_P(Modes, Tunnel) {
  expect_traffic_and_nothing_left_behind({"vayl", "tunnel", "service udp tunnel"});
}

TEST_P(Modes, TunnelWithDoh) {
  expect_traffic_and_nothing_left_behind({"vayl+doh", "tunnel", "service https tunnel"});
}

TEST_P(Modes, TunnelWithDot) {
  expect_traffic_and_nothing_left_behind({"vayl+dot", "tunnel", "service tls direct"});
}

TEST_P(Modes, TunnelWithDotWhereHttpsIsInspected) {
  bed.set_policy(R"({"gateway_id": null, "operation_mode": "VaylWithDnsOverTls"})");
  enrol_for_carrier();
  bed({"portal", "tls"});
  switch_on();
  EXPECT_EQ(way_of("connected.site.example"), "service tls direct");
}

TEST_P(Modes, TunnelOnly) {
  expect_traffic_and_nothing_left_behind({"tunnel_only", "tunnel", "router udp direct"});
}

TEST_P(Modes, Doh) {
  expect_traffic_and_nothing_left_behind({"doh", "direct", "service https direct"});
}

TEST_P(Modes, Dot) {
  expect_traffic_and_nothing_left_behind({"dot", "direct", "service tls direct"});
}

}  // namespace
}  // namespace scenarios
