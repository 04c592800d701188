/*
 * Runs check_signal against a local TLS server and compares the text of each result and the
 * request that arrived. A first connection of the test's own fetches the certificate's digest,
 * which then serves as the expected fingerprint. The last steps spoil the fingerprint and then the
 * scheme.
 */
#include "actor_emergency_disconnect/external_signal.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "tls/test_server.h"
#include "tls_utilities/connect.h"
#include "tls_utilities/unsafe_config.h"

namespace actor_emergency_disconnect {
namespace {

using async::Task;
using testing::StartsWith;

struct Server {
  std::string response;
  std::string request;

  // Reads up to the blank line that ends the head, or until the client closes. A client that
  // leaves without a request thus records an empty one.
  static Task<> serve(Server* self, tls::Stream client) {
    std::string head;
    std::array<std::uint8_t, 1> byte;
    while (!head.ends_with("\r\n\r\n") && co_await client.read_exact(byte)) head += char(byte[0]);
    self->request = head;
    std::ignore = co_await client.write_all("HTTP/1.1 " + self->response);
    // Closing marks the end of the body for responses that give no length.
    std::ignore = co_await client.shutdown();
  }
};

std::string shown(const ExternalSignal& signal) {
  return signal ? *signal ? "disconnect" : "connect" : signal.error().to_text();
}

ASYNC_TEST_ON_THREADS(ExternalSignal, IsReadFromTheServerWithTheRightCertificate) {
  tls::TestAuthority authority;
  // The name fits no host, so the cases pass only if the fingerprint alone counts.
  authority.issue("server", "DNS:nobody");
  Server server;
  tls::TestService service(authority, "server", [&](tls::Stream client) {
    return Server::serve(&server, std::move(client));
  });
  const std::string address = service.address().to_text();
  auto host = tls_utilities::NetworkHost::create("127.0.0.1", service.address().port).value();
  auto stream = (co_await tls_utilities::connect_tls(
                     host, tls_utilities::no_client_or_fips_validation_config()))
                    .value();
  const auto digest = tls_utilities::certificate_digest(stream).value();
  settings::ExternalEmergencyDisconnectConfiguration signal{
      url::IpUrl::from_text("https://" + address + "/signal?x").value(),
      {digest.begin(), digest.end()},
      std::nullopt};

  // Chunk sizes are hexadecimal: 7 bytes, then 0x17 = 23. The split falls inside the key, so the
  // chunks must be joined before parsing.
  const std::pair<const char*, const char*> cases[] = {
      {"200 OK\r\n\r\n{\"emergency_disconnect\":true}", "disconnect"},
      {"200 OK\r\nTransfer-Encoding: chunked\r\n\r\n7\r\n{\"emerg\r\n"
       "17\r\nency_disconnect\":false}\r\n0\r\n\r\n",
       "connect"},
      {"204 No Content\r\n\r\n", "Other(Didn't get any data from endpoint)"},
      {"302 Found\r\nLocation: /\r\nContent-Length: 0\r\n\r\n", "HttpError { status: 302 }"},
      {"200 OK\r\n\r\n{\"emergency_disconnect\":\"true\"}", "InvalidJson("},
  };
  for (const auto& [response, expected] : cases) {
    server.response = response;
    EXPECT_THAT(shown(co_await check_signal(signal)), StartsWith(expected));
  }
  // The query "?x" is left out.
  EXPECT_THAT(server.request, StartsWith("GET /signal HTTP/1.1\r\n"));
  EXPECT_THAT(server.request, testing::HasSubstr("host: " + address + "\r\n"));

  // Cleared so that the empty request below speaks for this call alone.
  server.request.clear();
  // One flipped bit is enough for a mismatch.
  signal.certificate_fingerprint[0] ^= 1;
  EXPECT_EQ(shown(co_await check_signal(signal)), "FingerprintMismatched");
  EXPECT_EQ(server.request, "");
  signal.signal_url = url::IpUrl::from_text("http://" + address).value();
  EXPECT_THAT(shown(co_await check_signal(signal)), StartsWith("InvalidUrl(URL must use HTTPS"));
}

}  // namespace
}  // namespace actor_emergency_disconnect
