// The client against servers that misbehave, and its ways to them.

#include "http_client/client.h"

#include <gmock/gmock.h>

#include "async/task_set.h"
#include "async/testing.h"
#include "text/bytes.h"
#include "text/hex.h"

namespace http_client {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using async::Task;
using http::Method;

const ip::Address loopback(127, 0, 0, 1);
const std::string ok = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok";

// Answers whatever it reads with the next of its replies, on whichever connection. An empty reply
// closes the connection; after the last one it is silent.
class Script {
 public:
  // The listener is bound before the constructor returns, so a client may connect at once. Port 0
  // lets the system choose a free port, which is then read back.
  explicit Script(std::deque<std::string> replies) : replies_(std::move(replies)) {
    auto listener = async::TcpListener::bind({loopback, 0}).value();
    address = async::local_address(listener.descriptor()).value();
    task_ = async::spawn_local("server", accept(std::move(listener)));
  }
  // The query is there to show that the texts of errors leave it out.
  std::string url() const { return "http://" + address.to_text() + "/path?secret"; }

  ip::SocketAddress address;
  int connections = 0;
  // One entry for each read, not for each request. They agree as long as a request is small enough
  // to arrive in one read.
  std::vector<std::string> received;

 private:
  Task<> accept(async::TcpListener listener) {
    async::TaskSet<> tasks;
    for (;; ++connections)
      tasks.spawn_local("connection", serve((co_await listener.accept()).value()));
  }
  Task<> serve(async::TcpStream client) {
    std::string bytes(4096, '\0');
    // A failed read counts as 0, like the end of the stream, and ends the loop.
    while (auto count = (co_await client.read(text::writable_bytes_of(bytes))).value_or(0)) {
      received.push_back(bytes.substr(0, count));
      // Keeps reading without an answer, so the connection stays open and the client has to run
      // into its time limit.
      if (replies_.empty()) continue;
      const std::string reply = replies_.front();
      // Removed before the write is awaited, so that another connection gets the next reply and
      // not the same one.
      replies_.pop_front();
      if (reply.empty() || !co_await client.write_all(reply)) break;
    }
  }

  std::deque<std::string> replies_;
  async::TaskHandle<> task_;
};

// Gives the body or the text of the error, so that a test can compare either with one string.
Task<std::string> fetch(RequestBuilder request) {
  auto response = co_await std::move(request).send();
  if (!response) co_return response.error().to_text();
  co_return (co_await response->bytes(99)).value();
}

// Bound, so that nobody else listens there.
struct ClosedPort {
  // It never listens, so connecting to it is refused.
  ClosedPort() { std::ignore = socket.bind({loopback, 0}); }
  ip::SocketAddress address() { return async::local_address(socket.descriptor()).value(); }
  async::TcpSocket socket = async::TcpSocket::open(loopback).value();
};

// The first GET takes "ok" on connection 1. The second meets the empty reply there, which closes
// it, and is repeated on connection 2 for the next "ok". The POST finds connection 2 closed in the
// same way and is not repeated. That makes two connections and four messages.
ASYNC_TEST_ON_THREADS(Client, RepeatsOnlyWhatIsSafeWhenAKeptConnectionDies) {
  Script server({ok, "", ok, ""});
  const Client client;
  EXPECT_EQ(co_await fetch(client.get(server.url())), "ok");
  EXPECT_EQ(co_await fetch(client.get(server.url())), "ok");
  EXPECT_EQ(co_await fetch(client.request(Method::post(), server.url())),
            "failed to send request for http://" + server.address.to_text() +
                "/path: connection closed before message completed");
  EXPECT_EQ(server.connections, 2);
  EXPECT_EQ(server.received.size(), 4u);
}

// With a limit of zero no kept connection is young enough, so each request opens its own.
ASYNC_TEST_ON_THREADS(Client, DoesNotUseAConnectionThatWasIdleForTooLong) {
  Script server({ok, ok});
  const Client client({.idle_timeout = 0s});
  for (int i = 0; i < 2; ++i) EXPECT_EQ(co_await fetch(client.get(server.url())), "ok");
  EXPECT_EQ(server.connections, 2);
}

ASYNC_TEST_ON_THREADS(Client, TheTimeLimitCoversHeadAndBody) {
  Script silent({});
  auto response = co_await Client({.timeout = 20ms}).get(silent.url()).send();
  CO_ASSERT(!response);
  EXPECT_TRUE(response.error().is_timeout());

  // On a busy machine the head itself may need more time.
  Script stopping(std::deque(20, ok.substr(0, ok.size() - 1)));
  // Starts with the time-out from above, then doubles the limit from 50 ms until a head arrives in
  // time. Any other failure ends the loop.
  for (auto limit = 50ms; !response && response.error().is_timeout(); limit *= 2)
    response = co_await Client().get(stopping.url()).timeout(limit).send();
  auto body = co_await response.value().bytes(99);
  CO_ASSERT(!body);
  EXPECT_EQ(body.error().kind(), Error::Kind::body);
  EXPECT_TRUE(body.error().is_timeout());
}

ASYNC_TEST_ON_THREADS(Client, RefusesWhatItCannotSend) {
  const Client client;
  // The line break would start a second header, so the value is refused while building, and send()
  // reports it.
  EXPECT_EQ(co_await fetch(client.get("http://a/").header("x", "1\r\ny: 2")),
            "invalid request for http://a/: failed to parse header value");
  Script server({ok});
  EXPECT_THAT(co_await fetch(client.get(server.url()).header("host", "a/other?")),
              testing::EndsWith("invalid authority"));
  // No URL could be parsed, so the text has no "for" part.
  EXPECT_THAT(co_await fetch(client.get("no url")), testing::StartsWith("invalid request: "));
  EXPECT_THAT(co_await fetch(client.get("ftp://a/")),
              testing::EndsWith("URL scheme is not allowed"));
}

ASYNC_TEST_ON_THREADS(Client, UsesItsResolverItsHookAndTheNextAddress) {
  Script server({"HTTP/1.1 302 -\r\nLocation: /x\r\nContent-Length: 4\r\n\r\nstay"});
  constexpr auto resolve =
      [](std::string host) static -> Task<error::Result<std::vector<ip::Address>>> {
    if (host != "site.test") co_return std::unexpected("unknown");
    co_return std::vector{ip::Address(127, 0, 0, 2), loopback};
  };
  std::atomic<int> sockets = 0;
  const Client client(
      {.redirects = RedirectPolicy::none(), .resolver = resolve, .socket_hook = [&](auto&, auto&) {
         return ++sockets, platform::Result<>();
       }});
  const std::string authority = "site.test:" + std::to_string(server.address.port);
  EXPECT_EQ(co_await fetch(client.get("http://" + authority + "/a b#fragment")), "stay");
  // The space is encoded, and the fragment is not sent.
  EXPECT_THAT(server.received, testing::ElementsAre("GET /a%20b HTTP/1.1\r\nhost: " + authority +
                                                    "\r\naccept: */*\r\n\r\n"));
  EXPECT_EQ(sockets, 2);
  // The resolver's own error is kept behind the "dns error" context.
  EXPECT_THAT(co_await fetch(client.get("http://other.test/")),
              testing::EndsWith("dns error: unknown"));
}

ASYNC_TEST_ON_THREADS(Client, AsksAProxyForThePinnedAddress) {
  // The s suffix keeps the zero bytes, at which a plain literal would end. The first fetch uses
  // three replies: greeting, connect and the HTTP response. The second gets the last two and is
  // refused.
  Script proxy({"\5\0"s, "\5\0\0\1\0\0\0\0\0\0"s, ok, "\5\0"s, "\5\5\0\1\0\0\0\0\0\0"s});
  const Options options{.pinned = {{"site.test", {{ip::Address(192, 0, 2, 1), 0}}}},
                        .socks5_proxy = proxy.address};
  EXPECT_EQ(co_await fetch(Client(options).get("http://site.test/")), "ok");
  EXPECT_EQ(text::to_hex(text::bytes_of(proxy.received.at(1))), "05010001c00002010050");
  // A new Client has an empty pool, so it has to go through the proxy again.
  EXPECT_THAT(co_await fetch(Client(options).get("http://site.test/")),
              testing::EndsWith("socks connect error: connection refused"));
}

ASYNC_TEST_ON_THREADS(TcpHappyEyeballs, TakesWhoeverAnswers) {
  Script server({});
  ClosedPort closed;
  const std::set addresses = {ip::Address(127, 0, 0, 2), loopback};
  EXPECT_EQ((co_await tcp_happy_eyeballs(addresses, server.address.port, 60s)).value().peer(),
            server.address);

  auto refused = co_await tcp_happy_eyeballs({loopback}, closed.address().port, 60s);
  auto nowhere = co_await tcp_happy_eyeballs({}, 443, 60s);
  CO_ASSERT(!refused && !nowhere);
  EXPECT_EQ(refused.error().kind(), error::IoKind::connection_refused);
  EXPECT_EQ(nowhere.error().to_text(), "List of IPs should not be empty");
}

}  // namespace
}  // namespace http_client
