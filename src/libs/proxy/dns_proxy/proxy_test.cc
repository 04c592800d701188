// What happens around the resolution of a query: rules, log, statistics and hook.

#include "dns_proxy/proxy.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "dns_testing/servers.h"
#include "events/capture.h"
#include "product/service_addresses.h"
#include "stats/recording.h"

namespace dns_proxy {
namespace {

using namespace std::chrono_literals;
using async::Task;
using dns::Message;
using dns::ResponseCode;
using dns_testing::name;
using testing::StartsWith;
using enum dns::RecordType;

Message query(std::string_view text, dns::RecordType type = A) {
  return Message::query({name(text), type});
}

Message answer(const Message& query) {
  if (query.questions[0].name == name("missing."))
    return dns_testing::negative_reply(query, ResponseCode::NxDomain);
  static std::atomic<std::uint8_t> answered = 0;
  return dns_testing::reply_with(query, {192, 0, 2, ++answered});
}

struct Bench {
  explicit Bench(AnswerHook hook = {})
      : proxy({.mode = settings::DnsMode::DnsOverTls,
               .primary =
                   dns_resolver::Resolver({.servers = {{upstream.address()}}}, {.timeout = 60s}),
               .fallback = {rules(), slot},
               .answer_hook = std::move(hook),
               .log_sender = sender}) {}

  static std::vector<FallbackRule> rules() {
    auto rules =
        build_fallback_rules({{name("Corp")}, {name("in-addr.arpa")}}, {{172, 16, 0, 2}}, nullptr);
    rules.push_back({name("blocked"), FallbackRule::ExplicitNxdomain{}});
    return rules;
  }

  // The log's line for it.
  Task<std::string> ask(Message request) {
    response = co_await proxy.handle_request(std::move(request));
    co_return (co_await log.receive()).value().to_text();
  }

  dns_testing::FakeServer upstream{answer};
  std::shared_ptr<DefaultClientSlot> slot = std::make_shared<DefaultClientSlot>();
  async::BroadcastSender<dns_log::DnsLogEntry> sender{8};
  async::BroadcastReceiver<dns_log::DnsLogEntry> log = sender.subscribe();
  DnsProxy proxy;
  Message response;
};

ASYNC_TEST_ON_THREADS(DnsProxy, AnswersItsOwnNamesBeforeAnyConfiguredDomain) {
  Bench bench;
  EXPECT_THAT(
      co_await bench.ask(query("Connectivity-Check.vayl-svc.", AAAA)),
      testing::ContainsRegex(R"(fixed \(stub\).*"::ffff:127.0.2.2".*"::ffff:127.0.2.3".*"::1")"));
  EXPECT_EQ(bench.response.answers.at(0).name.to_text(), "Connectivity-Check.vayl-svc.");
  EXPECT_EQ(bench.response.answers.at(0).ttl, 1u);

  for (auto reverse : {"3.2.0.127.in-addr.arpa.", "2.0.16.172.in-addr.arpa."}) {
    co_await bench.ask(query(reverse, PTR));
    EXPECT_EQ(bench.response.answers.at(0).target(), name(own_name));
  }
  for (const auto& other : {query(own_name, TXT), query("below.connectivity-check.vayl-svc.")})
    EXPECT_THAT(co_await bench.ask(other), StartsWith("via fixed (stub) NxDomain"));
  EXPECT_THAT(co_await bench.ask(query("a.blocked.")), StartsWith("via explicit (stub) NxDomain"));
  EXPECT_EQ(bench.upstream.queries(), 0);
}

ASYNC_TEST_ON_THREADS(DnsProxy, RefusesFallbackDomainsUntilTheNetworkHasServers) {
  Bench bench;
  EXPECT_THAT(co_await bench.ask(query("a.CORP.")), StartsWith("via default (disabled) (stub)"));
  EXPECT_EQ(bench.response.header.code, ResponseCode::Refused);

  dns_testing::FakeServer local(answer);
  auto [sender, receiver] = async::watch(FallbackServers());
  auto updater = async::spawn("updater", update_default_client(bench.slot, receiver, {}, nullptr));
  {
    auto last = std::move(sender);
    last.send({local.address(), {{127, 0, 2, 2}, 53}, {{0, 0, 0, 0, 0, 0xffff, 0x7f00, 1}, 53}});
  }
  co_await updater.wait();
  EXPECT_EQ((*co_await bench.slot->read())->servers, std::vector{local.address().address});
  EXPECT_THAT(co_await bench.ask(query("a.corp.")), StartsWith("via default (lookup) NoError"));
  EXPECT_EQ(bench.upstream.queries(), 0);
}

ASYNC_TEST_ON_THREADS(DnsProxy, TellsWhatWasAskedForToThePrivateLogAlone) {
  Bench bench;
  events::Capture log;
  for (const char* asked : {"illness.", "illness.blocked.", "illness.corp."})
    co_await bench.ask(query(asked));
  int told = 0;
  for (const std::string& line : log.lines()) {
    if (!line.contains("illness")) continue;
    EXPECT_THAT(line, testing::HasSubstr(" dns_log: "));
    ++told;
  }
  EXPECT_EQ(told, 3);
}

ASYNC_TEST_ON_THREADS(DnsProxy, CachesAllButDnssecQueriesAndTheConnectivityCheck) {
  Bench bench;
  Message raw = query("a.");
  raw.header.authentic_data = true;
  Message check = query(std::string(product::connectivity_check_host) + ".");
  for (const auto& [request, cached] :
       {std::pair{query("a."), true}, {raw, false}, {check, false}}) {
    co_await bench.ask(request);
    // Each answer of the upstream has a new address.
    auto first = bench.response.answers.at(0).address();
    bench.response = co_await bench.proxy.handle_request(request);
    EXPECT_EQ(bench.response.answers.at(0).address() == first, cached);
    EXPECT_EQ((co_await bench.log.receive()).value().from_memory, cached);
  }
}

ASYNC_TEST_ON_THREADS(DnsProxy, LogsAndCountsNegativeAnswers) {
  stats::Recording recording;
  Bench bench;
  Message two = query("a.");
  two.questions.push_back(two.questions[0]);
  EXPECT_EQ((co_await bench.proxy.handle_request(two)).header.code, ResponseCode::FormErr);
  EXPECT_TRUE(recording.recorder().export_statistics().statistics.empty());

  Message missing = query("missing.");
  EXPECT_THAT(co_await bench.ask(missing), StartsWith("via primary (lookup) NxDomain"));
  missing.header.authentic_data = true;
  EXPECT_THAT(co_await bench.ask(missing), StartsWith("via primary (raw) NxDomain"));
  EXPECT_EQ(bench.response.authorities.at(0).type, SOA);

  std::vector<std::string> counted;
  for (const auto& statistic : recording.recorder().export_statistics().statistics) {
    counted.push_back(statistic.name());
    for (const auto& label : statistic.labels()) counted.back() += " " + label.value;
  }
  EXPECT_THAT(counted, testing::UnorderedElementsAre("doh_avg_ms dns_proxy primary dot lookup",
                                                     "doh_avg_ms dns_proxy primary dot raw",
                                                     "doh_err_other dns_proxy primary dot lookup"));
}

Task<> route_slowly(std::optional<ip::Address> address, std::optional<ip::Address>* routed) {
  co_await async::sleep(10ms);
  *routed = address;
}

ASYNC_TEST_ON_THREADS(DnsProxy, AnswersOnlyAfterTheHooksTaskHasEnded) {
  std::optional<ip::Address> routed;
  Bench bench(
      [&](auto& result, auto&) { return route_slowly(result->answers.at(0).address(), &routed); });
  Message response = co_await bench.proxy.handle_request(query("a."));
  EXPECT_EQ(routed, response.answers.at(0).address().value());
}

ASYNC_TEST_ON_THREADS(DnsProxy, LetsAFallbackSpeakOnlyForTheNamesThatItIsAskedFor) {
  std::string believed;
  Bench bench([&](auto&, auto& speaks_for) -> std::optional<Task<>> {
    for (auto text : {"b.corp.", "1.0.0.10.in-addr.arpa.", "bank.example."})
      believed += speaks_for(name(text)) ? '1' : '0';
    return std::nullopt;
  });
  co_await bench.ask(query("a.corp."));
  EXPECT_EQ(std::exchange(believed, ""), "110");
  co_await bench.ask(query("a.example."));
  EXPECT_EQ(believed, "111");
}

}  // namespace
}  // namespace dns_proxy
