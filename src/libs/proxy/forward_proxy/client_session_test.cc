// One client and its targets, in memory and byte for byte.

#include "forward_proxy/client_session.h"

#include <gmock/gmock.h>

#include "async/memory_stream.h"
#include "async/spawn.h"
#include "async/testing.h"
#include "async/time.h"
#include "events/capture.h"
#include "forward_proxy/device_resolver.h"
#include "text/bytes.h"

namespace forward_proxy {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using async::Task;
using testing::ElementsAre;

// Version zero, a code (0x5a granted, 0x5b rejected), then six zero bytes for port and address.
// The s suffix keeps the zero bytes, at which a plain literal would be cut short.
const std::string socks4_granted = "\0\x5a\0\0\0\0\0\0"s, socks4_rejected = "\0\x5b\0\0\0\0\0\0"s;
// Version 5 and a list of one method, 0, which is "no authentication".
const std::string socks5_hello = "\5\1\0"s;
const std::string bad_gateway = "HTTP/1.1 502 Bad Gateway\r\n\r\n";
const std::string bad_request = "HTTP/1.1 400 Bad Request\r\n\r\n";
const std::string head_too_large = "HTTP/1.1 431 Request Header Fields Too Large\r\n\r\n";

// With the answer to the greeting before it.
std::string socks5_reply(char code) { return "\5\0\5"s + code + "\0\1\x7f\0\0\1\0\0"s; }

// The length goes into a single byte, so a name may have at most 255 characters. "site.example" is
// sent as 12, its characters and the port 0x0050, which is 80.
std::string socks5_to(std::string name) {
  return socks5_hello + "\5\1\0\3"s + static_cast<char>(name.size()) + name + "\0\x50"s;
}

// All that has come when everybody waits, and "<end>" if the stream has ended.
Task<std::string> heard(async::ByteStream* stream) {
  std::string text;
  std::array<std::uint8_t, 4096> bytes;
  // The time limit is what lets this return while the stream stays open: ten seconds without a
  // byte end the loop. What was returned is used up, so the next call gives only what has come
  // since.
  while (auto read = co_await async::timeout(10s, stream->read(bytes))) {
    // An error counts as an end here, so "<end>" does not tell an orderly close from a broken one.
    if (read->value_or(0) == 0) co_return text + "<end>";
    text += text::characters_of(std::span(bytes).first(**read));
  }
  co_return text;
}

// One proxied client without sockets. The test holds the near end of a memory stream whose far end
// serve_client reads. Each connection that succeeds makes another such pair: the proxy gets one
// end, and the other lands in servers, at the same index as its address in targets.
class Session {
 public:
  Session() {
    auto [near, far] = async::memory_streams();
    client = std::move(near);
    // The task keeps pointers to connector_ and log_limits_, and connector_ is bound to this, so a
    // Session must stay where it was made. As the last member, task is destroyed before all of
    // these.
    task = async::spawn("session", serve_client(std::move(far), {}, &connector_, &log_limits_));
  }

  // In pieces that the proxy sees one by one.
  Task<> say(std::string bytes, std::size_t piece = 4096) {
    for (std::size_t at = 0; at < bytes.size(); at += piece) {
      std::ignore = co_await client->write_all(std::string_view(bytes).substr(at, piece));
      // Gives the proxy its turn to read this piece before the next one is written. With piece =
      // 1, a greeting of nine bytes reaches it in nine parts.
      co_await async::sleep(1ms);
    }
  }
  // Speaks for the newest server, so a target must have been connected before.
  Task<> answer(std::string bytes) { EXPECT_TRUE(co_await servers.back()->write_all(bytes)); }
  Task<std::string> client_hears() { return heard(client.get()); }
  Task<std::string> server_hears(std::size_t which) { return heard(servers.at(which).get()); }

 private:
  Task<Connected> connect(Authority target) {
    // Never completes, so that only the five seconds of connect_upstream can end the attempt.
    if (target.host == "silent") co_await async::sleep_until(async::never);
    if (target.host == "full") co_return std::unexpected(ConnectTcpError::fatal("no streams"));
    // An IoError converts to a ConnectTcpError that is not fatal. Port 1 gives the same failure to
    // greetings that carry an address instead of a name.
    if (target.host == "broken" || target.port == 1)
      co_return std::unexpected(error::IoError(error::IoKind::other));
    auto [near, far] = async::memory_streams();
    // Recorded only for attempts that succeed, which keeps the indexes of targets and servers in
    // step.
    targets.push_back(target.to_text());
    servers.push_back(std::move(far));
    co_return std::move(near);
  }

  Connector connector_{std::bind_front(&Session::connect, this)};
  ClientLogLimits log_limits_;

 public:
  std::unique_ptr<async::ByteStream> client;
  std::vector<std::string> targets;
  std::vector<std::unique_ptr<async::ByteStream>> servers;
  async::TaskHandle<std::optional<ConnectTcpError>> task;
};

// "early\0" follows each greeting before any reply has come. It must reach the server whole, its
// zero byte included, and must not be taken for a part of the greeting.
ASYNC_TEST(Greeting, ConnectsAndCarriesOnWhatCameBehindIt) {
  const struct {
    std::string says, target, reply;
  } cases[] = {
      {"\4\1\0\x50\xc0\0\2\1\0"s, "192.0.2.1:80", socks4_granted},
      {"\4\1\1\xbb\0\0\0\1me\0site.example\0"s, "site.example:443", socks4_granted},
      {"\5\2\2\0\5\1\0\1\xcb\0\x71\5\0\x50"s, "203.0.113.5:80", socks5_reply(0)},
      {socks5_hello + "\5\1\0\4"s + std::string(15, 0) + "\1\0\x50"s, "[::1]:80", socks5_reply(0)},
      {socks5_to("site.example"), "site.example:80", socks5_reply(0)},
      {socks5_to("0::1"), "[::1]:80", socks5_reply(0)},
      {"CONNECT [::1]:443 HTTP/1.1\r\nHost: other\r\n\r\n", "[::1]:443", "HTTP/1.1 200 OK\r\n\r\n"},
      {"CONNECT a:443 HTTP/1.1\r\nProxy-Authorization: " + std::string(9000, 'a') + "\r\n\r\n",
       "a:443", "HTTP/1.1 200 OK\r\n\r\n"},
  };
  for (const auto& [says, target, reply] : cases) {
    // Byte by byte, a greeting can break at each of its positions; with 4096 the short ones arrive
    // in one read together with "early".
    for (std::size_t piece : {1, 4096}) {
      Session session;
      co_await session.say(says + "early\0"s, piece);
      EXPECT_EQ(co_await session.client_hears(), reply);
      CO_ASSERT(session.targets == std::vector{target});
      EXPECT_EQ(co_await session.server_hears(0), "early\0"s);
    }
  }
}

ASYNC_TEST(Greeting, HasATimeLimit) {
  Session session;
  // A lone version byte: the start of a SOCKS5 greeting that never goes on.
  co_await session.say("\5");
  co_await async::sleep(greeting_time);
  EXPECT_EQ(co_await session.client_hears(), "<end>");
}

// Four things must hold for each refusal: the client gets the reply and then the end, the reason
// is in "dns_log", the other logs get exactly one line, and the task ends without a fatal error.
ASYNC_TEST(Greeting, IsRefusedWithAWholeReply) {
  // The heads that stop after their Host line lack the empty line, yet must be refused for what
  // that line says. 70000 is beyond the highest port, 65535. CONNEKT is handled as a plain
  // request, which needs a Host. A CONNECT whose target cannot be parsed gets no reply at all. The
  // SOCKS4 user name fills 8 + 1016 = 1024 bytes without its closing zero, and "GET /" with 5 +
  // 65531 = 65536 bytes has no line end.
  const struct {
    std::string says, reply, logged;
  } cases[] = {
      {"\4\2\0\x50\xc0\0\2\1\0"s, socks4_rejected, "Unsupported SOCKS4 command: 2"},
      {"\4\1\0\1\xc0\0\2\1\0"s, socks4_rejected, "transient error"},
      {"\4\1\0\x50\0\0\0\1\0a/b\0"s, socks4_rejected, "Failed to parse SOCKS4a domain: a/b"},
      {"\5\1\2\0"s, "\5\xff", "permission denied"},  // the zero is no method
      {socks5_hello + "\4\1\0\1\0"s, socks5_reply(1), "SOCKS5 Protocol Error: Failed"},
      {socks5_hello + "\5\2\0\1\0"s, socks5_reply(7), "Error: CommandNotSupported"},
      {socks5_hello + "\5\1\0\2\0"s, socks5_reply(8), "Error: AddressTypeNotSupported"},
      {socks5_to("me@site"), socks5_reply(1), "Failed to parse SOCKS5 domain: me@site"},
      {socks5_to(""), socks5_reply(1), "SOCKS5 Protocol Error: Failed"},
      {socks5_to("silent"), socks5_reply(4), "connect to upstream timed out"},
      {socks5_to("broken"), socks5_reply(5), "transient error"},
      {"CONNECT broken:1 HTTP/1.1\r\n\r\n", bad_gateway, "transient error"},
      {"CONNECT site HTTP/1.1\r\n\r\n", "", "Failed to parse CONNECT target: site"},
      {"CONNECT a[::1]:1 HTTP/1.1\r\n\r\n", "", "target is not a valid host:port"},
      {"CONNEKT site:1 HTTP/1.1\r\n\r\n", bad_request, "Missing host header"},
      {"COPY / HTTP/1.1\r\nHost: broken\r\n", bad_gateway, "transient error"},
      {"GET / HTTP/1.1\r\nHost: broken\r\n", bad_gateway, "transient error"},
      {"GET / HTTP/1.0\r\n\r\n", bad_request, "Missing host header"},
      {"GET / HTTP/1.1\r\nHost: site:70000\r\n", bad_request, "proxied. Got: site:70000"},
      {std::string(150, '('), "", "(100 / 150 bytes displayed)"},
      {"\4\1\0\x50\xc0\0\2\1"s + std::string(1016, 'a'), "", "unexpected end of file"},
      {"GET /" + std::string(65531, 'a'), head_too_large, "too large"},
      {"CONNECT site:443 HTTP/1.1\r\na: " + std::string(65536, 'a'), head_too_large, "too large"},
  };
  for (const auto& [says, reply, logged] : cases) {
    // Made before the session, so that it sees the session's first line too, and made anew for
    // each case.
    events::Capture log;
    Session session;
    co_await session.say(says);
    EXPECT_EQ(co_await session.client_hears(), reply + "<end>") << logged;
    auto in_main_log = log.lines();
    // What remains are the lines outside "dns_log", of which there must be exactly one.
    std::erase_if(in_main_log, [](auto& line) { return line.contains(" dns_log: "); });
    EXPECT_THAT(log.lines(), testing::Contains(testing::AllOf(testing::HasSubstr(" dns_log: "),
                                                              testing::HasSubstr(logged))));
    EXPECT_THAT(in_main_log, ElementsAre(testing::HasSubstr("Socks greeting failed kind=")))
        << "the client's words are private";
    // The client still holds its side open here, so the task must end by itself. Its empty outcome
    // means that other clients can go on.
    EXPECT_FALSE((co_await session.task.wait()).value());
  }
}

// An upload begins before its client knows that it leads nowhere.
ASYNC_TEST(Greeting, LetsARefusedClientFinishSpeaking) {
  Session session;
  co_await session.say("PUT / HTTP/1.1\r\nHost: broken\r\nContent-Length: 500000\r\n\r\n");
  // Goes out in 123 pieces, long after the connection to "broken" has failed. The proxy has to
  // keep taking them, although nobody wants them.
  co_await session.say(std::string(500'000, 'u'));
  EXPECT_FALSE(session.task.ended()) << "closing now would reset the connection";
  EXPECT_EQ(co_await session.client_hears(), bad_gateway + "<end>");
  // Only the client's leaving lets the task end; the millisecond after it gives the task time to
  // notice.
  session.client.reset();
  co_await async::sleep(1ms);
  EXPECT_TRUE(session.task.ended());
}

ASYNC_TEST(Greeting, ReportsAFatalFailureAlsoWhenTheClientHasGone) {
  Session session;
  // Written directly, because say() would sleep afterwards and let the proxy answer a client that
  // is still there.
  CO_ASSERT(co_await session.client->write_all("CONNECT full:80 HTTP/1.1\r\n\r\n"));
  session.client.reset();
  // The outcome must carry the error although there is nobody left to reply to, since a fatal
  // failure concerns all clients.
  EXPECT_EQ((co_await session.task.wait())->value().to_text(),
            "The connect socket encountered a fatal error: no streams");
}

ASYNC_TEST(Relay, GoesOnOneWayWhenTheServerHasFinished) {
  Session session;
  co_await session.say(socks5_to("site"));
  // Ends only the direction from server to client; the server can still read.
  CO_ASSERT(co_await session.servers.at(0)->shutdown());
  EXPECT_EQ(co_await session.client_hears(), socks5_reply(0) + "<end>");
  co_await session.say("late");
  CO_ASSERT(co_await session.client->shutdown());
  EXPECT_EQ(co_await session.server_hears(0), "late<end>");
  // Both directions have ended by now, and only then may the task do so.
  EXPECT_TRUE(session.task.ended());
}

// The server answers and goes while the upload is still under way. A failing write towards it must
// not cost the client any of the answer that is already on its way.
ASYNC_TEST(Relay, BringsTheWholeAnswerOfAServerThatTakesNoMore) {
  const std::string answer =
      "HTTP/1.1 413 Content Too Large\r\nContent-Length: 50000\r\n\r\n" + std::string(50'000, 'x');
  const std::pair<std::string, std::string> requests[] = {
      {"CONNECT a:80 HTTP/1.1\r\n\r\n", "HTTP/1.1 200 OK\r\n\r\n"},
      {"POST / HTTP/1.1\r\nHost: a\r\nContent-Length: 300000\r\n\r\n", ""},
  };
  for (const auto& [request, reply] : requests) {
    Session session;
    co_await session.say(request);
    co_await session.answer(answer);
    session.servers[0].reset();
    // The 300000 bytes are exactly the announced body of the POST, so the GET behind them is a
    // true second request. To the CONNECT tunnel they are all mere bytes. In neither case may b be
    // connected.
    co_await session.say(std::string(300'000, 'u') + "GET http://b/ HTTP/1.1\r\nHost: b\r\n\r\n");
    EXPECT_EQ(co_await session.client_hears(), reply + answer + "<end>");
    EXPECT_EQ(session.targets.size(), 1u) << "the client must not take another answer for this one";
  }
}

const std::string get_a = "GET http://a/ HTTP/1.1\r\nHost: a\r\n\r\n";
const std::string get_b = "GET http://b/ HTTP/1.1\r\nHost: b\r\nCookie: of-b\r\n\r\n";
const std::string page = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nhi";

// The request to b is sent right behind the first one. It has to wait until the first response is
// complete, and must never show up at the first server.
ASYNC_TEST(PlainHttp, SendsEachRequestToItsOwnHostInTurn) {
  const std::string length = std::to_string(get_b.size());
  // Each response ends in a way of its own. The one to HEAD ends with its head, in spite of
  // Content-Length: 9. The 100 is followed by the real response, so only the 204 ends that
  // exchange. The chunked one goes on past its last chunk until the trailer "Sum: 1" and an empty
  // line. The heads of more than 9000 bytes must pass unchanged although they span several reads.
  const std::pair<std::string, std::string> exchanges[] = {
      {get_a, page},
      {"HEAD / HTTP/1.1\r\nhost: A:80\r\n\r\n", "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n"},
      // A body is no request, whatever it looks like.
      {"PUT / HTTP/1.1\r\nHost: a\r\nContent-Length: " + length + "\r\n\r\n" + get_b,
       "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 204 No Content\r\n\r\n"},
      {"POST / HTTP/1.1\r\nHost: a\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nhi\r\n0\r\n\r\n",
       "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n1\r\nx\r\n0\r\nSum: 1\r\n\r\n"},
      {"GET / HTTP/1.1\r\nHost: a\r\nCookie: " + std::string(9000, 'c') + "\r\n\r\n", page},
      {"GET /" + std::string(9000, 'p') + " HTTP/1.1\r\nHost: a\r\n\r\n", page},
  };
  for (const auto& [request, response] : exchanges) {
    for (std::size_t piece : {1, 4096}) {
      Session session;
      co_await session.say(request + get_b, piece);
      EXPECT_EQ(co_await session.server_hears(0), request);
      // All but the last byte. For the page this is "h" out of "hi", one short of its
      // Content-Length of 2, so b must not be connected yet.
      co_await session.answer(response.substr(0, response.size() - 1));
      co_await async::sleep(1s);
      EXPECT_EQ(session.targets.size(), 1u) << "the response has not ended";
      co_await session.answer(response.substr(response.size() - 1));
      EXPECT_EQ(co_await session.client_hears(), response);
      CO_ASSERT(session.targets.size() == 2);
      EXPECT_EQ(session.targets[1], "b:80");
      // The first request was heard above, so this shows only what came after it: the proxy has
      // closed the connection to a, and sent nothing more there.
      EXPECT_EQ(co_await session.server_hears(0), "<end>");
      EXPECT_EQ(co_await session.server_hears(1), get_b);
    }
  }
}

ASYNC_TEST(PlainHttp, KeepsTheUpstreamOfOneHostUntilThatCloses) {
  Session session;
  // Three requests to one host use one connection, so servers.at(0) hears them all and targets
  // stays at one entry.
  for (int round = 0; round < 3; ++round) {
    co_await session.say(get_a);
    EXPECT_EQ(co_await session.server_hears(0), get_a);
    co_await session.answer(page);
    EXPECT_EQ(co_await session.client_hears(), page);
  }
  EXPECT_THAT(session.targets, ElementsAre("a:80"));
  // An upstream that closes between two requests ends the client's connection as well.
  session.servers[0].reset();
  EXPECT_EQ(co_await session.client_hears(), "<end>");
}

ASYNC_TEST(PlainHttp, PassesOnMoreOnlyAfterAnUpgrade) {
  // After a 101 the connection is no longer HTTP, so even a request for b goes to a as raw bytes.
  // The other three leave no known place for a next response to begin: one has no length, one is
  // not HTTP, and one has more bytes than its Content-Length of 2. There the server hears the end,
  // and the request for b goes nowhere.
  const std::pair<std::string, std::string> cases[] = {
      {"HTTP/1.1 101 Switching Protocols\r\n\r\nframes", get_b},
      {"HTTP/1.1 200 OK\r\n\r\nuntil I close", "<end>"},
      {"nonsense\n\n", "<end>"},
      {page + "and more", "<end>"},
  };
  for (const auto& [response, passed_on] : cases) {
    Session session;
    co_await session.say(get_a);
    co_await session.answer(response);
    EXPECT_EQ(co_await session.client_hears(), response);
    co_await session.say(get_b);
    EXPECT_EQ(co_await session.server_hears(0), get_a + passed_on);
    EXPECT_THAT(session.targets, ElementsAre("a:80"));
  }
}

ASYNC_TEST(PlainHttp, EndsWhenItCannotTellWhereARequestDoes) {
  // Two lengths that disagree, and a transfer coding that is not chunked, leave open where the
  // body ends and get_b begins. The server is connected but hears none of it.
  for (std::string framing :
       {"Content-Length: 1\r\nContent-Length: 99", "Transfer-Encoding: gzip"}) {
    Session session;
    co_await session.say("PUT / HTTP/1.1\r\nHost: a\r\n" + framing + "\r\n\r\n" + get_b);
    EXPECT_EQ(co_await session.server_hears(0), "<end>");
    EXPECT_EQ(co_await session.client_hears(), "<end>");
  }
}

TEST(Dns64, LeavesOutMadeUpAddressesAndPutsIpv6First) {
  auto address = [](const char* text) { return *ip::Address::from_text(text); };
  // made_up holds v4 in its last four bytes: c000:201 is 192.0.2.1.
  const ip::Address v4 = address("192.0.2.1"), v6 = address("2001:db8::1"),
                    made_up = address("64:ff9b::c000:201");
  // Neither answer sets a prefix: the first is the well-known address but IPv4, and the second
  // ends in 0.0.0.1. So made_up stays, and keeps its place before v6.
  std::vector<ip::SocketAddress> answers{{address("192.0.0.170")}, {address("64:ff9b::1")}};
  EXPECT_THAT(Dns64(answers).usable({v4, made_up, v6}), ElementsAre(made_up, v6, v4));
  answers.push_back({address("64:ff9b::c000:ab")});
  EXPECT_THAT(Dns64(answers).usable({v4, made_up, v6}), ElementsAre(v6, v4));
}

ASYNC_TEST(Dns64Probe, WaitsOnceForAResolverThatNeverAnswers) {
  using Answer = error::Result<std::vector<ip::SocketAddress>>;
  int lookups = 0;
  Dns64Probe probe([&](std::string, std::uint16_t) {
    ++lookups;
    // Captures nothing, because the lambda itself is gone before its coroutine has finished.
    return []() static -> Task<Answer> {
      co_await async::sleep(std::chrono::seconds(30));
      co_return std::unexpected("no answer");
    }();
  });
  const async::Instant start = async::now();
  // The first call waits the full two seconds. The limit counts from the moment the question was
  // asked, so the other 99 find it passed and return at once.
  for (int i = 0; i < 100; ++i) EXPECT_FALSE((co_await probe.result()).prefix());
  EXPECT_EQ(async::now() - start, std::chrono::seconds(2));
  EXPECT_EQ(lookups, 1);
  // Well past the 30 seconds for which a question is shared, so the next call has to ask again.
  co_await async::sleep(std::chrono::minutes(1));
  co_await probe.result();
  EXPECT_EQ(lookups, 2) << "the Mac may be in another network";
}

}  // namespace
}  // namespace forward_proxy
