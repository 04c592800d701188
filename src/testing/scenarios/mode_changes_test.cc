// The user goes from one tunnel mode to the next while connected.

#include "scenarios/protected.h"

namespace scenarios {
namespace {

using NewMode = Protected;
TELL_WITH(NewMode, std::vector<Carrier>({{"h2", "daemon"}, {"wireguard", "daemon"}}));

TEST_P(NewMode, MakesANewTunnelWithoutALeak) {
  bed.set_policy(R"({"gateway_id": null})");  // which would be asked over HTTPS in all modes
  enrol_connect_and_watch();
  const std::pair<std::string, std::string> modes[] = {
      {"vayl", "Vayl"}, {"vayl+dot", "VaylWithDnsOverTls"}, {"tunnel_only", "TunnelOnly"}};
  for (const auto& [mode, logged_as] : modes) {
    SCOPED_TRACE(mode);
    from_now_on(Terms::between_tunnels);
    mac.cli({"mode", mode});
    // The edge cannot tell: WireGuard comes back from the same port.
    mac.wait_for_log("Starting Vayl Connection operation_mode=" + logged_as + " ");
    wait_for_protection();

    // Without the DNS proxy, the router stays the resolver.
    if (mode != "tunnel_only") from_now_on(Terms::tunnel_is_up);
    EXPECT_TRUE(mac.downloads(300'000));
    EXPECT_FALSE(can_bypass());
  }
}

}  // namespace
}  // namespace scenarios
