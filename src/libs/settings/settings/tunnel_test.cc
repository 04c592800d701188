/*
 * Checks the JSON forms of the tunnel settings and some of their neighbours, the size limit of the
 * receive buffer, and the places where a certificate bundle may appear. Most cases go through
 * rewritten(), which reads a text as the given type and returns it as written anew, or the text of
 * the error. One expectation so covers reading, writing and messages together.
 */
#include "settings/tunnel.h"

#include <gtest/gtest.h>

#include "events/capture.h"
#include "events/log.h"
#include "record/describe.h"
#include "record/outcome.h"
#include "settings/compliance_environment.h"
#include "settings/firewall.h"
#include "settings/global_acceleration.h"
#include "settings/pkix.h"

using record::rewritten;
using namespace settings;

namespace {

// Unknown members are dropped, and a record may also come as an array of its members in order.
// Both are written as an object.
TEST(TunnelSettings, AcceptOnlyTheirTexts) {
  EXPECT_EQ(rewritten<MasqueProtocolSettings>(R"({"masque_http_version":"h3_only","x":[1]})"),
            R"({"masque_http_version":"h3_only"})");
  EXPECT_EQ(rewritten<MasqueProtocolSettings>(R"(["h2_only"])"),
            R"({"masque_http_version":"h2_only"})");
  // The member goes by its JSON name, not by the field name http_version. That it is missing shows
  // only at the closing brace, the 26th character.
  EXPECT_EQ(rewritten<MasqueProtocolSettings>(R"({"http_version":"h2_only"})"),
            "missing field `masque_http_version` at line 1 column 26");
  EXPECT_EQ(rewritten<MasqueHttpVersion>(R"("h3")"),
            "unknown variant `h3`, expected one of `h2_only`, `h3_only`, `h3_with_h2_fallback` at "
            "line 1 column 4");
  // With two variants the message joins them by "or"; with three, as above, it says "one of".
  EXPECT_EQ(rewritten<TunnelProvider>(R"("utun")"),
            "unknown variant `utun`, expected `daemon` or `network_extension` at line 1 column 6");
  EXPECT_EQ(rewritten<FirewallScope>(R"("any")"),
            "unknown variant `any`, expected `default_route` or `all` at line 1 column 5");
  EXPECT_EQ(rewritten<std::vector<PostQuantumSupport>>(
                R"(["enabled_with_downgrades","enabled","disabled"])"),
            R"(["enabled_with_downgrades","enabled","disabled"])");
  // A variant may also come as an object with its name as the key and null as the value. It is
  // written as plain text.
  EXPECT_EQ(rewritten<std::vector<ComplianceEnvironment>>(R"(["fedramp_high",{"normal":null}])"),
            R"(["fedramp_high","normal"])");
  EXPECT_EQ(
      rewritten<std::vector<GlobalAccelerationOverride>>(R"(["GlobalAcceleration","Anycast"])"),
      R"(["GlobalAcceleration","Anycast"])");
  EXPECT_EQ(algorithm_name(SupportedCongestionControl::Bbr2GCongestion), "bbr2_gcongestion");
}

// The match is exact, so "MASQUE" and the empty text become WireGuard as well. In the object form
// the key decides: "masque" is kept, "x" is not.
TEST(TunnelSettings, TakeAnUnknownProtocolForWireguard) {
  EXPECT_EQ(rewritten<std::vector<VaylTunnelProtocol>>(
                R"(["masque","MASQUE","quic","",{"masque":null},{"x":null}])"),
            R"(["masque","wireguard","wireguard","wireguard","masque","wireguard"])");
}

// The limit is 8 << 20 = 8388608 bytes. That size passes unchanged, one byte more is cut to it,
// and 0 stays 0.
TEST(TunnelReceiveBuffer, IsAtMost8MiB) {
  EXPECT_EQ(rewritten<std::vector<TunnelReceiveBuffer>>("[0,8388608,8388609,4294967295]"),
            "[0,8388608,8388608,8388608]");
  EXPECT_EQ(TunnelReceiveBuffer().to_text(), "OS default");
  EXPECT_EQ(TunnelReceiveBuffer(65536).to_text(), "65536 bytes");
}

TEST(PkixConfig, NeverShowsTheBundle) {
  std::string_view text = R"({"ca_bundle":"abc","sni":{"tunnel":"t.example","proxy":"p.example"}})";
  auto config = record::from_json<PkixConfig>(text);
  ASSERT_TRUE(config) << config.error().to_text();
  // The JSON form holds the bundle whole, so that it can be read back. The debug text and the log
  // line below show its SHA-256 instead.
  EXPECT_EQ(record::to_json(*config), text);

  std::string digest = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
  EXPECT_EQ(config->ca_bundle_hash(), digest);
  EXPECT_EQ(record::to_debug(*config), "PkixConfig { ca_bundle_sha256: \"" + digest +
                                           "\", sni: PkixSni { tunnel: \"t.example\", "
                                           "proxy: \"p.example\" } }");
  events::Capture log;
  LOG_INFO("Edge").with("pkix", *config);
  EXPECT_EQ(log.lines().at(0), "INFO settings::tunnel_test: Edge pkix=ca_bundle(sha256)=" + digest +
                                   " tunnel_sni=t.example proxy_sni=p.example");

  // Bundles compare by content: "abd" differs, and a separately made "abc" is equal again.
  PkixConfig other = *config;
  other.ca_bundle = CaBundle("abd");
  EXPECT_NE(other, *config);
  other.ca_bundle = CaBundle("abc");
  EXPECT_EQ(other, *config);
}

}  // namespace
