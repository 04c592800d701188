// The resolver's decisions, with servers that exist only as functions and a clock that jumps.

#include "dns_resolver/resolver.h"

#include <gmock/gmock.h>

#include "async/join.h"
#include "async/testing.h"
#include "dns_resolver/system_files.h"
#include "dns_testing/servers.h"

namespace dns_resolver {
namespace {

using namespace std::chrono_literals;
using async::Task;
using dns::Message;
using dns::Record;
using dns::ResponseCode;
using dns_testing::name;
using dns_testing::negative_reply;
using dns_testing::reply_with;
using testing::ElementsAre;
using enum dns::RecordType;

constexpr ip::Address found_address(192, 0, 2, 1);

// Servers are told apart by their ports: 1, 2, ...
struct World final : ConnectionProvider {
  using Answer = std::function<std::optional<Message>(int server, const Message& query)>;
  explicit World(Answer answer) : answer(std::move(answer)) {}

  struct Line final : Connection {
    Line(World& world, int server) : world(world), server(server) {}
    // The query is noted before any delay, so `asked` also shows those that get no answer. An
    // empty answer stands for silence and lasts until the deadline; a reply that is ready exactly
    // at the deadline is too late.
    Task<Result<Message>> send(Message query, async::Instant deadline) override {
      world.asked.push_back(std::to_string(server) + " " + query.questions[0].to_text());
      if (world.delays.contains(server)) co_await async::sleep(world.delays.at(server));
      if (async::now() < deadline)
        if (auto reply = world.answer(server, query)) co_return *reply;
      co_await async::sleep_until(deadline);
      co_return std::unexpected(NetError::Kind::timeout);
    }
    // The connection does not admit to being dead, so silence is the one sign of it.
    bool is_closed() const override { return false; }
    World& world;
    int server;
  };

  Task<Result<std::shared_ptr<Connection>>> new_connection(NameServer server,
                                                           async::Instant) override {
    ++connections;
    co_await async::sleep(opening);
    co_return std::make_shared<Line>(*this, server.address.port);
  }

  // Also empties the list, so that the next check sees later queries alone.
  std::vector<std::string> take_asked() { return std::exchange(asked, {}); }

  Answer answer;
  std::map<int, async::Duration> delays;  // by server
  // Part of the times expected below: the first query to a server takes 10ms longer than those
  // that reuse its connection.
  async::Duration opening = 10ms;         // a connection
  std::vector<std::string> asked;
  int connections = 0;
};

std::shared_ptr<World> world_of(World::Answer answer) { return std::make_shared<World>(answer); }

// The servers differ in their port alone, which `World` takes as their number.
ResolverConfig servers(int count, bool trusted = true) {
  ResolverConfig config;
  for (int port = 1; port <= count; ++port)
    config.servers.push_back(
        {.address = {{}, static_cast<std::uint16_t>(port)}, .trust_negative_answers = trusted});
  return config;
}

// With room for two, "A." finds the entry of "a." and makes it the more recently used, so "c."
// pushes out "b.". After 59 of its 60 seconds "a." has a TTL of 1, and one second later it is
// asked for anew.
ASYNC_TEST(Resolver, CountsDownWhatItCachesAndDropsTheLeastUsed) {
  auto world = world_of([](int, auto& query) { return reply_with(query, found_address, 60); });
  Resolver resolver(servers(1), {.cache_size = 2}, world);
  for (auto [text, is_known] : {std::pair("a.", false), {"b.", false}, {"A.", true}, {"c.", false}})
    EXPECT_EQ((co_await resolver.lookup(name(text), A)).value().from_memory, is_known) << text;
  EXPECT_THAT(world->take_asked(), ElementsAre("1 a. A", "1 b. A", "1 c. A"));

  co_await async::sleep(59s);
  EXPECT_EQ((co_await resolver.lookup(name("a."), A)).value().answers.at(0).ttl, 1u);
  CO_ASSERT(co_await resolver.lookup(name("b."), A));
  co_await async::sleep(1s);
  EXPECT_EQ((co_await resolver.lookup(name("a."), A)).value().answers.at(0).ttl, 60u);
  EXPECT_THAT(world->take_asked(), ElementsAre("1 b. A", "1 a. A"));
}

// The lookups happen at 0, 9 and 10 seconds. The negative answer is still known at 9 and gone at
// 10, its limit, while SERVFAIL is asked for each time.
ASYNC_TEST(Resolver, KeepsNegativeAnswersUpToItsLimitAndFailuresNever) {
  auto world = world_of([](int, const Message& query) {
    bool broken = query.questions[0].name == name("broken.");
    return negative_reply(query, broken ? ResponseCode::ServFail : ResponseCode::NxDomain);
  });
  Resolver resolver(servers(1), {.negative_max_ttl = 10s}, world);
  for (auto pause : {9s, 1s, 0s}) {
    const auto gone = co_await resolver.lookup(name("gone."), A);
    EXPECT_EQ(gone.error().no_records()->from_memory, pause == 1s);
    EXPECT_FALSE(co_await resolver.lookup(name("broken."), A));
    co_await async::sleep(pause);
  }
  EXPECT_THAT(world->asked,
              ElementsAre("1 gone. A", "1 broken. A", "1 broken. A", "1 gone. A", "1 broken. A"));
}

// The alias and its end come in separate responses, and the alias's 5 seconds limit the whole. The
// unrelated address must not get into the result of `lookup_ip`.
ASYNC_TEST(Resolver, FollowsAliasesAcrossAnswersButNotInCircles) {
  auto world = world_of([](int, const Message& query) {
    const dns::Name& asked = query.questions[0].name;
    if (asked == name("end.")) return reply_with(query, found_address);
    Message reply = query.reply();
    auto target = asked == name("start.") ? "end." : asked == name("ping.") ? "pong." : "ping.";
    reply.answers = {Record::of_target(asked, CNAME, 5, name(target)),
                     Record::of_address(name("unrelated."), 60, {10, 0, 0, 1})};
    return reply;
  });
  Resolver resolver(servers(1), {}, world);
  EXPECT_EQ((co_await resolver.lookup(name("start."), A)).value().valid_until, async::after(5s));
  EXPECT_THAT((co_await resolver.lookup_ip("start.")).value(), ElementsAre(found_address));
  EXPECT_EQ((co_await resolver.lookup(name("ping."), A)).error().to_text(), "CNAME chain too long");
}

ASYNC_TEST(Resolver, KeepsANegativeAnswerNoLongerThanTheAliasThatLedToIt) {
  for (const bool in_one_response : {true, false}) {
    auto world = world_of([=](int, const Message& query) {
      Message reply = negative_reply(query, ResponseCode::NoError);
      if (query.questions[0].name == name("end.")) return reply;
      reply.answers = {Record::of_target(name("start."), CNAME, 5, name("end."))};
      // Without a SOA record the response says nothing about end., so the resolver has to ask for
      // that name itself. In the other case one response settles both.
      if (!in_one_response) reply.authorities.clear();
      return reply;
    });
    Resolver resolver(servers(1), {}, world);
    auto found = co_await resolver.lookup(name("start."), A);
    CO_ASSERT(!found && found.error().no_records());
    EXPECT_EQ(found.error().to_text(), "no records found for start. A");
    world->asked.clear();
    co_await async::sleep(5s);
    EXPECT_FALSE(co_await resolver.lookup(name("start."), A));
    EXPECT_THAT(world->asked, testing::Contains("1 start. A"));
  }
}

// "lp" and the reverse lookup are answered by the hosts table, so the first query noted is for
// x.a. The unreadable hosts line and the comments are passed over: no "c" is searched.
ASYNC_TEST(Resolver, TriesHostsThenTheSearchListByTheNumberOfDots) {
  auto world = world_of([](int, auto& query) { return query.reply(ResponseCode::NxDomain); });
  auto config = SystemConfig::parse("nameserver 192.0.2.1\nsearch a b # c\n").config;
  config.hosts = std::make_shared<Hosts>(Hosts::parse("bad line\n192.0.2.1\tPrinter lp # x\n"));
  Resolver resolver(config, {}, world);

  EXPECT_THAT((co_await resolver.lookup_ip("lp")).value(), ElementsAre(found_address));
  EXPECT_THAT((co_await resolver.reverse_lookup(found_address)).value(),
              ElementsAre(name("printer.")));
  for (auto text : {"x", "x.y", "z."}) EXPECT_FALSE(co_await resolver.lookup(name(text), A));
  EXPECT_THAT(world->asked, ElementsAre("53 x.a. A", "53 x.b. A", "53 x. A", "53 x.y. A",
                                        "53 x.y.a. A", "53 x.y.b. A", "53 z. A"));
}

ASYNC_TEST(Resolver, AsksAgainWithoutEdnsWhereThatIsNotUnderstood) {
  auto world = world_of([](int, const Message& query) {
    return query.edns ? query.reply(ResponseCode::FormErr) : reply_with(query, found_address);
  });
  EXPECT_TRUE(co_await Resolver(servers(1), {}, world).lookup(name("a."), A));
}

// The first lookup spends its 4s on server 1, whose delay rises from 500ms to 2 * 500ms + 1s = 2s.
// So "b." starts with server 2, which refuses and gets the same penalty, and then reaches server
// 3. That one now counts as fastest and gets "c." directly.
ASYNC_TEST(ServerPool, LeavesASilentServerForOneThatAnswers) {
  auto world = world_of([](int server, const Message& query) -> std::optional<Message> {
    if (server == 1) return std::nullopt;
    return server == 2 ? query.reply(ResponseCode::Refused) : reply_with(query, found_address);
  });
  Resolver resolver(servers(3), {.timeout = 4s, .retries = 0, .parallel_servers = 1}, world);
  auto start = async::now();
  EXPECT_EQ((co_await resolver.lookup(name("a."), A)).error().kind(), NetError::Kind::timeout);
  EXPECT_EQ(async::now() - start, 4s);
  for (auto text : {"b.", "c."}) EXPECT_TRUE(co_await resolver.lookup(name(text), A));
  EXPECT_THAT(world->asked, ElementsAre("1 a. A", "2 b. A", "3 b. A", "3 c. A"));
}

ASYNC_TEST(ServerPool, AsksTheNextServerSoonUnlessOnlyTheNameIsSlow) {
  auto world = world_of([](int server, const Message& query) -> std::optional<Message> {
    if (server < 3 || query.questions[0].name == name("slow.")) return std::nullopt;
    return reply_with(query, found_address);
  });
  Resolver resolver(servers(4),
                    {.timeout = 4s, .retries = 0, .parallel_servers = 1, .next_server_after = 1s},
                    world);
  auto start = async::now();
  EXPECT_TRUE(co_await resolver.lookup(name("a."), A));
  // Servers 1 and 2 are each given 1s before the next is asked, and server 3 needs 10ms to
  // connect.
  EXPECT_EQ(async::now() - start, 2010ms);
  EXPECT_THAT(world->take_asked(), ElementsAre("1 a. A", "2 a. A", "3 a. A"));

  auto slow = async::spawn("slow", resolver.lookup(name("slow."), A));
  // An answer every 900ms shows, at each 1s check of the slow query, that server 3 is alive, so
  // server 4 is not asked.
  for (auto text : {"b.", "c.", "d.", "e."}) {
    EXPECT_TRUE(co_await resolver.lookup(name(text), A));
    co_await async::sleep(900ms);
  }
  EXPECT_THAT(world->asked,
              testing::UnorderedElementsAre("3 slow. A", "3 b. A", "3 c. A", "3 d. A", "3 e. A"));
}

ASYNC_TEST(ServerPool, GoesPastANegativeAnswerOnlyIfItIsNotTrusted) {
  auto world = world_of([](int server, const Message& query) {
    return server == 1 ? query.reply(ResponseCode::NxDomain) : reply_with(query, found_address);
  });
  for (bool trusted : {true, false}) {
    // A new resolver for each case, as the cache of the first would answer for the second.
    Resolver resolver(servers(2, trusted), {.parallel_servers = 1}, world);
    EXPECT_NE((co_await resolver.lookup(name("a."), A)).has_value(), trusted);
  }
  EXPECT_EQ((co_await Resolver({}, {}, world).lookup(name("a."), A)).error().kind(),
            NetError::Kind::no_connections);
}

Task<async::Duration> time_of_answer(Resolver resolver, dns::RecordType type, ResponseCode code) {
  auto start = async::now();
  auto found = co_await resolver.lookup(name("printer."), type);
  EXPECT_EQ(found ? ResponseCode::NoError : found.error().response_code(), code);
  co_return async::now() - start;
}

// The first server is quick and knows no private names.
ASYNC_TEST(ServerPool, GivesSlowerServersAMomentToKnowBetter) {
  bool second_works = true;
  auto world = world_of([&](int server, const Message& query) -> std::optional<Message> {
    if (server == 1) return query.reply(ResponseCode::NxDomain);
    if (!second_works) return std::nullopt;
    if (query.questions[0].type == AAAA) return query.reply();  // the name exists
    return reply_with(query, found_address);
  });
  world->delays = {{2, 200ms}};
  // Without a cache, each lookup has to reach the servers, and its time can be measured.
  Resolver resolver(servers(2, false), {.retries = 0, .cache_size = 0}, world);
  auto time_of = [&](dns::RecordType type, ResponseCode code) {
    return time_of_answer(resolver, type, code);
  };
  // Server 2 takes 10ms to connect and 200ms to answer. For AAAA it has no records but knows the
  // name, which outweighs the NXDOMAIN of server 1.
  EXPECT_EQ(co_await time_of(A, ResponseCode::NoError), 210ms);
  EXPECT_EQ(co_await time_of(AAAA, ResponseCode::NoError), 200ms);

  // A dead one costs every name that does not exist a moment, and soon only one in a while.
  second_works = false;
  // The first vain wait ends at 0.5s, counted from here, and puts off the next until 10.5s. The
  // lookups at 4.5s therefore take the negative answer at once. The one at 14.5s waits again,
  // until 15s.
  for (auto [pause, expected] : {std::pair(0s, 500ms), {4s, 0ms}, {0s, 0ms}, {10s, 500ms}}) {
    co_await async::sleep(pause);
    EXPECT_EQ(co_await time_of(A, ResponseCode::NxDomain), expected);
  }
  second_works = true;
  // Brings the clock to 25s, just when the next wait is due, so the server is heard again.
  co_await async::sleep(10s);
  EXPECT_EQ(co_await time_of(A, ResponseCode::NoError), 200ms);
}

ASYNC_TEST(ServerPool, SharesAConnectionUntilItFallsSilent) {
  auto world = world_of([](int, const Message& query) -> std::optional<Message> {
    if (query.questions[0].name == name("silent.")) return std::nullopt;
    return reply_with(query, found_address);
  });
  Resolver resolver(servers(1), {.retries = 0}, world);
  // A slow name says nothing about a connection that answers others meanwhile.
  co_await async::join(resolver.lookup(name("silent."), A), resolver.lookup(name("a."), A));
  // This time nothing else is answered on the connection, so it is given up. The count rises when
  // "b." needs a new one.
  EXPECT_FALSE(co_await resolver.lookup(name("silent."), A));
  EXPECT_EQ(world->connections, 1);
  EXPECT_TRUE(co_await resolver.lookup(name("b."), A));
  EXPECT_EQ(world->connections, 2);
}

// On a very slow network, the query that has opened a connection gets no response in time.
ASYNC_TEST(ServerPool, KeepsAConnectionThatHasTakenLongToOpen) {
  auto world = world_of([](int, auto& query) { return reply_with(query, found_address); });
  // Opening and answering take 3s + 1.5s, more than the timeout of 4s. The second lookup finds the
  // connection open and needs 1.5s.
  world->opening = 3s;
  world->delays = {{1, 1500ms}};
  Resolver resolver(servers(1), {.timeout = 4s, .retries = 0}, world);
  EXPECT_FALSE(co_await resolver.lookup(name("a."), A));
  EXPECT_TRUE(co_await resolver.lookup(name("a."), A));
  EXPECT_EQ(world->connections, 1);
}

// Unusable lines are skipped and a carriage return does no harm. The timeout of 99 is cut to 30
// seconds, and one attempt means no retries.
TEST(SystemConfig, ReadsServersAndOptions) {
  auto [config, options] = SystemConfig::parse(
      "; comment\nnameserver fe80::1%4\nnameserver nonsense\ndomain lan\r\n"
      "options rotate ndots:2 timeout:99 attempts:1\n");
  ASSERT_EQ(config.servers.size(), 1u);
  EXPECT_EQ(config.servers[0].address.to_text(), "[fe80::1%4]:53");
  EXPECT_EQ(config.domain, name("lan."));
  EXPECT_EQ(std::tuple(options.ndots, options.timeout, options.retries), std::tuple(2u, 30s, 0u));
}

}  // namespace
}  // namespace dns_resolver
