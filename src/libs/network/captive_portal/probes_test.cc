// The client and single detections against a server that says what it is told.

#include <gmock/gmock.h>

#include "async/spawn.h"
#include "async/testing.h"
#include "captive_portal/methods.h"
#include "text/bytes.h"

namespace captive_portal {
namespace {

using namespace std::chrono_literals;
using testing::StartsWith;

const ip::Address loopback(127, 0, 0, 1);

// Gives each connection the same answer, and keeps it open.
class Server {
 public:
  explicit Server(std::string answer)
      : listener_(*async::TcpListener::bind({loopback, 0})),
        task_(async::spawn("server", serve(std::move(answer)))) {}

  ip::SocketAddress address() { return *async::local_address(listener_.descriptor()); }
  std::string host() { return address().to_text(); }
  std::string request;  // the last

 private:
  async::Task<> serve(std::string answer) {
    std::vector<async::TcpStream> clients;
    while (true) {
      auto& client = clients.emplace_back(*co_await listener_.accept());
      std::array<std::uint8_t, 1024> bytes;
      auto size = (co_await client.read(bytes)).value_or(0);
      request = text::characters_of(std::span(bytes).first(size));
      std::ignore = co_await client.write_all(answer);
    }
  }

  async::TcpListener listener_;
  async::TaskHandle<> task_;
};

std::string answer(std::string status_and_headers, std::string body = "") {
  return "HTTP/1.1 " + status_and_headers + "\r\ncontent-length: " + std::to_string(body.size()) +
         "\r\n\r\n" + body;
}

ASYNC_TEST_ON_THREADS(Probe, SendsThreeHeadersAndReadsABoundedBody) {
  Transport transport;
  for (std::size_t size : {262144, 262145}) {
    Server server(answer("200 OK", std::string(size, 'x')));
    auto response = co_await transport.get(server.host(), "/test", {}, 60s, false);
    CO_ASSERT(response);
    EXPECT_EQ(response->body.size(), size == 262144 ? size : 0);
    EXPECT_EQ(server.request, "GET /test HTTP/1.1\r\nhost: " + server.host() +
                                  "\r\naccept: */*\r\nconnection: close\r\n\r\n");
  }
}

ASYNC_TEST(Probe, FailsWithoutAHeadInTimeButNotWithoutABody) {
  Transport transport;
  Server silent(""), slow("HTTP/1.1 200 OK\r\ncontent-length: 9\r\n\r\nhalf");
  async::Instant start = async::now();
  auto nothing = co_await transport.get(silent.host(), "/", {}, 3s, false);
  CO_ASSERT(!nothing);
  EXPECT_EQ(nothing.error().to_debug(), "Probe(Timeout)");
  auto head = co_await transport.get(slow.host(), "/", {}, 3s, false);
  CO_ASSERT(head);
  EXPECT_EQ(head->body, "");
  EXPECT_EQ(async::now() - start, 6s);
}

ASYNC_TEST_ON_THREADS(Probe, ConnectsToOneOfTheFirstFourAddressesOfItsFamily) {
  Server server("");
  const ip::SocketAddress open = server.address(), closed{ip::Address(127, 0, 0, 2), open.port};
  ProbeClient plain, bound(Bound{ip::Address(0, 0, 0, 0, 0, 0, 0, 1)});
  std::vector addresses{closed, closed, closed, open};
  EXPECT_TRUE(co_await plain.connect(addresses));
  EXPECT_EQ((co_await bound.connect(addresses)).error().to_text(), "no addresses to connect to");
  addresses.insert(addresses.begin(), closed);
  EXPECT_THAT((co_await plain.connect(addresses)).error().to_text(),
              StartsWith("unable to connect: Connection refused"));
}

ASYNC_TEST(Probe, KnowsItsOwnHostsWhenProtectedWithoutServers) {
  ProbeClient client(Protected{{}, [](int) -> platform::Result<> {
                                 return std::unexpected(error::IoKind::permission_denied);
                               }});
  auto own = co_await client.resolve("portal-2.quorvane.example:81", {}, 80);
  CO_ASSERT(own && own->size() == 5);
  EXPECT_EQ(own->front().to_text(), "192.0.2.31:81");
  EXPECT_EQ((co_await client.resolve("[::1]:8", {}, 80))->at(0).to_text(), "[::1]:8");
  EXPECT_EQ((co_await client.resolve("::1", {}, 80))->at(0).to_text(), "[::1]:80");
  EXPECT_EQ((co_await client.resolve("me@host:1", {}, 80)).error().to_text(),
            "no DNS servers to resolve me@host:1 with");

  std::vector<ip::SocketAddress> local{{loopback, 1}};
  EXPECT_EQ((co_await client.connect(local)).error().kind, ProbeError::Protect);
  EXPECT_FALSE(co_await have_dns(probe_hosts(), {client}));
}

ASYNC_TEST_ON_THREADS(HttpRedirect, TakesAnyOtherStatusForAPortal) {
  const std::pair<const char*, std::optional<std::string>> cases[] = {
      {"200 OK", std::nullopt},
      {"503 Busy", std::nullopt},
      {"302 Found\r\nLocation: https://me:secret@login.example:8443/?x", "login.example"},
      {"302 Found\r\nlocation: /login", std::nullopt},
      {"302 Found\r\nlocation: login.html", std::nullopt},
      {"302 Found\r\nlocation: http://a b/", std::nullopt},
  };
  for (const auto& [head, host] : cases) {
    Server server(answer(head));
    Detection expected{.trigger_url = "http://" + server.host() + "/test",
                       .redirect_location = host};
    EXPECT_EQ(to_debug(co_await run(HttpRedirectDetection{.host = server.host(), .timeout = 60s})),
              to_debug(Verdict(expected)));
  }
}

ASYNC_TEST_ON_THREADS(ExpectedContent, WantsExactlyThePage) {
  const std::string page =
      R"(<!DOCTYPE HTML PUBLIC "-//W3C//DTD HTML 3.2//EN"><HTML><HEAD><TITLE>Success</TITLE>)"
      "</HEAD><BODY>Success</BODY></HTML>";
  const std::pair<std::string, bool> cases[] = {
      {answer("200 OK", page), false},
      {answer("200 OK", page + "\n"), true},
      {answer("203 Changed", page), true},
      {answer("200 OK\r\nRefresh: 0; url=/login", page), true},
  };
  for (const auto& [text, expected] : cases) {
    Server server(text);
    Verdict verdict = co_await run(ExpectedContent{.host = server.host(), .timeout = 60s});
    CO_ASSERT(verdict);
    EXPECT_EQ(is_portal(verdict), expected) << text;
  }
}

ASYNC_TEST(AttemptHttp, PassesOverErrorStatuses) {
  Server busy(answer("503 Busy")), good(answer("204 No Content\r\nset-cookie: session=1"));
  Hosts hosts{busy.host()};
  EXPECT_EQ((co_await attempt_http(hosts, {})).error()->to_debug(), "Status(503)");
  hosts.push_back(good.host());
  auto response = co_await attempt_http(hosts, {});
  CO_ASSERT(response);
  EXPECT_EQ(
      response->to_debug(),
      R"(HttpResponse { status: 204, headers: {"set-cookie": REDACTED, "content-length": "0"})"
      R"(, url: "http://)" +
          good.host() + R"(/test", .. })");
}

}  // namespace
}  // namespace captive_portal
