#include "actor_remote_dex_command/remote_dex_command_actor.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "api_client/testing.h"
#include "async/testing.h"
#include "events/capture.h"
#include "fs/async.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "registration/test_registered.h"

namespace actor_remote_dex_command {
namespace {

using namespace std::chrono_literals;
using api_dex::RemoteDexCmdStatusRequest;
using api_dex::RemoteDexCmdUploadRequest;
using registration::registered;
using registration::RegistrationState;
using enum api_dex::RemoteDexCommandErrorName;

CommandArtifact archive(ExecutionStatus status = ExecutionStatus::Success) {
  return {fs::TemporaryFile::create(platform::root()).value(), status};
}

// Captures do what a test says. Speed tests and collections take a minute.
struct FakeRunner : CommandRunner {
  async::Task<Executed<>> execute_pcap_command(dex_commands::PcapCmdArgs) const override {
    ++attempts;
    co_return capture();
  }
  async::Task<Executed<>> execute_speedtest_command(dex_commands::SpeedTestCmdArgs args,
                                                    GuildSessionContext,
                                                    SpeedTestRequester requester) const override {
    if (requester) requester->modify([&](auto& progress) { progress.interface = "default"; });
    co_await async::sleep(60s);
    if (args.interfaces.empty())
      co_return std::unexpected(RemoteDexCommandError{SpeedTestFailed, "nothing to test"});
    co_return CommandArtifact{speed_results::SpeedTestResults{
        {{"default", {speed_results::SpeedTestStatus::TestSuccess, {}}}}}};
  }
  async::Task<Executed<>> execute_vayl_diag_command(dex_commands::VaylDiagCmdArgs) const override {
    co_return std::unexpected(RemoteDexCommandError{SizeLimitExceeded});
  }
  async::Task<Executed<void>> execute_local_vayl_diag(std::string bundle, bool is_captive_portal,
                                                      users::UserId) const override {
    co_await async::sleep(60s);
    if (is_captive_portal)
      co_return std::unexpected(RemoteDexCommandError{FailedToRunCommand, "x"});
    EXPECT_TRUE(co_await fs::async_::create_dir_all_safe(paths::vayl_diag_partials_dir()));
    EXPECT_TRUE(co_await fs::async_::write(bundle, "archive"));
    co_return {};
  }

  std::function<Executed<>()> capture = [] { return archive(); };
  mutable int attempts = 0;
};

// Commands that are still running when their test ends may write a file after its root has gone.
const platform::TemporaryRoot root_of_late_files;

class World {
 public:
  explicit World(
      const RegistrationState& state = registered(1), const std::function<void()>& before = [] {}) {
    before();
    bus_.add<RemoteDexCommandActor>(async::watch(state).receiver, Runner(runner));
    bus_.start();
  }

  static async::Task<> order(std::string command) {
    auto read = record::from_json<dex_commands::RemoteDexCommand>(
        R"({"id": "00000000-0000-4000-8000-000000000001", "expiration": "2262-01-01T00:00:00Z", )" +
        command + "}");
    co_await bus::send(notifications::ExecuteRemoteCommand{std::move(read).value()});
  }
  // Waits for the next status report of a command. Archives are taken meanwhile, or refused.
  async::Task<std::string> next_report(std::uint16_t refusal = 0) {
    while (true) {
      auto call = co_await api.next();
      if (auto report = call.request.as<RemoteDexCmdStatusRequest>()) {
        call.answer("null");
        co_return record::to_json(report->payload);
      }
      if (refusal) {
        call.fail(api_request::ApiError{.status_code = refusal});
      } else {
        call.answer("null");
      }
    }
  }

  template <class M, class... Arguments>
  static async::Task<std::string> ask(Arguments... arguments) {
    using Answer = vayl_ipc::DiagnosticsCollectionState;
    auto [reply, answer] = async::oneshot<Answer>();
    co_await bus::send(M{std::move(arguments)..., std::move(reply)});
    auto state = co_await answer.receive();
    co_return state ? record::to_json(*state) : "no answer";
  }

 private:
  platform::TemporaryRoot root_;
  bus::TestBus bus_;

 public:
  api_client::FakeApi api{bus_};
  std::shared_ptr<FakeRunner> runner = std::make_shared<FakeRunner>();
};

ASYNC_TEST(RemoteCommands, EndInOneReport) {
  struct Case {
    std::function<Executed<>()> capture;
    std::string report;
    int attempts = 1;
    std::uint16_t refusal = 0;
  };
  auto fail = [](RemoteDexCommandError error) {
    return [error]() -> Executed<> { return std::unexpected(error); };
  };
  const Case cases[] = {
      {[] { return archive(); }, R"({"status":"SUCCESS"})"},
      {[] { return archive(ExecutionStatus::PartialSuccess); },
       R"({"status":"SUCCESS","error":{"name":"PartialCaptureError"}})"},
      {[] { return archive(); },
       R"({"status":"FAILED","error":{"name":"UploadFailed","value":413}})", 1, 413},
      {[] {
         auto missing = archive();
         std::filesystem::remove(std::get<fs::TemporaryFile>(missing.content).path());
         return missing;
       },
       R"({"status":"FAILED","error":{"name":"NoArtifactsGenerated"}})"},
      {[] {
         auto large = archive();
         std::filesystem::resize_file(std::get<fs::TemporaryFile>(large.content).path(),
                                      (500 << 20) + 1);
         return large;
       },
       R"({"status":"FAILED","error":{"name":"SizeLimitExceeded"}})"},
      {fail({AnotherCaptureInProgress}),
       R"({"status":"FAILED","error":{"name":"AnotherCaptureInProgress"}})"},
      {fail({FailedToRunCommand, "why"}),
       R"({"status":"FAILED","error":{"name":"FailedToRunCommand","value":"why"}})", 6},
  };
  World world;
  for (const Case& current : cases) {
    world.runner->capture = current.capture;
    world.runner->attempts = 0;
    const async::Instant start = async::now();
    co_await World::order(R"("name": "pcap")");
    EXPECT_EQ(co_await world.next_report(current.refusal), current.report);
    EXPECT_EQ(world.runner->attempts, current.attempts);
    EXPECT_EQ((async::now() - start) / 1s, (current.attempts - 1) * 5);
  }
}

// The capture's packets lie where the next daemon clears up.
ASYNC_TEST(RemoteCommands, ThatACrashHasCutOffAreReportedOnce) {
  const std::string folder = "/Library/Application Support/Quorvane/remote_commands";
  const auto left_behind = [&] {
    std::filesystem::create_directories(platform::resolve(folder) + "/.tmp123456");
    std::ofstream(platform::resolve(folder) + "/.tmp123456/en0.pcap") << "packets";
    for (auto [command, registration] : {std::pair(2, 1), {3, 9}}) {
      std::ofstream(platform::resolve(folder) + "/" +
                    uuid::Uuid{{static_cast<std::uint8_t>(command)}}.to_text())
          << uuid::Uuid{{static_cast<std::uint8_t>(registration)}}.to_text();
    }
  };
  for (bool is_keychain_slow : {false, true}) {
    World world(is_keychain_slow ? RegistrationState(registration::Missing{}) : registered(1),
                left_behind);
    if (is_keychain_slow)
      co_await bus::send_update(registration::RegistrationChanged{registered(1)});
    auto call = co_await world.api.next();
    const auto cut_off = call.request.as<RemoteDexCmdStatusRequest>();
    CO_ASSERT(cut_off);
    EXPECT_EQ(cut_off->cmd_id.bytes[0], 2);
    EXPECT_THAT(record::to_json(cut_off->payload), testing::HasSubstr(R"("status":"FAILED")"));
    call.answer("null");
    EXPECT_FALSE(std::filesystem::exists(platform::resolve(folder)));

    co_await World::order(R"("name": "pcap")");
    EXPECT_EQ(co_await world.next_report(), R"({"status":"SUCCESS"})") << "of the new one alone";
    co_await async::sleep(1s);
    EXPECT_TRUE(std::filesystem::is_empty(platform::resolve(folder)));
  }
}

ASYNC_TEST(RemoteCommands, AreRefusedWhenTooManyRun) {
  World world;
  for (int i = 0; i < 51; ++i) co_await World::order(R"("name": "speed-test")");
  EXPECT_EQ(co_await world.next_report(),
            R"({"status":"FAILED","error":{"name":"MaxConcurrentCommands","value":50}})");
}

ASYNC_TEST(RemoteCommands, ConcernOrganizationsOnly) {
  events::Capture log("actor_remote_dex_command");
  World world(registration::Missing{});
  co_await World::order(R"("name": "pcap")");
  auto [reply, answer] = async::oneshot<user_jobs::StartSpeedTest::Answer>();
  co_await bus::send(user_jobs::StartSpeedTest{{"default"}, std::move(reply)});
  auto started = co_await answer.receive();
  EXPECT_TRUE(started && !*started);
  EXPECT_EQ(world.runner->attempts, 0);
  EXPECT_THAT(log.lines(), testing::Contains(testing::HasSubstr("Dropping remote DEX command")));
}

async::Task<user_jobs::SpeedTestLocalState> start_speed_test(std::vector<std::string> interfaces,
                                                             std::uint32_t process = 0) {
  auto [reply, answer] = async::oneshot<user_jobs::StartSpeedTest::Answer>();
  co_await bus::send(user_jobs::StartSpeedTest{std::move(interfaces), std::move(reply), process});
  co_return (co_await answer.receive()).value().value();
}
async::Task<user_jobs::SpeedTestLocalState> speed_test_state(std::uint32_t process = 0) {
  co_return (co_await bus::ask(user_jobs::GetSpeedTestResult{process})).value();
}
std::string error_of(const user_jobs::SpeedTestLocalState& state) {
  const auto* failed = std::get_if<user_jobs::SpeedTestFailed>(&state);
  return failed ? failed->error : "";
}

ASYNC_TEST(UserSpeedTest, TellsItsProgressAndItsEndOnce) {
  World world;
  EXPECT_EQ((co_await speed_test_state()).index(), 0u);
  for (bool has_interfaces : {true, false}) {
    const std::vector<std::string> interfaces(has_interfaces, "default");
    for (int i = 0; i < 2; ++i) {
      auto started = std::get<user_jobs::SpeedTestRunning>(co_await start_speed_test(interfaces));
      EXPECT_FALSE(started.progress);
    }
    co_await async::sleep(1s);
    auto running = std::get<user_jobs::SpeedTestRunning>(co_await speed_test_state());
    EXPECT_EQ(running.progress.value().interface, "default");
    co_await async::sleep(60s);
    const auto ended = co_await speed_test_state();
    EXPECT_EQ(std::holds_alternative<speed_results::SpeedTestDexData>(ended), has_interfaces);
    EXPECT_EQ(error_of(ended), has_interfaces ? "" : "nothing to test");
    EXPECT_EQ((co_await speed_test_state()).index(), 0u);
  }
}

ASYNC_TEST(UserSpeedTest, TellsItsEndToAllWhoFollowIt) {
  World world;
  co_await start_speed_test({"default"}, 1);
  EXPECT_TRUE(std::holds_alternative<user_jobs::SpeedTestRunning>(co_await speed_test_state(2)));
  co_await async::sleep(61s);
  EXPECT_EQ((co_await speed_test_state(3)).index(), 0u);
  for (std::uint32_t process : {1, 2}) {
    const auto ended = co_await speed_test_state(process);
    EXPECT_TRUE(std::holds_alternative<speed_results::SpeedTestDexData>(ended)) << process;
    EXPECT_EQ((co_await speed_test_state(process)).index(), 0u) << process;
  }
  // An outcome that nobody has asked for keeps nobody from starting another.
  co_await start_speed_test({"default"}, 1);
  co_await async::sleep(61s);
  co_await start_speed_test({"default"}, 2);
  EXPECT_TRUE(std::holds_alternative<user_jobs::SpeedTestRunning>(co_await speed_test_state(2)));
}

ASYNC_TEST(UserSpeedTest, EndsWithTheLastClientThatFollowsIt) {
  World world;
  co_await start_speed_test({"default"}, 1);
  co_await speed_test_state(2);
  co_await bus::send(user_jobs::ClientGone{1});
  EXPECT_TRUE(std::holds_alternative<user_jobs::SpeedTestRunning>(co_await speed_test_state(2)));
  co_await bus::send(user_jobs::ClientGone{2});
  EXPECT_EQ((co_await speed_test_state(3)).index(), 0u);
}

ASYNC_TEST(UserSpeedTest, GivesWayToAnAdministrators) {
  World world;
  co_await start_speed_test({"default"});
  co_await World::order(R"("name": "speed-test")");
  EXPECT_THAT(error_of(co_await start_speed_test({"default"})),
              testing::HasSubstr("unable to launch test during active remote DEX commands"));
  EXPECT_EQ(error_of(co_await speed_test_state()),
            "Remote DEX speed test command received, aborting user initiated test.");
  EXPECT_EQ(co_await world.next_report(), R"({"status":"SUCCESS"})");
}

ASYNC_TEST(UserCollection, BelongsToTheClientThatHasStartedIt) {
  using user_jobs::Client;
  using user_jobs::GetLocalDiagnosticsState;
  using user_jobs::StartLocalDiagnostics;
  using enum vayl_ipc::DiagnosticsCollection;
  World world;
  auto start = [](auto collection, std::uint32_t process) {
    return World::ask<StartLocalDiagnostics>(collection, Client{.process = process});
  };
  auto state = [](std::uint32_t process) { return World::ask<GetLocalDiagnosticsState>(process); };
  const std::string first = paths::diagnostics_bundle_path(1);

  EXPECT_EQ(co_await start(Standard, 1), R"({"Running":"Standard"})");
  EXPECT_EQ(co_await start(CaptivePortal, 2), R"({"Running":"Standard"})");
  co_await async::sleep(61s);
  EXPECT_EQ(co_await state(2), R"("Idle")");
  EXPECT_EQ(co_await state(1), R"({"Saved":")" + platform::unresolve(first) + R"("})");

  // Another client's takes its place, and the archive goes.
  co_await start(CaptivePortal, 2);
  co_await async::sleep(61s);
  EXPECT_EQ(co_await state(2), R"-({"Failed":"FailedToRunCommand(\"x\")"})-");
  co_await async::sleep(1s);
  EXPECT_FALSE(std::filesystem::exists(first));

  // One that is forgotten while it runs leaves nothing.
  co_await start(Standard, 1);
  co_await bus::send(user_jobs::ClientGone{1});
  co_await async::sleep(61s);
  EXPECT_TRUE(std::filesystem::exists(first));
  EXPECT_EQ(co_await state(1), R"("Idle")");
  co_await async::sleep(1s);
  EXPECT_FALSE(std::filesystem::exists(first));

  // The next client does not have to wait for it.
  co_await start(Standard, 1);
  co_await bus::send(user_jobs::ClientGone{1});
  EXPECT_EQ(co_await start(Standard, 2), R"({"Running":"Standard"})");
  co_await async::sleep(61s);
  EXPECT_THAT(co_await state(2), testing::HasSubstr("Saved"));

  // Nor does it lose what has to run to its end.
  co_await start(CaptivePortal, 1);
  co_await bus::send(user_jobs::ClientGone{1});
  co_await start(CaptivePortal, 2);
  co_await async::sleep(61s);
  EXPECT_THAT(co_await state(2), testing::HasSubstr("Failed"));
}

}  // namespace
}  // namespace actor_remote_dex_command
