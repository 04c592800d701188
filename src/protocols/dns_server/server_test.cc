#include "dns_server/server.h"

#include <gmock/gmock.h>

#include "async/memory_stream.h"
#include "async/testing.h"
#include "dns/framing.h"
#include "text/bytes.h"

namespace dns_server {
namespace {

using namespace std::chrono_literals;
using async::Task;
using dns::Message;
using dns::ResponseCode;
using testing::ElementsAre;
using testing::Pair;

// Takes as many milliseconds as the id says.
Task<Message> answer_slowly(Message query) {
  co_await async::sleep(std::chrono::milliseconds(query.header.id));
  co_return query.reply();
}

Message query(std::uint16_t id) {
  Message query = Message::query({});
  query.header.id = id;
  return query;
}

std::string frame(const Message& message) { return dns::framed(message.encode().value()); }

// The ids and codes of all answers, until the server hangs up.
Task<std::vector<std::pair<int, ResponseCode>>> talk(std::string bytes, bool then_end = true) {
  auto [client, server] = async::memory_streams();
  auto serving = async::spawn("server", serve_stream(std::move(server), 5s, answer_slowly));
  (co_await client->write_all(bytes)).value();
  if (then_end) (co_await client->shutdown()).value();
  std::vector<std::pair<int, ResponseCode>> answers;
  while (auto answer = co_await dns::read_framed(client.get())) {
    auto header = Message::decode(*answer).value().header;
    answers.emplace_back(header.id, header.code);
  }
  co_return answers;
}

ASYNC_TEST(DnsServer, KeepsWhatIsNoOrdinaryQueryFromTheHandler) {
  Message update = query(2), future = query(3);
  update.header.opcode = dns::Opcode::Update;
  future.edns.emplace().version = 1;
  std::string cut = dns::framed(query(4).encode()->substr(0, 14));
  EXPECT_THAT(
      co_await talk(frame(query(1).reply()) + dns::framed("x") + frame(update) + frame(future) +
                    cut),
      testing::UnorderedElementsAre(Pair(2, ResponseCode::NotImp), Pair(3, ResponseCode::BadVers),
                                    Pair(4, ResponseCode::FormErr)));
}

ASYNC_TEST(DnsServer, ASlowAnswerHoldsUpNoOtherAndOutlastsTheTimeLimit) {
  EXPECT_THAT(co_await talk(frame(query(9000)) + frame(query(1)), false),
              ElementsAre(Pair(1, ResponseCode::NoError), Pair(9000, ResponseCode::NoError)));
}

ASYNC_TEST(DnsServer, WorksOnThirtyTwoQueriesOfAConnectionAtATime) {
  std::string queries;
  for (int i = 0; i < 65; ++i) queries += frame(query(1000));
  auto start = async::now();
  EXPECT_EQ((co_await talk(queries)).size(), 65u);
  EXPECT_EQ(async::now() - start, 3s);
}

ASYNC_TEST(DnsServer, HangsUpOnAQueryThatNeverEnds) {
  auto start = async::now();
  EXPECT_TRUE((co_await talk(frame(query(1)).substr(0, 5), false)).empty());
  EXPECT_EQ(async::now() - start, 5s);
}

Task<Message> answer_odd_ids(Message query) {
  if (query.header.id % 2 == 0) co_await async::sleep_until(async::never);
  co_return query.reply();
}

ASYNC_TEST_ON_THREADS(DnsServer, DatagramsThatArriveTogetherAreAnsweredEachOnItsOwn) {
  auto socket = async::UdpSocket::open({}).value();
  socket.bind({{127, 0, 0, 1}, 0}).value();
  std::vector<async::UdpSocket> clients;
  for (std::uint16_t id = 0; id < 40; ++id) {
    auto& client = clients.emplace_back(async::UdpSocket::open({}).value());
    client.connect(async::local_address(socket.descriptor()).value()).value();
    client.try_send(text::bytes_of(query(id).encode().value())).value();
  }
  auto server = async::spawn("server", serve_udp(std::move(socket), answer_odd_ids));

  std::string answer(512, 0);
  for (std::size_t id = 1; id < clients.size(); id += 2) {
    (co_await clients[id].receive(text::writable_bytes_of(answer))).value();
    EXPECT_EQ(dns::Header::decode(answer)->id, id);
  }
}

ASYNC_TEST_ON_THREADS(DnsServer, QueriesThatNobodyAnswersKeepNoOtherFromItsPlace) {
  auto socket = async::UdpSocket::open({}).value();
  socket.bind({{127, 0, 0, 1}, 0}).value();
  auto client = async::UdpSocket::open({}).value();
  client.connect(async::local_address(socket.descriptor()).value()).value();
  auto server = async::spawn("server", serve_udp(std::move(socket), answer_odd_ids));
  auto send = [&](std::uint16_t id) {
    client.try_send(text::bytes_of(query(id).encode().value())).value();
  };

  std::string answer(512, 0);
  for (std::uint16_t id = 1; id < 81; id += 2) {
    for (int i = 0; i < 50; ++i) send(0);
    send(id);
    CO_ASSERT(co_await async::timeout(10s, client.receive(text::writable_bytes_of(answer))));
    EXPECT_EQ(dns::Header::decode(answer)->id, id);
  }
}

}  // namespace
}  // namespace dns_server
