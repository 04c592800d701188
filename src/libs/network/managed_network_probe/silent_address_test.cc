// A managed network is given by name, and only one of the server's addresses answers.

#include "bed/scenario.h"
#include "managed_network_probe/check.h"

namespace managed_network_probe {
namespace {

using Office = bed::Scenario;

TEST_F(Office, IsKnownThoughItsIpv6AddressIsSilent) {
  bed({"dns", "set", "office.example 5 A 192.168.1.1", "office.example 5 AAAA 2001:db8:110::1"});
  bed({"block", "2001:db8:110::1"});
  managed_networks::Tls server{
      "office.example:443", managed_networks::Fingerprint::from_text(bed({"fingerprint"})).value()};
  auto result = mac.block_on(perform_check({"office", server}, TlsConfiguration::standard()));
  EXPECT_TRUE(result.detected()) << result.to_text();
}

}  // namespace
}  // namespace managed_network_probe
