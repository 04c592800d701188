/*
 * Runs the reporting task against a simulated edge and checks when reports arrive, what they hold,
 * what is published and logged, and how failures are handled. A shared fixture scripts the edge's
 * answers and notes the second at which each report came, so most tests come down to comparing a
 * list of times. The sleeps end some seconds past the last expected report, which keeps the next
 * one out of the list. The pace and the summary of a connection are also tested on their own,
 * without an edge.
 */
#include "h3_tun/tunnel_stats.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "events/capture.h"
#include "exolane_vayl_client/stats.h"
#include "h3_tun/dialer.h"
#include "h3_tun/report_cadence.h"
#include "masque_testing/device.h"

namespace h3_tun {
namespace {

using namespace std::literals;
using namespace masque_testing;
using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

BareEdge::Answer asking_for(async::Duration interval) {
  std::string body = record::to_json(exolane_vayl_client::StatsResponse{
      .interval = interval, .stats = {.common = {.rtt_us = 77}}});
  // Position 1 is just behind the opening brace, so the body gains a leading field that
  // StatsResponse does not know. It has to turn up among the extra fields of the log line.
  return {.body = body.insert(1, R"("colo":"sjc",)")};
}

// The edge gives these answers to reports, and then the last one again and again.
struct Reporting : Link {
  explicit Reporting(std::vector<BareEdge::Answer> answers) : Link(h3_tun::dialer()) {
    edge->answer = [this, answers](const BareEdge::Request& request) {
      // Requests without a body, such as the one that opens the tunnel, are no reports: they get
      // the default answer and are not counted.
      if (request.body.empty()) return BareEdge::Answer();
      seconds.push_back((async::now() - start) / 1s);
      // The time is pushed first, so the first report has size 1 and takes index 0. With two
      // answers, the fifth report takes min(5, 2) - 1 = 1, the last one. The list of answers must
      // not be empty.
      return answers[std::min(seconds.size(), answers.size()) - 1];
    };
  }

  const async::Instant start = async::now();
  std::vector<std::int64_t> seconds;  // at which reports came
};

ASYNC_TEST(TunnelStats, AreExchangedPublishedAndLogged) {
  events::Capture log("vayl-connection-stats");
  Reporting link({asking_for(30s)});
  std::vector<vayl_stats::MasqueTunnelStats> published;
  link.attempt.settings.on_masque_stats = [&](auto message) { published.push_back(message.stats); };
  CO_ASSERT(co_await link.connect() == "connected");
  co_await async::sleep(5s);
  EXPECT_TRUE(co_await send_packets(&link.tunnel(), {"one", "two"}));
  co_await async::sleep(60s);

  // The first report comes at once, the others at the 30 seconds asked for. The test has slept 65
  // seconds in all, so the one due at 90 is not reached.
  EXPECT_THAT(link.seconds, ElementsAre(0, 30, 60));
  const BareEdge::Request& report = link.edge->requests.back();
  EXPECT_THAT(report.fields,
              ElementsAre(":method: POST", ":scheme: http", ":authority: access.quorvane.example",
                          ":path: /h3-stats"));
  auto sent = record::from_json<exolane_vayl_client::StatsRequest>(report.body).value().stats;
  EXPECT_GT(sent.common.bytes_sent, 1200u);
  // The third message and the third report come from the same snapshot of the socket, so their
  // values must be equal, not merely close.
  EXPECT_EQ(published.at(2).upstream.bytes_sent, sent.common.bytes_sent);
  EXPECT_EQ(published.at(2).downstream.rtt_us, 77);
  EXPECT_THAT(log.lines().back(),
              AllOf(HasSubstr("edge_rtt_us=77"), HasSubstr("client_startup_exit_bandwith="),
                    HasSubstr("client_tunnel_packets_sent=2"), HasSubstr("sjc")));
}

ASYNC_TEST(TunnelStats, GoOnAfterAnswersThatAreOfNoUse) {
  events::Capture log("h3_tun");
  // Valid JSON followed by 70,000 spaces. Its interval of 1 second must not take effect, as the
  // unchanged pace below shows.
  BareEdge::Answer endless = asking_for(1s);
  endless.body += std::string(70'000, ' ');
  Reporting link({asking_for(10s),
                  {503},
                  {204},
                  endless,
                  asking_for(1ns),
                  asking_for(async::Duration::max())});
  CO_ASSERT(co_await link.connect() == "connected");
  co_await async::sleep(65s);
  // The 10 seconds from the first answer outlast each later one: the failures set no interval, and
  // neither 1ns nor the largest duration is taken over.
  EXPECT_THAT(link.seconds, ElementsAre(0, 10, 20, 30, 40, 50, 60));
  for (auto why : {"BadStatus(503)", "SerializeError(", "StatsResponseError("})
    EXPECT_THAT(log.lines(), Contains(HasSubstr(why)));
}

ASYNC_TEST(TunnelStats, AreOnlyLoggedOnceTheEdgeHasRefusedTheirForm) {
  for (int status : {413, 422}) {
    events::Capture log("vayl-connection-stats");
    Reporting link({asking_for(10s), {status}});
    CO_ASSERT(co_await link.connect() == "connected");
    co_await async::sleep(35s);
    EXPECT_THAT(link.seconds, ElementsAre(0, 10));
    // Lines appear at 0, 10, 20 and 30 seconds. Only the first two rounds sent a report; each
    // later line repeats the 77 from the first answer.
    EXPECT_THAT(log.lines(), Contains(HasSubstr("edge_rtt_us=77")).Times(4));
  }
}

ASYNC_TEST(TunnelStats, CloseAConnectionWhoseEdgeNoLongerAnswers) {
  // The opening request still succeeds, because the fixture gives it the default answer. Only the
  // reports meet status 0.
  Reporting link({{.status = 0}});
  CO_ASSERT(co_await link.connect() == "connected");
  co_await link.at_edge.failure();
  // The first report leaves at second 0, so the connection closes when its time limit of 15
  // seconds has passed.
  EXPECT_EQ((async::now() - link.start) / 1s, 15);
  EXPECT_EQ(link.edge->farewell, "app 0 h3-stats request timed out");
}

ASYNC_TEST(TunnelStats, ComeEachSecondWhileThatIsAskedFor) {
  Reporting link({asking_for(120s), asking_for(20s)});
  CO_ASSERT(co_await link.connect() == "connected");
  co_await async::sleep(10s);
  link.tunnel().enable_frequent_connection_stats();
  co_await async::sleep(3500ms);
  link.tunnel().disable_frequent_connection_stats();
  co_await async::sleep(25s);
  // The switch at 10 replaces the wait of 120 seconds with steps of one. The answer at 11 asks for
  // 20 seconds, which has no effect while frequent mode lasts. After the switch back at 13.5 the
  // wait counts from the last report: 13 + 20 = 33.
  EXPECT_THAT(link.seconds, ElementsAre(0, 11, 12, 13, 33));
}

ASYNC_TEST(ReportCadence, IsFrequentForAnHourAfterTheLastRequestHoweverSlowTheReports) {
  ReportCadence cadence;
  cadence.start_frequent();
  co_await async::sleep(10min);
  // The second request restarts the hour, so `start` is taken here and not at the first one.
  cadence.start_frequent();
  const async::Instant start = async::now();
  while (async::now() < start + 1h) {
    co_await cadence.tick();
    co_await async::sleep(3s);
  }
  const async::Instant end = async::now();
  // The first tick comes after 1 second. Each round then ends 3 seconds after its tick, and the
  // next tick is already overdue and comes at once, so rounds end at 4, 7 and so on up to 3601.
  EXPECT_EQ(end - start, 1h + 1s);
  co_await cadence.tick();
  // No edge has set a period here, so the cadence falls back to 120 seconds.
  EXPECT_EQ(async::now() - end, 120s);
}

TEST(ConnectionStats, RoundLatencyUpAndKnowNoLossWithoutTraffic) {
  EXPECT_EQ(connection_stats_of({.rtt_us = 12'345}).estimated_latency_ms, 13u);
  EXPECT_EQ(connection_stats_of({.rtt_us = 12'000}).estimated_latency_ms, 12u);
  EXPECT_EQ(connection_stats_of({.rtt_us = INT64_MAX}).estimated_latency_ms, std::nullopt);
  EXPECT_EQ(connection_stats_of({}).estimated_loss, 0.0f);
  EXPECT_EQ(
      connection_stats_of({.bytes_sent = 30, .bytes_recvd = 10, .bytes_lost = 10}).estimated_loss,
      0.25f);
}

}  // namespace
}  // namespace h3_tun
