/*
 * Runs the checks against a real TLS server on this machine and against a listener that never
 * answers. The first test passes a table of networks and configurations through perform_check and
 * compares the texts of the results, then lets detect_network choose between two networks. The
 * second measures how long detect_network takes when its attempts miss or time out.
 */
#include "managed_network_probe/detect.h"

#include <gmock/gmock.h>

#include <fstream>

#include "async/testing.h"
#include "events/capture.h"
#include "tls/test_server.h"

namespace managed_network_probe {
namespace {

using namespace std::chrono_literals;
using managed_networks::AlternateNetwork;
using managed_networks::Fingerprint;
using testing::Contains;
using testing::HasSubstr;
using testing::StartsWith;

// Without a fingerprint, perform_check relies on the verification that the configuration asks for.
AlternateNetwork office(std::string endpoint, std::optional<Fingerprint> sha256 = {}) {
  return {"office", managed_networks::Tls{std::move(endpoint), std::move(sha256)}};
}

// The digest comes from command-line tools, so the expected value does not depend on the code
// under test. It is taken over the DER form, and its file is left beside the certificate.
Fingerprint fingerprint_of(const std::string& certificate) {
  std::string command =
      "openssl x509 -outform der -in " + certificate + " | sha256sum >" + certificate + ".sha";
  EXPECT_EQ(std::system(command.c_str()), 0);
  std::string digits;
  // sha256sum prints the digest, blanks and a file name; reading one word leaves just the digits.
  std::ifstream(certificate + ".sha") >> digits;
  return Fingerprint::from_text(digits).value();
}

ASYNC_TEST_ON_THREADS(Probe, KnowsANetworkByItsCertificate) {
  tls::TestAuthority authority;
  authority.issue("server", "DNS:localhost");
  auto server = co_await tls::TestServer::start(&authority, "server");
  std::string by_address = server.address().to_text();
  std::string port = std::to_string(server.address().port);
  std::string by_name = "localhost:" + port;
  Fingerprint right = fingerprint_of(authority.file("server.crt"));
  // A digest of the right length, but of another certificate, so that the mismatch comes from the
  // bytes and not from their number.
  Fingerprint of_issuer = fingerprint_of(authority.certificate());

  // The built-in roots do not include the test authority, so this configuration can reach the
  // server by fingerprint only.
  TlsConfiguration strangers = TlsConfiguration::standard();
  strangers.timeout = 1min;
  bssl::UniquePtr<SSL_CTX> context(SSL_CTX_new(TLS_method()));
  SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
  SSL_CTX_load_verify_locations(context.get(), authority.certificate().c_str(), nullptr);
  // This one trusts the test authority and nothing else, since the context is new and loads only
  // that certificate.
  TlsConfiguration trusting{.config = tls::ClientConfig(std::move(context)), .timeout = 1min};
  struct Case {
    AlternateNetwork network;
    TlsConfiguration configuration;
    std::string result;
  };
  // The last four fail or succeed by how the endpoint is written: nothing is expected to answer on
  // port 1 or without a port, an IPv4 address mapped into IPv6 reaches the same server, and an
  // IPv6 address with a port but no brackets does not parse.
  const Case cases[] = {
      {office(by_address, right), strangers, R"(FingerprintMatched("office"))"},
      {office(by_address, of_issuer), strangers, "FingerprintMismatch"},
      {office(by_address, Fingerprint()), strangers, "FingerprintMismatch"},
      {office(by_name), trusting, R"(TLSConnectionSucceeded("office"))"},
      {office(by_name), strangers,
       "FailedToEstablishTlsConnection(FailedToConnect(TlsHandshakeFailed("},
      {office("127.0.0.1:1", right), strangers,
       "FailedToGetFingerprint(FailedToConnect(TcpConnectionFailed("},
      {office("127.0.0.1", right), strangers,
       "FailedToGetFingerprint(FailedToConnect(TcpConnectionFailed("},
      {office("[::ffff:127.0.0.1]:" + port, right), strangers, R"(FingerprintMatched("office"))"},
      {office("::1:443", right), strangers,
       "FailedToGetFingerprint(FailedToParseNetworkHost(InvalidServerName))"},
  };
  for (const Case& each : cases) {
    auto result = co_await perform_check(each.network, each.configuration);
    // Only the beginning is compared, so the cases that end in an open parenthesis leave the exact
    // cause free.
    EXPECT_THAT(result.to_text(), StartsWith(each.result));
  }
  // Its check is Unknown by default, so each attempt gives NotSupported. It must not keep the
  // other network from being found.
  AlternateNetwork unknown{.name = "lab"};
  EXPECT_EQ(co_await detect_network({unknown, office(by_address, right)}, strangers), "office");
}

ASYNC_TEST(Probe, TriesThreeTimesUnlessItTimesOut) {
  auto began = async::now();
  EXPECT_FALSE(
      co_await detect_network({{.name = "a"}, {.name = "b"}}, TlsConfiguration::standard()));
  // Three attempts with a pause of 500 ms after each. The two networks are probed concurrently, so
  // they take no longer than one.
  EXPECT_EQ(async::now() - began, 1500ms);

  // Nothing accepts or answers on this socket, so a client can connect but waits for the handshake
  // in vain. Port 0 lets the system choose, which is why the address is read back below.
  auto silent = async::TcpListener::bind({{127, 0, 0, 1}, 0}).value();
  std::string endpoint = async::local_address(silent.descriptor())->to_text();
  events::Capture log;
  began = async::now();
  EXPECT_FALSE(co_await detect_network({office(endpoint)}, TlsConfiguration::standard()));
  // One time limit of five seconds, with no pause and no second attempt.
  EXPECT_EQ(async::now() - began, 5s);
  EXPECT_THAT(log.lines(), Contains(HasSubstr("Alternate network check timed out")));
  // detect_network gives no reason for finding nothing, so the kind of failure is looked at in a
  // single check.
  auto result = co_await perform_check(office(endpoint), TlsConfiguration::standard());
  EXPECT_EQ(result.to_text(), "FailedToGetFingerprint(Timeout)");
}

}  // namespace
}  // namespace managed_network_probe
