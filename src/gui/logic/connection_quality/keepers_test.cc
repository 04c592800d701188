/*
 * Runs the keepers against a daemon made of lambdas and checks what they publish and what they ask
 * for. World holds the fake calls together with the answers they read, so a test changes an
 * answer, sleeps past the next poll and then looks at the keeper's state. The sleeps are chosen to
 * end between two polls, since the expected counts depend on how many have happened. The
 * troubleshooting test also works on real files, in a home folder of its own.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "async/testing.h"
#include "connection_quality/report.h"
#include "connection_quality/troubleshooting_keeper.h"
#include "fs/temporary_file.h"
#include "ipc_manager/test_daemon.h"

namespace connection_quality {
namespace {

using ipc_manager::answer;
using ipc_manager::done;
using std::chrono::milliseconds;
using std::chrono::seconds;
using testing::ElementsAre;
using testing::HasSubstr;
using vayl_ipc::DiagnosticsCollection;
using vayl_stats::VaylStats;

// The lambdas capture this and FrequentStats refers to calls, so a World must stay where it was
// made and be declared before the keepers that use it. For the same reason frequent_stats comes
// after calls.
struct World {
  World() {
    // Reads stats at the time of the call, so a change in a test shows from the next poll on.
    calls.get_vayl_stats = [this] { return ++asked, answer<VaylStats>(stats); };
    calls.enable_frequent_connection_stats = [this] { return told.push_back("often"), done(); };
    calls.disable_frequent_connection_stats = [this] { return told.push_back("seldom"), done(); };
  }

  ipc_manager::DaemonCalls calls = ipc_manager::refusing_calls();
  VaylStats stats{.vayl_is_on = true, .estimated_latency_ms = 40, .estimated_loss = 0};
  int asked = 0;
  std::vector<std::string> told;
  FrequentStats frequent_stats{calls};
};

ASYNC_TEST(DiagnosticsKeeper, MeasuresOnlyWhileItIsStarted) {
  World world;
  {
    DiagnosticsKeeper keeper(world.calls, world.frequent_stats);
    co_await async::sleep(seconds(10));
    EXPECT_EQ(world.asked, 0);
    keeper.start();
    co_await async::sleep(seconds(9));
    // Polls at 0, 2, 4, 6 and 8 seconds after the start.
    EXPECT_EQ(world.asked, 5);
    keeper.pause();
    co_await async::sleep(seconds(60));
    EXPECT_EQ(world.asked, 5);
    EXPECT_EQ(keeper.state()->samples.size(), 5u);
    keeper.start();
    // The keeper is still started when its scope ends, so its destructor has to do the pausing.
    co_await async::sleep(seconds(1));
  }
  // The request to end the frequent statistics is a task of its own and needs a moment after the
  // keeper is gone.
  co_await async::sleep(seconds(1));
  EXPECT_THAT(world.told, ElementsAre("often", "seldom", "often", "seldom"));
}

ASYNC_TEST(DiagnosticsKeeper, HasEachTunnelMeasureOften) {
  World world;
  world.stats.vayl_is_on = false;
  DiagnosticsKeeper keeper(world.calls, world.frequent_stats);
  keeper.start();
  co_await async::sleep(seconds(3));
  world.stats.vayl_is_on = true;
  world.stats.time_since_handshake = 10;
  co_await async::sleep(seconds(10));
  // The first request comes from the start, which does not look for a tunnel. The second comes
  // from the first poll that finds one; the later polls see an unchanged age and do not ask.
  EXPECT_THAT(world.told, ElementsAre("often", "often"));
  world.stats.time_since_handshake = 1;  // connected anew between two measurements
  co_await async::sleep(seconds(10));
  EXPECT_THAT(world.told, ElementsAre("often", "often", "often"));
}

ASYNC_TEST(DiagnosticsKeeper, RatesALossOnlyWhileItGrows) {
  World world;
  DiagnosticsKeeper keeper(world.calls, world.frequent_stats);
  keeper.start();
  co_await async::sleep(seconds(1));
  // Set after the poll at 0 seconds. The poll at 2 sees the loss rise from 0% to 2% and rates it
  // degraded; the one at 4 sees the same loss and rates ok.
  world.stats.estimated_loss = 0.02F;
  co_await async::sleep(seconds(4));
  // Covers only the poll at 6 seconds, which gives a sample but no rating.
  keeper.set_speed_test_running(true);
  co_await async::sleep(seconds(2));
  keeper.set_speed_test_running(false);
  // The poll at 8 seconds finds no tunnel and adds info to the history.
  world.stats.vayl_is_on = false;
  co_await async::sleep(seconds(2));
  EXPECT_THAT(keeper.state()->health_history,
              ElementsAre(Health::ok, Health::degraded, Health::ok, Health::info));
  // The info entry is not among the rated ticks, so four entries give three rated.
  EXPECT_EQ(keeper.state()->ticks, (TickCounts{.ok = 2, .down = 0, .rated = 3}));
  EXPECT_EQ(keeper.state()->samples.size(), 5u);
}

ASYNC_TEST(SpeedTestKeeper, FollowsATestToItsEnd) {
  World world;
  std::string state = R"("None")";
  // Captured by reference: each assignment to state below changes what the daemon answers from
  // then on.
  world.calls.get_speed_test_results_json = [&] { return answer<std::string>(state); };
  world.calls.start_speed_test_json = [&] {
    // The inner object is itself JSON text within a string, hence the doubled escaping.
    state =
        R"({"InProgress": "{\"completed\": [], \"interface\": \"default\", \"current\": {\"running\": \"download\", \"goodput_bps\": 1000000}}"})";
    return answer<std::string>(state);
  };
  SpeedTestKeeper keeper(world.calls);
  co_await async::sleep(seconds(1));
  EXPECT_EQ(keeper.state()->phase, SpeedTestPhase::idle);
  keeper.run();
  co_await async::sleep(milliseconds(70'500));
  EXPECT_EQ(keeper.state()->live->samples.size(), 60u);
  state = R"({"Success": "{\"inside_tunnel\": null}"})";
  co_await async::sleep(seconds(1));
  EXPECT_EQ(keeper.state()->phase, SpeedTestPhase::done);
  EXPECT_TRUE(keeper.state()->finished_at);
  state = R"("None")";  // the daemon tells it once
  keeper.catch_up();    // when the page is opened again
  co_await async::sleep(seconds(1));
  // A "None" after the end must not wipe out the finished result.
  EXPECT_EQ(keeper.state()->phase, SpeedTestPhase::done);

  // The start puts the daemon back to "InProgress", and nothing ends the test this time, so the
  // keeper has to give up by itself.
  keeper.run();
  co_await async::sleep(seconds(301));
  EXPECT_EQ(*keeper.state(), SpeedTestState::failed(SpeedTestTimedOut()));
  keeper.run();
  co_await async::sleep(milliseconds(500));
  state = R"("None")";  // another daemon
  co_await async::sleep(seconds(1));
  // The same "None" that is harmless after a finished test is a failure while one is running.
  EXPECT_EQ(*keeper.state(), SpeedTestState::failed(SpeedTestUnreachable()));
}

// The user's files go into a folder of the test's.
struct Home {
  // The path is ready here although it is declared below, because members are initialised before
  // the constructor's body runs.
  Home() { ::setenv("HOME", path.c_str(), 1); }
  ~Home() { std::filesystem::remove_all(path); }
  // The process id keeps test processes that run at the same time out of each other's folder.
  std::filesystem::path path =
      std::filesystem::temp_directory_path() / ("home-" + std::to_string(::getpid()));
};

ASYNC_TEST_ON_THREADS(TroubleshootingKeeper, PutsTheArchiveWhereTheUserFindsIt) {
  Home home;
  std::filesystem::create_directories(home.path / "Desktop");
  auto archive = fs::TemporaryFile::create(home.path).value();
  archive.file().write_all("archive").value();

  World world;
  vayl_ipc::DiagnosticsCollectionStatus status;
  world.calls.get_diagnostics_collection = [&] {
    return answer<vayl_ipc::DiagnosticsCollectionStatus>(status);
  };
  world.calls.start_diagnostics_collection = [&](DiagnosticsCollection kind) {
    // The start answers that it is collecting, while the status for later queries is already
    // saved. The keeper therefore has to ask again to learn the path.
    const vayl_ipc::DiagnosticsCollectionStatus begun{vayl_ipc::Collecting{kind}, {}};
    status = {vayl_ipc::Saved{archive.path()}, 0};
    return answer<vayl_ipc::DiagnosticsCollectionStatus>(begun);
  };
  TroubleshootingKeeper keeper(world.calls);
  std::vector<CollectionResult> results;
  auto following = keeper.results().follow([&](auto& result) { results.push_back(result); });
  keeper.collect(DiagnosticsCollection::Standard);
  keeper.collect(DiagnosticsCollection::CaptivePortal);
  while (results.size() < 2) co_await async::sleep(milliseconds(10));
  // The second collect() is turned away at once, so its result arrives before that of the first,
  // which still has to fetch the archive.
  EXPECT_EQ(results[0].outcome, VaylDiagOutcome::already_running);
  EXPECT_EQ(results[1].outcome, VaylDiagOutcome::saved);
  EXPECT_THAT(results[1].path, HasSubstr("/Desktop/vayl-debugging-info-"));
  EXPECT_EQ(std::filesystem::file_size(results[1].path), 7u);
  EXPECT_EQ(*keeper.running(), std::nullopt);

  archive = fs::TemporaryFile::create("/tmp").value();
  // The daemon now names a file that no longer exists, so there is nothing to bring to the user.
  std::filesystem::remove(archive.path());
  keeper.collect(DiagnosticsCollection::Standard);
  while (results.size() < 3) co_await async::sleep(milliseconds(10));
  EXPECT_EQ(results[2].outcome, VaylDiagOutcome::failed);
}

TEST(CoverageText, NamesTheLargestWholeUnit) {
  using std::chrono::hours;
  using std::chrono::minutes;
  const auto& t = texts::english();
  EXPECT_EQ(coverage_text(seconds(30), t), "Covers less than a minute.");
  // Units are cut, not rounded: 90 minutes are one hour, and 50 hours are two days.
  EXPECT_EQ(coverage_text(minutes(90), t), "Covers the last 1 hour.");
  EXPECT_EQ(coverage_text(hours(47), t), "Covers the last 47 hours.");
  EXPECT_EQ(coverage_text(hours(50), t), "Covers the last 2 days.");
}

ASYNC_TEST(ConnectionReport, TellsWhatThePageShows) {
  World world;
  world.calls.get_speed_test_results_json = [] {
    return answer<std::string>(
        R"({"Success": "{\"outside_tunnel\": {\"unloaded_latency_ms\": 12, \"jitter_ms\": 1.25, \"packet_loss_rate\": 0, \"download\": {\"throughput_bps\": 94000000, \"loaded_latency_ms\": 30, \"rpm\": 900}, \"upload\": {\"throughput_bps\": 21000000, \"loaded_latency_ms\": 41, \"rpm\": 900}}}"})");
  };
  world.calls.get_system_load = [] {
    return answer<api_wire::SystemLoadFfi>(
        api_wire::SystemLoadFfi{.cpu_pct = 0.25F,
                                .cpu_pct_by_app = {{"make", 0.5F}},
                                .disk_used_pct = 0.5F,
                                .battery = {{0.8F, 12, true}}});
  };
  SpeedTestKeeper speed_test(world.calls);
  // No test is run here: the constructor has the keeper catch up, which fetches the finished
  // result from the daemon.
  Diagnostics diagnostics(world.calls, world.frequent_stats, speed_test);
  diagnostics.start();
  co_await async::sleep(milliseconds(1));
  const std::string report = connection_report(
      {diagnostics, home::TunnelConnectionState(daemon_status::Connected()), {}, {}, {}},
      timing::WallTime(milliseconds(5)));
  // Starts at the seconds because the hour before them depends on the machine's time zone. Five
  // milliseconds after the epoch are written as 00.005.
  EXPECT_THAT(report, HasSubstr("00.005\nStatus: Connected\nTunnel: "));
  EXPECT_THAT(report, HasSubstr(" via ? · 40 ms · 0.00% loss\n\nPath:\n"));
  // Fractions come out as percentages, so a cpu_pct of 0.25 is 25%, and 94000000 bits per second
  // are 94 Mb/s. The answer has only the result outside the tunnel, which is why the last line has
  // none.
  EXPECT_THAT(
      report,
      HasSubstr("  This device          ok        CPU 25%    Memory 0% of 0 GB\n"
                "  Quorvane data center ok        40 ms      Tunnel round trip · 0% loss\n"
                "System: CPU 25% · memory 0% · busiest make 50%\n"
                "Device: disk 50% full · battery 80% charging\n"
                "\nSpeed test:\n"
                "  Without VAYL   down 94 Mb/s (30 ms loaded) · up 21 Mb/s (41 ms loaded) · "
                "latency 12 ms · jitter 1.3 ms · loss –\n"
                "  Through VAYL   no result\n"));
}

}  // namespace
}  // namespace connection_quality
