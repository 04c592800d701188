// What the daemon makes of a bad network.

#include "daemon_status/daemon_status.h"
#include "scenarios/product.h"

namespace scenarios {
namespace {

using namespace testing;

using NetworkHealth = Product;

TEST_F(NetworkHealth, IsToldWithTheStatusAndGivesMoreTime) {
  enrol_unattended("<key>masque_http_version</key><string>h3_with_h2_fallback</string>");
  ask(request::SetAlwaysOn{true});
  mac.wait_for_status("Connected");
  // Repeated, because the request fails when the tunnel does not answer within its short time
  // limit.
  bed::wait_until("frequent measurements",
                  [] { return status_of(request::EnableFrequentConnectionStats{}) == "Success"; });

  auto is_degraded = [] {
    const auto status = ask(request::GetDaemonStatus{});
    const auto* connected = std::get_if<daemon_status::Connected>(&status);
    return connected &&
           std::holds_alternative<daemon_status::NetworkDegraded>(connected->network_health);
  };
  auto verdicts = [&] {
    const std::string log = mac.daemon_log();
    int count = 0;
    for (std::size_t at = 0; (at = log.find("Notifying network health", at)) != log.npos; ++at)
      ++count;
    return count;
  };
  auto traffic = mac.start({"ping", "-q", "-i", "0.01", "203.0.113.10"});
  bed::wait_until("the first verdict", [&] { return verdicts() == 1; });
  EXPECT_FALSE(is_degraded());

  bed({"lose", "25"});
  bed::wait_until("the loss to be noticed", is_degraded);
  mac.wait_for_log("Network degraded detected, enabling high timeouts");
  // There is a measurement each second, and most change nothing. On a busy machine two may come
  // right after each other, so that the second judges a few packets, none of which was lost.
  std::this_thread::sleep_for(std::chrono::seconds(20));
  EXPECT_LE(verdicts(), 8);
  bed::wait_until("the same verdict", is_degraded);

  bed({"lose", "0"});
  bed::wait_until("the network to recover", [&] { return !is_degraded(); });
  bed({"uplink", "cafe"});
  mac.wait_for_log("Primary interfaces changed, clearing all high timeout overrides");
}

}  // namespace
}  // namespace scenarios
