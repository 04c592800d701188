// What the commands make of their tools, and of what those leave behind.

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "actor_remote_dex_command/diagnostics_command.h"
#include "actor_remote_dex_command/pcap_command.h"
#include "actor_remote_dex_command/speed_test_command.h"
#include "api_client/testing.h"
#include "async/testing.h"
#include "daemon_status/messages.h"
#include "json/value.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "platform/users.h"
#include "settings/global_configuration.h"
#include "settings_manager/messages.h"
#include "zip/reader.h"
#include "zip/writer.h"

namespace actor_remote_dex_command {
namespace {

using namespace std::chrono_literals;
using child_process::ChildOutput;
using testing::ElementsAre;

async::Task<error::Result<ChildOutput>> ended_with(ChildOutput output) { co_return output; }

// ---- Captures ----

std::string outcome_of(std::string_view output) {
  auto report = parse_vayl_dex_pcap_output(output);
  if (!report) return report.error().to_text();
  return std::to_string(report->success.size()) + " and " + std::to_string(report->failures.size());
}

TEST(PcapCommand, ReadsTheReportOfItsTool) {
  EXPECT_EQ(outcome_of(R"([{"interface":"en0","pcap":"/a/en0.pcap"},
                           {"code":"InterfaceNotFound","interface":"en9"}])"),
            "1 and 1");
  EXPECT_EQ(outcome_of(" [] "), "0 and 0");
  EXPECT_EQ(outcome_of(R"({"code":"AnotherCaptureInProgress"})"), "AnotherCaptureInProgress");
  EXPECT_EQ(outcome_of(R"({"code":"FailedToRunPktMon","error":"x"})"),
            R"(FailedToRunCommand("Failed to run PktMon.exe: x"))");
  EXPECT_EQ(outcome_of("7"), R"(FailedToRunCommand("data did not match any variant of untagged )"
                             R"(enum VaylDexPcapOutput"))");
  for (const char* text : {"", "[] further"})
    EXPECT_THAT(outcome_of(text), testing::StartsWith("FailedToRunCommand(")) << text;
}

TEST(PcapCommand, PacksWhatTheToolHasLeft) {
  platform::TemporaryRoot root;
  const std::string directory = platform::root() + "/captures";
  std::filesystem::create_directory(directory);
  std::ofstream(directory + "/en0.pcap") << "packets";
  const CaptureReport report{{{"en0", directory + "/en0.pcap"}}, {}};
  {
    auto archive = write_results_to_zip(report, directory);
    ASSERT_TRUE(archive) << archive.error().to_text();
    auto reader = zip::Reader::open(archive->file()).value();
    std::vector<std::string> entries;
    while (auto entry = reader.next().value()) {
      auto content = reader.read(1000).value();
      entries.push_back(entry->name + ": " + std::string(content.begin(), content.end()));
    }
    EXPECT_THAT(
        entries,
        ElementsAre("results.json: {\n  \"success\": [\n    {\n      \"interface\": \"en0\",\n"
                    "      \"pcap\": \"en0.pcap\"\n    }\n  ],\n  \"failures\": []\n}",
                    "en0.pcap: packets"));
  }
  std::filesystem::create_symlink("/etc/passwd", directory + "/link");
  EXPECT_THAT(write_results_to_zip(report, directory).error().to_text(),
              testing::StartsWith("FailedToCreateZipFile("));
  EXPECT_TRUE(std::filesystem::is_empty(platform::resolve("/tmp")));
}

TEST(PcapCommand, OrdersNoMoreThanCanBeUploaded) {
  auto options = capture_options({.interfaces = {"default", "tunnel", "all"},
                                  .max_file_size_mb = UINT32_MAX,
                                  .packet_size_bytes = 128,
                                  .time_limit_min = UINT32_MAX});
  EXPECT_EQ(options.size_limit_mb, 500u);
  EXPECT_GT(options.time_limit, 24h * 365 * 100);
  std::vector<std::string> names;
  for (const auto& interface : options.interfaces) names.push_back(*interface.to_arg_value());
  EXPECT_THAT(names, ElementsAre("_default", "_tun", "all"));
}

// ---- Speed tests ----

constexpr const char* good =
    R"({"status":"TestSuccess","data":{"unloaded_latency_ms":1,"jitter_ms":0,"packet_loss_rate":null,
        "download":{"throughput_bps":1,"loaded_latency_ms":1,"rpm":1},
        "upload":{"throughput_bps":1,"loaded_latency_ms":1,"rpm":1}}})";

ASYNC_TEST(SpeedTestCommand, MeasuresWhatCanBeMeasured) {
  auto settings = std::make_shared<settings::GlobalConfiguration>();
  settings->speed_test_settings.include_servers = {"https://in", "in:1", {}};
  settings->speed_test_settings.exclude_servers = {"https://out", "out:1", "https://out/turn"};
  daemon_status::DaemonStatus status = daemon_status::Connected();
  bus::TestBus bus;
  bus.fake([&](settings_manager::GetSettings) { return settings::SharedConfiguration(settings); });
  bus.fake([&](daemon_status::GetDaemonStatus) { return status; });
  api_client::FakeApi api(bus);
  bus.start();

  std::vector<std::string> runs;
  std::string output = good;
  auto tool = [&](std::vector<std::string> arguments, secret::Text input,
                  std::function<void(std::string_view)> on_error_line) {
    runs.push_back(arguments[2] + ' ' + arguments[7] + arguments[8] + ' ' +
                   std::string(input.reveal()));
    on_error_line(R"(vayl-dex-progress: {"running":"upload"})");
    on_error_line("vayl-dex-progress: nonsense");
    return ended_with({.output = output});
  };
  auto requester = std::make_shared<async::WatchSender<speed_results::SpeedTestProgress>>(
      speed_results::SpeedTestProgress());
  auto run = [&](dex_commands::SpeedTestCmdArgs args = {}) {
    return async::spawn("test", run_speedtest_command(tool, std::move(args), {}, requester));
  };

  // The service gives the credentials, or the tool asks for them itself.
  auto both = run();
  (co_await api.next()).answer(R"({"username":"user","credential":"secret"})");
  auto measured = (co_await both.wait()).value();
  CO_ASSERT(measured);
  EXPECT_EQ(measured->status, ExecutionStatus::Success);
  EXPECT_THAT(runs, ElementsAre("https://out -uhttps://out/turn ", "https://in -c- user:secret"));
  EXPECT_EQ(requester->value().completed.size(), 2u);

  status = daemon_status::Disconnected{};
  runs.clear();
  measured = (co_await run().wait()).value();
  CO_ASSERT(measured);
  EXPECT_EQ(measured->status, ExecutionStatus::PartialSuccess);
  EXPECT_EQ(runs.size(), 1u);

  runs.clear();
  measured = (co_await run({{"default", "_default", "default"}}).wait()).value();
  CO_ASSERT(measured);
  EXPECT_EQ(measured->status, ExecutionStatus::Success);
  EXPECT_EQ(runs.size(), 1u);
  measured = (co_await run({{"default", "en0"}}).wait()).value();
  CO_ASSERT(!measured);
  EXPECT_THAT(measured.error().to_text(), testing::HasSubstr("\\\"en0\\\" cannot be tested"));
  EXPECT_EQ(runs.size(), 1u);

  output = "";
  measured = (co_await run().wait()).value();
  CO_ASSERT(!measured);
  EXPECT_EQ(measured.error().to_text(),
            R"(SpeedTestFailed("Speed test failed for all interfaces"))");
}

// ---- Diagnostics ----

class DiagnosticsCommand : public testing::Test {
 protected:
  void SetUp() override {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  }
  // Plays the tool by `write`, which is told the file.
  static Executed<> run(std::function<void(const std::string&)> write, int status = 0,
                        std::uint32_t limit = 500) {
    auto tool = [write, status](std::vector<std::string> arguments, auto) {
      write(arguments.back());
      return ended_with({.status = {status}});
    };
    return async::Runtime({.threads = 1})
        .block_on(run_vayl_diag(tool, {.args = {.max_file_size_mb = limit},
                                       .scope = privileged_collection::Scope::all_users()}));
  }
  static void write_archive(const std::string& path) {
    auto writer = zip::Writer::create(platform::root(), 1000).value();
    EXPECT_TRUE(writer.add("entry", {}, std::string_view("content")));
    auto archive = std::move(writer).finish().value();
    std::filesystem::copy_file(archive.path(), path,
                               std::filesystem::copy_options::overwrite_existing);
  }
  static std::pair<std::uint32_t, unsigned> owner_and_mode(const std::string& path) {
    struct stat status = {};
    EXPECT_EQ(::lstat(path.c_str(), &status), 0);
    return {status.st_uid, status.st_mode & 0777};
  }

  platform::TemporaryRoot root_;
};

TEST_F(DiagnosticsCommand, TakesTheArchiveBack) {
  const std::uint32_t nobody = platform::find_user("nobody")->id;
  auto done = run(
      [&](const std::string& path) {
        EXPECT_EQ(owner_and_mode(path), std::pair(nobody, 0600u));
        write_archive(path);
      },
      256);
  ASSERT_TRUE(done) << done.error().to_text();
  EXPECT_EQ(done->status, ExecutionStatus::PartialSuccess);
  EXPECT_EQ(owner_and_mode(std::get<fs::TemporaryFile>(done->content).path()),
            std::pair(0u, 0600u));
}

TEST_F(DiagnosticsCommand, RefusesWhatIsNoArchiveOfItsTool) {
  auto replace = [](const std::string& path) {
    std::filesystem::remove(path);
    write_archive(path);
  };
  auto link = [](const std::string& path) {
    std::filesystem::remove(path);
    std::filesystem::create_symlink("/etc/shadow", path);
  };
  EXPECT_EQ(run([](const auto&) {}).error().to_text(),
            R"(FailedToCreateZipFile("Failed to open zip archive"))");
  for (std::function<void(const std::string&)> trick : {+replace, +link}) {
    EXPECT_EQ(run(trick).error().to_text(),
              R"(FailedToCreateZipFile("Failed to open zip artifact file"))");
  }
  EXPECT_EQ(run(write_archive, 0, 0).error().to_text(), "SizeLimitExceeded");
  EXPECT_TRUE(std::filesystem::is_empty(platform::resolve("/tmp")));
}

TEST_F(DiagnosticsCommand, GivesItsUserTheArchiveAlone) {
  auto tool = [](std::vector<std::string> arguments, privileged_collection::Scope scope) {
    EXPECT_EQ(scope.user, users::UserId{1234});
    EXPECT_THAT(arguments,
                ElementsAre("--output", testing::_, "captive-portal", "--accept-current-ssid"));
    write_archive(arguments[1]);
    return ended_with({});
  };
  // Somebody waits there for what root will write.
  const std::string bundle = platform::root() + "/bundles/7-bundle.zip";
  const std::string trap = platform::root() + "/trap";
  std::filesystem::create_directory(platform::root() + "/bundles");
  std::ofstream(trap) << "unchanged";
  std::filesystem::create_symlink(trap, bundle);
  EXPECT_TRUE(async::Runtime({.threads = 1})
                  .block_on(run_local_vayl_diag(tool, bundle, true, users::UserId{1234})));
  EXPECT_EQ(owner_and_mode(bundle), std::pair(1234u, 0600u));
  EXPECT_EQ(std::filesystem::file_size(trap), 9u);
  EXPECT_TRUE(std::filesystem::is_empty(platform::resolve("/tmp")));
}

}  // namespace
}  // namespace actor_remote_dex_command
