/*
 * Checks how this module rates, reads and words its data, with values given by hand or as JSON in
 * the daemon's form. The same sample JSON is first read field by field and later turned into a
 * whole path. Expected strings are in English, so they pin down the wording and the rounding
 * together.
 */
#include <gmock/gmock.h>

#include "connection_quality/connection_path.h"
#include "connection_quality/dex_data.h"
#include "connection_quality/health.h"
#include "connection_quality/speed_tests.h"
#include "connection_quality/traffic.h"

namespace connection_quality {
namespace {

using std::chrono::seconds;
using testing::ElementsAre;

const Texts& t = texts::english();

TEST(Health, HasLimits) {
  // The two limits lie on different sides: 150 ms is still ok, while 250 ms is already down.
  EXPECT_EQ(latency_health(150), Health::ok);
  EXPECT_EQ(latency_health(150.1), Health::degraded);
  EXPECT_EQ(latency_health(250), Health::down);
  // A latency that was not measured is neither good nor bad.
  EXPECT_EQ(latency_health({}), Health::info);
  EXPECT_EQ(health_of(wifi_strength(-60)), Health::ok);
  EXPECT_EQ(health_of(wifi_strength(-71)), Health::down);
}

TEST(Health, ForgivesOneTickInTwenty) {
  // Without rated ticks there is no verdict at all, rather than a good one.
  EXPECT_EQ(overall_health({}), std::nullopt);
  EXPECT_EQ(overall_health({.ok = 95, .down = 5, .rated = 100}), Health::ok);
  // Of 100 ticks 6 are not ok, one more than the 5 that are forgiven. Only 5 of them are down, so
  // the verdict is degraded; with 6 down in the next line it is down.
  EXPECT_EQ(overall_health({.ok = 94, .down = 5, .rated = 100}), Health::degraded);
  EXPECT_EQ(overall_health({.ok = 94, .down = 6, .rated = 100}), Health::down);
}

TEST(HealthHistory, ReachesBackToTheBeginningInFewEntries) {
  HealthHistory history;
  history.add(Health::down);
  for (int tick = 1; tick < 601; ++tick) history.add(Health::ok);
  // 601 ticks are held in 301 entries, so an entry comes to stand for more than one tick. The
  // single down at the start survives the merging, as the worse health is kept.
  EXPECT_EQ(history.entries().size(), 301u);
  EXPECT_EQ(history.entries().front(), Health::down);
  history.add(Health::degraded);
  EXPECT_EQ(history.entries().size(), 301u);
  history.add(Health::ok);
  // The ok that was added last does not hide the degraded before it.
  EXPECT_EQ(history.entries().back(), Health::degraded);
}

TEST(TrafficMeter, KeepsARateBetweenTheDaemonsReadings) {
  TrafficMeter meter;
  const async::Instant begin{};
  // A first reading has nothing to be compared with, so there is no rate yet.
  EXPECT_EQ(meter.measure(1000, 0, begin).receive, 0);
  // 2000 more bytes in 2 seconds.
  EXPECT_EQ(meter.measure(3000, 0, begin + seconds(2)).receive, 1000);
  // The total is unchanged for 4 seconds, which may only mean that the daemon has not read it
  // anew, so the rate stays. After 5 seconds, in the next line, it drops to 0.
  EXPECT_EQ(meter.measure(3000, 0, begin + seconds(6)).receive, 1000);
  EXPECT_EQ(meter.measure(3000, 0, begin + seconds(7)).receive, 0);
  // A total that falls must not give a negative rate. It becomes the new base, so the next line
  // measures 10 bytes in 2 seconds.
  EXPECT_EQ(meter.measure(10, 0, begin + seconds(8)).receive, 0);  // a new tunnel
  EXPECT_EQ(meter.measure(20, 0, begin + seconds(10)).receive, 5);
}

TEST(DnsWindow, SumsTheLastHalfMinute) {
  DnsWindow window;
  const async::Instant begin{};
  const auto told = [](double average, std::uint32_t total) {
    return vayl_ipc::DnsStats{.dns_proxy_enabled = true,
                              .avg_duration_millis = average,
                              .success = total,
                              .total = total};
  };
  window.add(told(10, 3), begin);
  window.add(told(0, 0), begin + seconds(2));
  const auto both = window.add(told(50, 1), begin + seconds(29));
  EXPECT_EQ(both->total, 4u);
  // The average is weighted by the number of queries: (10 × 3 + 50 × 1) / 4 = 20. A plain mean of
  // the readings would be wrong.
  EXPECT_EQ(both->avg_duration_millis, 20);
  // The 3 queries from the beginning are gone, while the one told at 29 seconds is still counted.
  EXPECT_EQ(window.add(told(0, 0), begin + seconds(90))->total, 1u);
  // When the daemon tells no statistics there is no sum either, whatever was told before.
  EXPECT_EQ(window.add({}, begin + seconds(91)), std::nullopt);
}

TEST(Formats, RoundAsPeopleDo) {
  // 5.25 is exact in binary and so a true tie, which goes up here; rounding half to even would
  // give 5.2.
  EXPECT_EQ(percent(5.25, t, 1), "5.3%");
  // Rounds to 10.0, and the zero after the point is not shown.
  EXPECT_EQ(percent(9.96, t, 1), "10%");
  EXPECT_EQ(percent({}, t), "–");
  // 12,345 bytes are 98,760 bits, or nearly 0.1 megabits.
  EXPECT_EQ(megabits(in_megabits(12'345), t), "0.1 Mb/s");
  EXPECT_EQ(megabits(in_megabits(2'000'000), t), "16 Mb/s");
  // With a single decimal this would read 0.1, so small values keep a second one.
  EXPECT_EQ(megabits(0.05, t), "0.05 Mb/s");
}

// ---- Experience tests ----

constexpr auto dex_data = R"([
  {"definition": {"test_id": "1", "name": "Wiki", "enabled": true, "interval": 300,
                  "data": {"kind": "http", "host": "https://wiki.example/start", "method": "GET"}},
   "result": {"type": "http", "data": {"request": {}, "response": {
       "type": "Response", "status_code": 499, "domain_lookup_start": 1, "domain_lookup_end": 6,
       "connect_start": 6, "secure_connection_start": 26, "request_start": 56, "response_start": 96,
       "response_end": 101}}},
   "last_run": "2026-03-05T12:00:00Z"},
  {"definition": {"test_id": "2", "name": "", "enabled": true,
                  "data": {"kind": "traceroute", "host": "wiki.example"}},
   "result": {"type": "traceroute", "data": {"status": "DestinationReached", "hops": [
       {"ttl": 1, "ip": "192.168.1.1", "name": null, "sent": 3, "rtts": [2, 3, 4]},
       {"ttl": 2, "ip": "100.64.0.1", "name": null, "sent": 3, "rtts": [12]},
       {"ttl": 3, "ip": "203.0.113.5", "name": "ae-1.core.example.net.", "sent": 3, "rtts": [70]}]}},
   "last_run": "2026-03-05T12:00:00Z"},
  {"definition": {"test_id": "3", "name": "Off", "enabled": false, "data": {"kind": "new"}},
   "result": null, "last_run": null},
  {"definition": {"test_id": "4", "name": "New", "enabled": true, "data": {"kind": "new"}},
   "result": {"type": "new", "data": 7}, "last_run": null}])";

TEST(DexTests, AreReadFromWhatTheDaemonTells) {
  const auto tests = read_dex_tests(dex_data);
  ASSERT_TRUE(tests) << tests.error();
  // Four entries are told, but the one that is switched off is left out.
  ASSERT_EQ(tests->size(), 3u);
  const DexTest &site = (*tests)[0], &trace = (*tests)[1], &unknown = (*tests)[2];
  // Differences between neighbouring times: 6 - 1, 26 - 6, 56 - 26, 96 - 56 and 101 - 96. Together
  // they make the 100 ms of the next check.
  EXPECT_EQ(site.http()->timing, (DexHttpTiming{5, 20, 30, 40, 5}));
  EXPECT_EQ(site.latency_ms(), 100);
  // An answer with status 499 still counts as passing.
  EXPECT_FALSE(site.is_failing());
  EXPECT_EQ(site.subtitle(*site.last_run + seconds(90), t), "wiki.example · 1 min ago");
  EXPECT_EQ(trace.name_or_unknown(t), "Unnamed test");
  EXPECT_EQ(trace.latency_ms(), 70);
  EXPECT_TRUE(trace.trace()->starts_on_local_network());
  // A kind and a result that this app does not know leave the test in the list, without a result.
  EXPECT_EQ(unknown.kind, DexTestKind::unknown);
  EXPECT_FALSE(unknown.has_result());
  // An incomplete entry makes the whole reading fail instead of being skipped.
  EXPECT_FALSE(read_dex_tests(R"([{"definition": {"test_id": "1", "name": ""}}])"));
}

TEST(DexTests, MayLackPartsOfATrace) {
  // The null hops make the prelude unreadable, which drops the prelude but keeps the trace. The
  // missing status reads as not reached, so a default result remains.
  const auto tests = read_dex_tests(
      R"([{"definition": {"test_id": "1", "name": "", "enabled": true},
           "result": {"type": "traceroute", "data": {"hops": [], "prelude_context": {"hops": null}}},
           "last_run": null}])");
  ASSERT_TRUE(tests) << tests.error();
  EXPECT_EQ(tests->front().result, decltype(DexTest::result)(DexTracerouteResult()));
}

// ---- The path ----

std::vector<std::string> described(const std::vector<PathNode>& path) {
  std::vector<std::string> lines;
  for (const PathNode& node : path) {
    const auto words = describe_node(node, {}, t);
    lines.push_back(words.title + " | " + words.value + " | " + words.detail);
  }
  return lines;
}

TEST(ConnectionPath, LeadsFromTheDeviceToItsApps) {
  auto tests = *read_dex_tests(dex_data);
  // described() passes the same default time as now, so every test ran "just now".
  for (auto& test : tests) test.last_run = timing::WallTime();
  const std::vector load = {
      SystemLoadSample{.cpu_percent = 20, .memory_percent = 81},
      SystemLoadSample{.cpu_percent = 30, .memory_percent = 50, .memory_total_gb = 15.6}};
  // The sample from the speed test is ignored, so the latency is (10 + 20) / 2 = 15. Loss grows
  // from 0.5 to 2, which makes the tunnel degraded although its latency is fine.
  DiagnosticsState connection{.samples = {{.latency_ms = 10, .loss_percent = 0.5},
                                          {.latency_ms = 900, .speed_test_running = true},
                                          {.latency_ms = 20, .loss_percent = 2}}};
  connection.stats.emplace().edge_info = {"AMS", "12"};
  connection.network = {.ipv4 = network_info::Interface{.kind = machine::WiFi{"Office"}}};

  const auto path = connection_path({connection, load, tests, vayl_ipc::OperationMode::Vayl});
  EXPECT_THAT(described(path),
              ElementsAre("This device | CPU 25% | Memory 50% of 16 GB",
                          "Wi-Fi (Office) | 3 ms | Router 192.168.1.1 · DEX trace \"Unnamed test\" "
                          "· just now",
                          "Internet provider | +67 ms | example.net · DEX trace \"Unnamed test\" · "
                          "just now",
                          "AMS data center | 15 ms | Tunnel round trip · 2% loss",
                          "Apps | 1/1 | DEX HTTP tests passing · median 100 ms"));
  std::vector<Health> health;
  for (const PathNode& node : path) health.push_back(node.health);
  EXPECT_THAT(health,
              ElementsAre(Health::ok, Health::ok, Health::degraded, Health::degraded, Health::ok));
}

TEST(ConnectionPath, HasNoStationBeforeTheOneBeforeIt) {
  const auto hop = [](const char* address, std::int64_t rtt) {
    return DexHop{.ip = ip::Address::from_text(address).value(), .sent = 1, .rtts = {rtt}};
  };
  const std::vector<DexTest> tests = {
      {.result = DexTracerouteResult{.hops = {hop("192.168.1.1", 9), hop("203.0.113.5", 4)}}}};
  // Without load samples there is no device station, so index 1 is the provider. 4 - 9 would be
  // negative and is shown as 0.
  EXPECT_EQ(described(connection_path({DiagnosticsState(), {}, tests, {}}))[1],
            "Internet provider | +0 ms | 203.0.113.5 · DEX trace \"Unnamed test\" · never run");
}

TEST(ConnectionPath, LeavesOutWhatIsNotKnown) {
  EXPECT_TRUE(connection_path({DiagnosticsState(), {}, {}, {}}).empty());
  // One empty sample without stats stands for a tunnel that is not connected, and a default
  // network has no primary interface.
  const DiagnosticsState offline{.samples = {{}}, .network = DiagnosticsNetwork()};
  EXPECT_THAT(described(connection_path({offline, {}, {}, {}})),
              ElementsAre("Local network | Offline | ", "Quorvane | Offline | "));
  // This mode uses no tunnel, so its station is missing rather than offline.
  EXPECT_THAT(described(connection_path({offline, {}, {}, vayl_ipc::OperationMode::DnsOverHttps})),
              ElementsAre("Local network | Offline | "));
}

// ---- Speed tests ----

TEST(SpeedTest, IsReadFromEachStateOfTheDaemon) {
  const auto read = [](const char* json) { return SpeedTestState::from_daemon_json(json); };
  EXPECT_EQ(*read(R"("None")"), SpeedTestState());
  EXPECT_EQ(read(R"({"InProgress": null})")->phase, SpeedTestPhase::running);
  EXPECT_EQ(*read(R"({"Failed": "x"})"), SpeedTestState::failed(SpeedTestDaemonFailure{"x"}));

  const auto running = read(
      R"({"InProgress": "{\"completed\": [{\"interface\": \"default\", \"output\": {\"status\": \"TestSuccess\", \"data\": {\"unloaded_latency_ms\": 0, \"jitter_ms\": 0, \"packet_loss_rate\": 1, \"download\": {\"throughput_bps\": 1, \"loaded_latency_ms\": 0, \"rpm\": 0}, \"upload\": {\"throughput_bps\": 0, \"loaded_latency_ms\": 0, \"rpm\": 0}}}}], \"interface\": \"tunnel\", \"current\": {\"running\": \"packet_loss\", \"goodput_bps\": 5000000, \"packet_loss_rate\": 0.004}}"})");
  ASSERT_TRUE(running) << running.error();
  // The test is told as a success with a loss rate of 1, and such a loss is read as not known
  // rather than as 100%.
  EXPECT_EQ(running->outside_tunnel->loss_percent, std::nullopt);
  EXPECT_TRUE(running->live->inside_tunnel);
  EXPECT_EQ(running->live->step, SpeedTestStep::packet_loss);
  // The daemon tells a fraction and the app keeps percent, so 0.004 becomes 0.4. Likewise
  // 5,000,000 bits per second become a sample of 5.
  EXPECT_EQ(running->live->loss_percent, 0.4);
  EXPECT_THAT(running->live->samples, ElementsAre(5));
  EXPECT_FALSE(read(
      R"({"InProgress": "{\"completed\": [], \"interface\": \"tunnel\", \"current\": {\"running\": \"jitter\"}}"})"));
}

TEST(SpeedTest, SaysWhatAConnectionIsGoodFor) {
  const auto uses = [](const SpeedTestPath& path) {
    std::vector<Health> fit;
    for (const SpeedTestUse use : speed_test_uses) fit.push_back(fitness(path, use));
    return fit;
  };
  SpeedTestPath path{.unloaded_latency_ms = 120, .jitter_ms = 20};
  path.download.mbps = 10;
  path.upload.mbps = 2;
  // The results follow the order of speed_test_uses, so a change to that list changes what is
  // expected here.
  EXPECT_THAT(uses(path), ElementsAre(Health::degraded, Health::degraded, Health::down));
  path = {.unloaded_latency_ms = 100, .jitter_ms = 30, .loss_percent = 1};
  path.download.mbps = 4;
  path.upload.mbps = 3;
  // The same path is fine for calls and unfit for streaming, as each use is judged by its own
  // limits.
  EXPECT_EQ(fitness(path, SpeedTestUse::video_calls), Health::ok);
  EXPECT_EQ(fitness(path, SpeedTestUse::streaming), Health::down);
}

}  // namespace
}  // namespace connection_quality
