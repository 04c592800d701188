// What the client makes of the network that it is on.

#include "scenarios/protected.h"

namespace scenarios {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

using DebugNetwork = Protected;
TELL_WITH(DebugNetwork, any_protocol());

TEST_P(DebugNetwork, ShowsTheUplinkAndWhatAConnectionAddsToIt) {
  const std::string home =
      "IPv4: [en0; 192.168.1.2; WiFi: home; Gateway: Some(192.168.1.1)]\n"
      "IPv6: [en0; 2001:db8:1::2; WiFi: home; Gateway: Some(2001:db8:1::1)]\n"
      "DNS servers:\n 192.168.1.1:53\n [2001:db8:1::1]:53\n";
  auto shown = [&] { return mac.cli({"debug", "network"}); };
  enrol_for_carrier();
  EXPECT_EQ(shown(), home + "Captive Network?: false");

  switch_on();
  // The extension's resolvers do not replace those of the network services, so only the daemon's
  // are listed under "Setup DNS".
  const std::string setup = GetParam().provider == "daemon" ? "Setup DNS:\n  127.0.2.2\n" : "";
  EXPECT_THAT(shown(), AllOf(StartsWith(home + setup), Not(HasSubstr("Non-Primary")),
                             HasSubstr("Interface Name: utun0\n"),
                             HasSubstr("IPv4: " + bed.devices().at(0).addresses.at(0).to_text())));

  switch_off();
  bed({"uplink", "cafe"});
  bed({"portal", "redirect", "noticed"});
  bed::wait_until("the cafe and its portal", [&] {
    return testing::Value(shown(), AllOf(StartsWith("IPv4: [en0; 10.20.0.2; WiFi: cafe;"),
                                         HasSubstr("Captive Network?: true")));
  });
  EXPECT_THAT(shown(), Not(HasSubstr("utun0")));
}

class ManagedNetwork : public Protected {
 protected:
  // Makes two networks, both looked for at the home router, whose certificate is the second's.
  void SetUp() override {
    if (!bed) return;
    auto network = [](const std::string& name, const std::string& fingerprint) {
      return R"({"tls_sockaddr": "192.168.1.1:443", "name": ")" + name + R"(", "sha256": ")" +
             fingerprint + "\"}";
    };
    bed({"org", R"({"registration": {"alternate_networks": [)" +
                    network("laboratory", std::string(64, 'a')) + "," +
                    network("office", bed({"fingerprint"})) + "]}}"});
  }

  void wait_for_network(const std::string& name) {
    bed::wait_until(name, [&] { return mac.cli({"debug", "alternate-network"}) == name; });
  }
  void wait_for_way(const std::string& way) {
    bed::wait_until(way, [&] { return way_to("v6.example", {"--max-time", "2"}) == way; });
  }
};
TELL_WITH(ManagedNetwork, any_protocol());

TEST_P(ManagedNetwork, IsKnownByItsCertificateAndBringsItsOwnPolicy) {
  bed({"policy", "--network", "office", R"({"include": [{"host": "other.example"}]})"});
  enrol_for_carrier();
  wait_for_network("office");
  bed::wait_until("the office's policy",
                  [&] { return mac.cli({"settings"}).contains("Include mode"); });
  switch_on();
  EXPECT_EQ(way_to("v6.example"), "direct");

  bed({"uplink", "v6only"});
  wait_for_network("<None>");
  wait_for_way("tunnel");
  wait_for_status("Connected");
  watch();
  EXPECT_FALSE(can_bypass("[2001:db8:120::1]"));
  stop_watching();

  // Now it has to be found through the firewall, and past the tunnel.
  bed({"uplink", "home"});
  wait_for_network("office");
  wait_for_way("direct");
  wait_for_status("Connected");
}

}  // namespace
}  // namespace scenarios
