// What a connection was made from changes while it runs.

#include "scenarios/protected.h"

namespace scenarios {
namespace {

using NewKeys = Protected;
TELL_WITH(NewKeys, each_protocol());

TEST_P(NewKeys, MakeANewTunnel) {
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  const auto before = bed.tunnels();
  const std::string key = bed.devices().at(0).key;
  mac.cli({"tunnel", "rotate-keys"});
  wait_for_tunnel_other_than(before);
  wait_for_protection();
  EXPECT_NE(bed.devices().at(0).key, key);
}

using NewPolicy = Protected;
TELL_WITH(NewPolicy, any_protocol());

TEST_P(NewPolicy, IsFollowedWithoutALeak) {
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  bed.set_policy(R"({"exclude": [{"address": "203.0.113.10/32"}]})");
  ask(request::RefreshRegistration{});
  bed::wait_until("the site to be excluded", [&] { return way({"--ipv4"}) == "direct"; });
  bed::wait_until("the rest to be protected", [&] { return way({"--ipv6"}) == "tunnel"; });

  const auto before = bed.tunnels();
  bed.set_policy(R"({"exclude": null, "tunnel_protocol": "wireguard"})");
  ask(request::RefreshRegistration{});
  bed::wait_until("WireGuard", [&] {
    return std::ranges::count(bed.tunnels(), "wireguard", &bed::Tunnel::protocol);
  });
  wait_for_protection();
  EXPECT_EQ(way({"--ipv4"}), "tunnel");
}

}  // namespace
}  // namespace scenarios
