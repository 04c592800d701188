// Real sockets, against servers that misbehave.

#include <gmock/gmock.h>

#include "async/testing.h"
#include "dns/framing.h"
#include "dns_resolver/probe_resolver.h"
#include "dns_testing/servers.h"
#include "text/bytes.h"

namespace dns_resolver {
namespace {

using namespace std::chrono_literals;
using async::Task;
using dns::Message;
using dns_testing::name;
using dns_testing::reply_with;
using testing::ElementsAre;

// Both addresses are from blocks reserved for documentation. The one that a lookup returns tells
// whose answer was accepted.
constexpr ip::Address genuine(192, 0, 2, 1);
constexpr ip::Address forged(203, 0, 113, 66);
// With no retries, a repeated query cannot be owed to that setting, and the long timeout keeps a
// slow machine from failing the tests.
const ResolverOptions patient{.timeout = 60s, .retries = 0};

// Loses the first datagram. Answers the second with forgeries first.
Task<> forge(async::UdpSocket socket) {
  std::array<std::uint8_t, 512> buffer;
  (co_await socket.receive_from(buffer)).value();
  // The client sends again from the same socket, so this is the same query with the same id.
  auto [size, client] = (co_await socket.receive_from(buffer)).value();
  Message query = Message::decode(text::characters_of(std::span(buffer).first(size))).value();

  // This forgery has the right id and question and is wrong only in where it comes from: a second
  // socket has another port than the server that was asked.
  auto stranger = async::UdpSocket::open(client.address).value();
  stranger.try_send_to(text::bytes_of(*reply_with(query, forged).encode()), client).value();
  // Each of the three differs from a good answer in one more way than its address record: a wrong
  // id, another question, or no mark as a response. The genuine one goes last, so the lookup
  // yields it only if all before it were passed over.
  std::vector replies(3, reply_with(query, forged));
  ++replies[0].header.id;
  replies[1].questions[0].name = name("other.");
  replies[2].header.is_response = false;
  replies.push_back(reply_with(query, genuine));
  // Five bytes are less than the twelve of a DNS header, so not even that can be decoded.
  socket.try_send_to(text::bytes_of("noise"), client).value();
  for (const Message& reply : replies)
    socket.try_send_to(text::bytes_of(*reply.encode()), client).value();
}

ASYNC_TEST_ON_THREADS(Udp, SendsAgainAndWaitsOutForgeries) {
  auto socket = async::UdpSocket::open({}).value();
  socket.bind({{127, 0, 0, 1}, 0}).value();
  // The system has chosen the port, which must be read before the socket is moved into the forger.
  Resolver resolver({.servers = {{async::local_address(socket.descriptor()).value()}}}, patient);
  auto server = async::spawn("forger", forge(std::move(socket)));
  EXPECT_THAT((co_await resolver.lookup_ip("a.")).value(), ElementsAre(genuine));
}

// Answers one query on each connection, and hangs up on the next.
Task<> answer_once(async::TcpListener listener) {
  for (;;) {
    auto client = (co_await listener.accept()).value();
    auto query = Message::decode((co_await dns::read_framed(&client)).value()).value();
    std::string reply = dns::framed(*reply_with(query, genuine).encode());
    (co_await client.write_all(reply)).value();
    // Whether a second query or the end of the stream comes, `client` is destroyed after this and
    // the connection with it, without another answer.
    std::ignore = co_await dns::read_framed(&client);
  }
}

ASYNC_TEST_ON_THREADS(Tcp, RepeatsAQueryThatMetTheEndOfItsConnection) {
  auto listener = async::TcpListener::bind({{127, 0, 0, 1}, 0}).value();
  NameServer address{async::local_address(listener.descriptor()).value(), Protocol::tcp};
  auto server = async::spawn("server", answer_once(std::move(listener)));
  Resolver resolver({.servers = {address}}, patient);
  // A later name can meet a connection that has already given its one answer. It must then be
  // asked again on a new one, even though retries are 0.
  for (auto host : {"a.", "b.", "c."}) EXPECT_TRUE(co_await resolver.lookup_ip(host)) << host;
}

ASYNC_TEST_ON_THREADS(ProbeResolver, ProtectsEverySocket) {
  dns_testing::FakeServer server([](const Message& query) {
    bool v4 = query.questions[0].type == dns::RecordType::A;
    Message reply = reply_with(query, v4 ? genuine : ip::Address(0, 0, 0, 0, 0, 0, 0, 1));
    // An A record takes at least 16 bytes, so 200 of them make 3200 or more. The AAAA answer stays
    // small.
    if (v4) reply.answers.resize(200, reply.answers[0]);  // needs TCP
    return reply;
  });
  // Collects one bit for each type of socket seen. It is atomic because the hook may run on
  // several threads.
  std::atomic<int> kinds = 0;
  auto resolver = ProbeResolver::create({server.address()}, [&](int socket) {
    int type = 0;
    socklen_t size = sizeof type;
    getsockopt(socket, SOL_SOCKET, SO_TYPE, &type, &size);
    kinds |= 1 << type;
    return platform::Result<>();
  });
  auto addresses = (co_await resolver->lookup("a.")).value();
  EXPECT_TRUE(addresses.front().is_v4() && addresses.back().is_v6());
  // Equality asks for both types and rules out any third. With the usual values of 1 for streams
  // and 2 for datagrams, the sum is 2 + 4 = 6.
  EXPECT_EQ(kinds, 1 << SOCK_DGRAM | 1 << SOCK_STREAM);
}

ASYNC_TEST_ON_THREADS(ProbeResolver, SendsNothingFromASocketThatCouldNotBeProtected) {
  dns_testing::FakeServer server([](const Message& query) { return reply_with(query, genuine); });
  auto refuse = [](int) -> platform::Result<> {
    return std::unexpected(make_error_code(std::errc::permission_denied));
  };
  // Without servers there is no resolver at all, whatever the hook says.
  EXPECT_FALSE(ProbeResolver::create({}, refuse));
  auto found = co_await ProbeResolver::create({server.address()}, refuse)->lookup("a.");
  CO_ASSERT(!found);
  EXPECT_EQ(found.error().kind(), error::IoKind::other);
  // The error alone would not show that the hook was asked in time; the server's count does.
  EXPECT_EQ(server.queries(), 0);
}

}  // namespace
}  // namespace dns_resolver
