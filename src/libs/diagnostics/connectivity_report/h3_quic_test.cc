/*
 * Checks the HTTP/3 connection report against a local test server, and the wording of its path MTU
 * line. Lookups are replaced by functions that give fixed addresses, so the first test decides
 * which address families are tried. It makes the same request before and after the server's
 * authority is put among the trusted roots, and that order matters. The second test calls
 * describe_pmtu directly, without a connection.
 */
#include "connectivity_report/h3_quic.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "async/testing.h"
#include "connectivity_report/h3_quic_report.h"
#include "http3_testing/client.h"
#include "http3_testing/test_server.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace connectivity_report {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

using Found = error::Result<std::vector<ip::SocketAddress>>;

async::Task<Found> answer(std::vector<ip::SocketAddress> addresses) { co_return addresses; }

// Ignores host and port, so "localhost" in a URL leads to the given addresses. The list is
// captured by copy because the function outlives the argument.
async::HostLookup finds(std::vector<ip::SocketAddress> addresses) {
  return [=](const std::string&, std::uint16_t) { return answer(addresses); };
}

ASYNC_TEST_ON_THREADS(H3Quic, TellsWhatEachFamilyHasGiven) {
  platform::TemporaryRoot root;
  const tls::TestAuthority& authority = http3_testing::authority();
  http3_testing::TestServer server(authority);
  // Port 1 of the IPv6 loopback, where no server of this test listens: it makes that family fail.
  const ip::SocketAddress nobody{ip::Address(0, 0, 0, 0, 0, 0, 0, 1), 1};

  // An authority that this computer does not trust.
  auto refused =
      co_await do_h3_quic_connection("https://localhost/bytes/20", finds({server.address()}));
  CO_ASSERT(!refused);
  // With one family tried, its failure is the error of the whole call. Below, where IPv4 succeeds,
  // the failure of IPv6 is only a part of the text.
  EXPECT_THAT(refused.error().message(),
              StartsWith("Failed to run the only check that is possible:\nIPv4: Could not connect "
                         "with config: "));

  const std::filesystem::path trusted = platform::resolve("/var/db/platform/trusted_roots");
  std::filesystem::create_directories(trusted);
  std::filesystem::copy(authority.certificate(), trusted / "test.pem");
  auto found = co_await do_h3_quic_connection("https://localhost/bytes/20",
                                              finds({nobody, server.address()}));
  CO_ASSERT(found);
  EXPECT_THAT(*found, StartsWith("IPv4:\n\"\nHeaders:\n\tserver address=" +
                                 server.address().to_text() + "\n\tlocal address=127.0.0.1:"));
  EXPECT_THAT(*found, HasSubstr("\n\tversion=HTTP/3.0\n\tstatus=200\n"));
  EXPECT_THAT(*found,
              HasSubstr("\nPMTU:\n\tnot discovered (no probe up to 1500 bytes was dropped)\n\"\n\n"
                        "IPv6:\nError: \"Could not connect with config: "));
  EXPECT_THAT(*found, Not(HasSubstr("\n\nPMTU:")));
}

TEST(H3Quic, TellsThePacketThatFits) {
  const ip::SocketAddress v4{ip::Address(192, 0, 2, 1), 443};
  const ip::SocketAddress v6{ip::Address(0x2001, 0xdb8, 0, 0, 0, 0, 0, 1), 443};
  // The headers of UDP and IP are added to the payload: 1471 + 8 + 20 = 1499 for IPv4, and 1451 +
  // 8 + 40 = 1499 for IPv6. One byte more gives 1500, the largest probe, which proves no limit.
  EXPECT_EQ(describe_pmtu(v4, 1471, {}), "1499 bytes");
  EXPECT_EQ(describe_pmtu(v6, 1451, {}), "1499 bytes");
  EXPECT_EQ(describe_pmtu(v6, 1452, {}), "not discovered (no probe up to 1500 bytes was dropped)");
  EXPECT_EQ(
      describe_pmtu(v4, {}, make_error_code(std::errc::permission_denied)),
      "not discovered (discovery did not complete) (don't-fragment could not be set: Permission "
      "denied (os error 13); this may overstate the path limit)");
}

}  // namespace
}  // namespace connectivity_report
