/*
 * Checks how a managed network is read from JSON and written back, and what its check says about
 * the server. The reading tests use rewritten, which yields the JSON again or the text of the
 * error. The others build their checks directly and so need no JSON.
 */
#include "managed_networks/alternate_network.h"

#include <gtest/gtest.h>

#include "record/outcome.h"

namespace managed_networks {
namespace {

using record::rewritten;

TEST(AlternateNetwork, HasTheMembersOfItsCheckBesideItsName) {
  std::string_view text = R"({"name":"office","tls_sockaddr":"10.0.0.1:443","sha256":"00ff"})";
  EXPECT_EQ(rewritten<AlternateNetwork>(text), text);
  // Another order, a member that is not known and upper-case digits all end in the same text.
  EXPECT_EQ(rewritten<AlternateNetwork>(
                R"({"sha256":"00FF","port":1,"tls_sockaddr":"10.0.0.1:443","name":"office"})"),
            text);
  EXPECT_EQ(record::shown<AlternateNetwork>(text),
            R"(AlternateNetwork { name: "office", check: Tls { tls_sockaddr: "10.0.0.1:443", )"
            R"(sha256: Some("00ff") } })");
  // A missing fingerprint is written as null, and a server given by name is kept as it was
  // entered.
  EXPECT_EQ(rewritten<AlternateNetwork>(R"({"name":"office","tls_sockaddr":"lan:443"})"),
            R"({"name":"office","tls_sockaddr":"lan:443","sha256":null})");
}

// Each text lacks the server or has a fingerprint that does not read, so the check becomes
// Unknown, which writes no members. A bad fingerprint takes the server with it; otherwise a check
// without a fingerprint would remain, and that one is decided by trust in the certificate.
TEST(AlternateNetwork, MayHaveACheckThatDoesNotRead) {
  for (std::string_view text : {
           R"({"name":"office"})",
           R"({"name":"office","sha256":"00ff"})",
           R"({"name":"office","dns_name":"probe.corp"})",
           R"({"name":"office","tls_sockaddr":"10.0.0.1:443","sha256":"00:ff"})",
           R"({"name":"office","tls_sockaddr":"10.0.0.1:443","sha256":5})",
       }) {
    EXPECT_EQ(rewritten<AlternateNetwork>(text), R"({"name":"office"})") << text;
  }
  // Only the check is read leniently. The name is required, and the error points at the closing
  // brace, the 17th character.
  EXPECT_EQ(rewritten<AlternateNetwork>(R"({"sha256":"00ff"})"),
            "missing field `name` at line 1 column 17");
}

TEST(AlternateNetworkCheck, SaysWhyItCanNeverSucceed) {
  // Only the number of bytes matters to fault, not their values.
  const Fingerprint digest{.bytes = std::vector<std::uint8_t>(32)};
  EXPECT_EQ(AlternateNetworkCheck(Tls{"probe.corp:443", digest}).fault(), std::nullopt);
  EXPECT_EQ(AlternateNetworkCheck(Tls{"[fd00::1]:443", {}}).fault(), std::nullopt);
  // The last colon belongs to the address here, and what follows it is not a port.
  EXPECT_EQ(AlternateNetworkCheck(Tls{"[fd00::1]", {}}).fault(), "its server has no port");
  EXPECT_EQ(AlternateNetworkCheck(Tls{"probe.corp", {}}).fault(), "its server has no port");
  // The port is valid, so the length of one byte is what gets reported.
  EXPECT_EQ(AlternateNetworkCheck(Tls{"probe.corp:443", Fingerprint{{1}}}).fault(),
            "its fingerprint is no SHA-256");
  EXPECT_EQ(AlternateNetworkCheck(Unknown()).fault(), "its check cannot be read");
}

TEST(AlternateNetworkCheck, GivesTheSocketOfAnAddressOnly) {
  auto socket = [](AlternateNetworkCheck check) {
    auto address = check.get_ip_socket();
    return address ? address->to_text() : "none";
  };
  EXPECT_EQ(socket(Tls{"10.0.0.1:443", {}}), "10.0.0.1:443");
  EXPECT_EQ(socket(Tls{"[fd00::1]:443", {}}), "[fd00::1]:443");
  // This is a usable server all the same; it just has no address until the name is resolved.
  EXPECT_EQ(socket(Tls{"probe.corp:443", {}}), "none");
  EXPECT_EQ(socket(Unknown()), "none");
}

}  // namespace
}  // namespace managed_networks
