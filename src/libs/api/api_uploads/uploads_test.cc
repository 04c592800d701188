/*
 * Checks the uploads by the text of their JSON bodies and by the results of merging, cutting and
 * comparing them. Nothing is sent: a body comes straight from the request's endpoint. As most
 * bodies are compared as text, a change in the order, the spelling or the omission of keys makes
 * these tests fail.
 */
#include <gmock/gmock.h>

#include <cmath>

#include "api_uploads/aggregate_stats.h"
#include "api_uploads/device_state.h"
#include "api_uploads/reports.h"
#include "settings/global_configuration.h"

namespace api_uploads {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

// Works for requests with a JSON body; std::get throws for another kind of body and so fails the
// test. The text is copied because the endpoint is a temporary.
template <class R>
std::string body_of(const R& request) {
  return std::string(
      std::get<api_endpoints::JsonBody>(request.to_endpoint({}).body).text->reveal());
}

TEST(DeviceState, LeavesOutWhatIsNotKnown) {
  // This pointer is not const, so the test can change the settings later and the builder, which
  // shares them, sees the change.
  auto settings = std::make_shared<settings::GlobalConfiguration>();
  DeviceStateBuilder state{.settings = settings};
  EXPECT_THAT(
      body_of(state),
      HasSubstr(
          R"("handshake_latency_ms":null,"estimated_loss":null,"tunnel_type":"none","firewalls":{},"cpu_pct":0.0,)"));
  // The optional parts that follow the disk rates are all unset, so the body ends with the last
  // plain value of the system's load.
  EXPECT_THAT(body_of(state), EndsWith(R"("disk_write_bps":0})"));

  state.battery = machine::BatteryInfo{.battery_pct = 0.1f};
  state.interfaces = {{.name = "en0",
                       .type = WiFi{.network_ssid = "cafe"},
                       .device_ipv4 = IpInfo{ip::Address(10, 0, 0, 2), 24}},
                      {.name = "en1"}};
  // A snapshot full of zeros is still a known one, so its keys appear.
  state.tunnel_stats.emplace();
  // One override is enough to add the acceleration section, and it affects only the API endpoint.
  settings->override_api_endpoint = ip::Address(192, 0, 2, 1);
  const std::string body = body_of(state);
  EXPECT_THAT(
      body,
      HasSubstr(
          R"("battery_pct":0.1,"battery_charging":false,"interfaces":[{"name":"en0",)"
          R"("connection_type":"wifi","network_ssid":"cafe","network_sent_bps":0,"network_rcvd_bps":0,)"
          R"("device_ipv4":{"address":"10.0.0.2","netmask":"24"}},{"name":"en1","network_sent_bps":0,)"));
  EXPECT_THAT(body, HasSubstr(R"("tunnel_stats_window_ms":0,"tunnelStatsUpstream":{"rtt_us":0,)"));
  EXPECT_THAT(body,
              EndsWith(R"("global_acceleration":{"tunnel_endpoint_in_use":"anycast",)"
                       R"("api_endpoint_in_use":"global_acceleration","user_override":"auto"}})"));
}

// Covers three edge cases: NaN is written as null, since JSON has no such number; the last of two
// equal labels wins; and a missing component is replaced by "<unknown>".
TEST(Statistics, AreNamedAfterTheirComponent) {
  EXPECT_EQ(record::to_json(StatsPayload::from({
                stats::GaugeStat{"depth", {}, std::nan("")},
                stats::CounterStat{"sent", {{"a", "1"}, {"component", "api"}, {"a", "2"}}, 3},
            })),
            R"({"counters":[{"name":"api.sent","labels":{"a":"2"},"count":3}],"summaries":[],)"
            R"("gauges":[{"name":"<unknown>.depth","labels":{},"value":null}]})");
}

TEST(Statistics, AreCutIntoFullChunks) {
  // Gives the number of counters, summaries and gauges in each chunk, as text, for a limit of 25.
  auto sizes = [](std::size_t counters, std::size_t summaries, std::size_t gauges) {
    StatsPayload payload;
    payload.counters.resize(counters);
    payload.summaries.resize(summaries);
    payload.gauges.resize(gauges);
    std::vector<std::array<std::size_t, 3>> chunks;
    for (const auto& chunk : std::move(payload).chunk_by_size(25))
      chunks.push_back({chunk.counters.size(), chunk.summaries.size(), chunk.gauges.size()});
    return testing::PrintToString(chunks);
  };
  EXPECT_EQ(sizes(0, 0, 0), "{ { 0, 0, 0 } }");
  EXPECT_EQ(sizes(20, 0, 5), "{ { 20, 0, 5 } }");
  // The 56 entries make chunks of 25, 25 and 6. The second one takes the 5 counters left over, all
  // 10 summaries and the first 10 gauges; the other 6 gauges go to the third.
  EXPECT_EQ(sizes(30, 10, 16), "{ { 25, 0, 0 }, { 5, 10, 10 }, { 0, 0, 6 } }");
}

TEST(StructuredLogs, KeepTheirOrderInABatch) {
  EXPECT_EQ(body_of(*StructuredLogsRequest{{}, {1, 2}}.batch_with({{}, {3}})), "[1,2,3]");
}

TEST(CrashReports, AreTheSameByTheirEventsId) {
  // Only the event is set, so the ID alone decides the outcome.
  auto report = [](const char* id) { return CrashReport{.event = json::Object{{"event_id", id}}}; };
  EXPECT_TRUE(report("a").is_equivalent(report("a")));
  EXPECT_FALSE(report("a").is_equivalent(report("b")));
}

}  // namespace
}  // namespace api_uploads
