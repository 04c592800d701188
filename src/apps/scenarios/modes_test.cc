// Each mode from `connect` to `disconnect`: which way pages and names take meanwhile, and that
// nothing is left afterwards.

#include "scenarios/product.h"

namespace scenarios {
namespace {

using testing::HasSubstr;
using testing::Optional;

struct Mode {
  std::string name;  // for `vayl-cli mode`
  std::string pages;
  std::string names;  // the resolver, the transport, and the way there
};

class Modes : public Product, public testing::WithParamInterface<Mode> {
 protected:
  // Of a name that nobody has asked for before.
  std::string way_of(const std::string& name) {
    EXPECT_THAT(mac.run({"getent", "ahostsv4", name}).output, HasSubstr("203.0.113.10"));
    for (const bed::Query& query : bed.queries()) {
      if (query.name == name + ".") return query.resolver + " " + query.transport + " " + query.via;
    }
    return "nowhere";
  }
};

TEST_P(Modes, CarryTheirTrafficAndLeaveNothingBehind) {
  const Mode& mode = GetParam();
  bed.set_policy(R"({"gateway_id": null})");  // which would be asked over HTTPS in all modes
  enrol();
  mac.cli({"mode", mode.name});
  const std::string before = mac.network_state();

  mac.cli({"connect"});
  mac.wait_for_status("Connected");
  EXPECT_THAT(mac.fetch("https://site.example", {"-4"}), Optional(HasSubstr(mode.pages)));
  EXPECT_THAT(mac.fetch("https://site.example", {"-6"}), Optional(HasSubstr(mode.pages)));
  EXPECT_TRUE(mac.downloads(1'000'000));
  EXPECT_EQ(way_of("connected.site.example"), mode.names);

  mac.cli({"disconnect"});
  mac.wait_for_status("Disconnected");
  EXPECT_EQ(mac.network_state(), before);
  EXPECT_THAT(mac.fetch("https://site.example"), Optional(HasSubstr("direct")));
  EXPECT_EQ(way_of("disconnected.site.example"), "router udp direct");
}

INSTANTIATE_TEST_SUITE_P(All, Modes,
                         testing::Values(Mode{"vayl", "tunnel", "service udp tunnel"},
                                         Mode{"vayl+doh", "tunnel", "service https tunnel"},
                                         Mode{"vayl+dot", "tunnel", "service tls direct"},
                                         Mode{"tunnel_only", "tunnel", "router udp direct"},
                                         Mode{"doh", "direct", "service https direct"},
                                         Mode{"dot", "direct", "service tls direct"}),
                         [](const auto& info) {
                           std::string name = info.param.name;
                           std::ranges::replace(name, '+', '_');
                           return name;
                         });

}  // namespace
}  // namespace scenarios
