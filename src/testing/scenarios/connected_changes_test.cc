// The keys, the protocol or the policy change while a connection runs.

#include "scenarios/protected.h"

namespace scenarios {
namespace {

using NewKeys = Protected;
TELL_WITH(NewKeys, for_consumers_too(each_protocol()));

TEST_P(NewKeys, MakeANewTunnel) {
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  const auto before = bed.tunnels();
  const std::string key = bed.devices().at(0).key;
  // The service answers a consumer through the tunnel that it has just taken the key from.
  mac.cli({"tunnel", "rotate-keys"});
  wait_for_tunnel_other_than(before);
  wait_for_protection();
  EXPECT_NE(bed.devices().at(0).key, key);
}

using NewProtocol = Protected;
TELL_WITH(NewProtocol, (std::vector<Carrier>{{"wireguard", "daemon", "consumer"}}));

TEST_P(NewProtocol, OfAConsumerIsFollowed) {
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  mac.cli({"tunnel", "protocol", "set", "MASQUE"});
  bed::wait_until("MASQUE",
                  [&] { return std::ranges::count(bed.tunnels(), "h3", &bed::Tunnel::protocol); });
  wait_for_protection();
}

using NewPolicy = Protected;
TELL_WITH(NewPolicy, any_protocol());

TEST_P(NewPolicy, IsFollowedWithoutALeak) {
  enrol_connect_and_watch();
  from_now_on(Terms::between_tunnels);
  bed.set_policy(R"({"exclude": [{"address": "203.0.113.10/32"}]})");
  bed::wait_until("the site to be excluded", [&] { return way({"--ipv4"}) == "direct"; });
  bed::wait_until("the rest to be protected", [&] { return way({"--ipv6"}) == "tunnel"; });

  const auto before = bed.tunnels();
  bed.set_policy(R"({"exclude": null, "tunnel_protocol": "wireguard"})");
  bed::wait_until("WireGuard", [&] {
    return std::ranges::count(bed.tunnels(), "wireguard", &bed::Tunnel::protocol);
  });
  wait_for_protection();
  EXPECT_EQ(way({"--ipv4"}), "tunnel");
}

}  // namespace
}  // namespace scenarios
