/*
 * Checks which name and trust a registration leads to, and then whether real handshakes honour
 * them. The EdgeTlsConfig tests need no network: sni_of folds the resolved name or the error text
 * into one string, so both outcomes are compared alike. The CaBundle test calls shake_hands, which
 * starts a server for each case, connects through a ClientCertificateHook and returns either the
 * negotiated parameters or the failure as text.
 */
#include "masque/server_auth.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "fs/file.h"
#include "masque/client_certificate_hook.h"
#include "masque_testing/device.h"
#include "tls/test_server.h"

namespace masque {
namespace {

using edge_dialer::EdgeTunnelRegistration;
using edge_dialer::TunnelUsage;
using testing::HasSubstr;

// The pinned key is generated here and kept by no server, so a handshake that succeeds must owe it
// to the bundle. Only the tunnel name is filled in; the name for L4Proxy stays empty.
EdgeTunnelRegistration trusting(std::string bundle, std::string name = "edge.example") {
  auto registration =
      masque_testing::registration_pinned_to(cert_utils::KeyPair::generate().value());
  registration.masque_pkix = {settings::CaBundle(std::move(bundle)), {.tunnel = std::move(name)}};
  return registration;
}

std::string sni_of(const EdgeTunnelRegistration& registration, TunnelUsage usage) {
  auto config = resolve_edge_tls_config(registration, usage);
  return config ? config->sni : config.error().to_text();
}

// Connects to the program openssl, which is started with these further arguments. Returns the
// version and the cipher, or the failure.
async::Task<std::string> shake_hands(const tls::TestAuthority* authority, std::string certificate,
                                     EdgeTunnelRegistration registration,
                                     std::vector<std::string> arguments = {}) {
  auto server = co_await tls::TestServer::start(authority, certificate, arguments);
  // The hook is declared before the stream, so it is destroyed after it, and its tls_info() can
  // still be read once the handshake is done.
  auto hook = ClientCertificateHook::create(registration, {}).value();
  auto stream = co_await tls::Stream::connect(
      tls::ClientConfig(hook.create_fips_compliant_context().value()),
      *tls::ServerName::from_text(hook.sni()),
      std::make_unique<async::TcpStream>(
          (co_await async::TcpStream::connect(server.address())).value()));
  co_return stream ? hook.tls_info()->version + " " + hook.tls_info()->cipher
                   : stream.error().to_text();
}

TEST(EdgeTlsConfig, NamesTheEdgeByProductAndUsage) {
  // Without masque_pkix the name is derived: the type of the id picks the first word, and L4Proxy
  // adds "-proxy" to it.
  EdgeTunnelRegistration registration{.id = identifiers::GuildRegistrationId()};
  EXPECT_EQ(sni_of(registration, TunnelUsage::L3Tunnel), "gatefold.edge.quorvane.example");
  EXPECT_EQ(sni_of(registration, TunnelUsage::L4Proxy), "gatefold-proxy.edge.quorvane.example");
  registration.id = identifiers::ConsumerRegistrationId();
  EXPECT_EQ(sni_of(registration, TunnelUsage::L4Proxy), "consumer-proxy.edge.quorvane.example");
}

TEST(EdgeTlsConfig, RefusesABundleThatIsOfNoUse) {
  tls::TestAuthority authority;
  const std::string good = fs::read_to_string_nofollow(authority.certificate()).value();
  EXPECT_EQ(sni_of(trusting(good), TunnelUsage::L3Tunnel), "edge.example");
  // Both the bundle and the proxy name are empty here. The expected text shows that the name is
  // what gets reported.
  EXPECT_EQ(sni_of(trusting(""), TunnelUsage::L4Proxy),
            "The registration's pkix_config is invalid: empty L4Proxy SNI in pkix_config");
  for (const char* bundle : {"", "only words"})
    EXPECT_THAT(sni_of(trusting(bundle), TunnelUsage::L3Tunnel),
                HasSubstr("contained no certificates"));
  // One broken block spoils the whole bundle, although a good certificate precedes it.
  EXPECT_THAT(
      sni_of(trusting(good + "-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n"),
             TunnelUsage::L3Tunnel),
      HasSubstr("failed to parse CA trust anchors from PEM: "));
}

ASYNC_TEST_ON_THREADS(CaBundle, WantsTheAuthorityTheNameAndTheUsage) {
  tls::TestAuthority authority, stranger;
  const std::string subject = "DNS:edge.example", usage = " -addext extendedKeyUsage=";
  // These four certificates differ only in their extended key usage; "silent" has none.
  authority.issue("good", subject + usage + "serverAuth");
  authority.issue("for_all", subject + usage + "anyExtendedKeyUsage");
  authority.issue("for_clients", subject + usage + "clientAuth");
  authority.issue("silent", subject);
  const std::string ours = fs::read_to_string_nofollow(authority.certificate()).value(),
                    theirs = fs::read_to_string_nofollow(stranger.certificate()).value();

  // The right authority comes second, which proves that more than the first certificate of a
  // bundle is loaded.
  EXPECT_EQ(co_await shake_hands(&authority, "good", trusting(theirs + ours)),
            "TLSv1.3 TLS_AES_256_GCM_SHA384");
  EXPECT_EQ(co_await shake_hands(&authority, "good", trusting(ours), {"-tls1_2"}),
            "TLSv1.2 ECDHE-ECDSA-AES256-GCM-SHA384");
  const auto is_refused = HasSubstr("invalid peer certificate");
  EXPECT_THAT(co_await shake_hands(&authority, "good", trusting(theirs)), is_refused);
  EXPECT_THAT(co_await shake_hands(&authority, "good", trusting(ours, "other.example")),
              is_refused);
  // Neither the wildcard usage nor a missing extension stands in for serverAuth.
  for (const char* name : {"for_all", "for_clients", "silent"})
    EXPECT_THAT(co_await shake_hands(&authority, name, trusting(ours)), is_refused) << name;
  // The certificate is the good one again, so these failures come from negotiation: the server is
  // limited to one group or one cipher suite that the client does not accept.
  for (const auto& narrowed :
       {std::vector<std::string>{"-groups", "X25519"}, {"-ciphersuites", "TLS_AES_128_GCM_SHA256"}})
    EXPECT_THAT(co_await shake_hands(&authority, "good", trusting(ours), narrowed),
                HasSubstr("TLS handshake failed"));
}

}  // namespace
}  // namespace masque
