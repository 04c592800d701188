// What administrators have a device do, and the speed tests of its users.

#include <filesystem>

#include "api_dex/command_requests.h"
#include "json/value.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "scenarios/administrator.h"
#include "scenarios/protected.h"
#include "vayl_ipc/answers.h"

namespace scenarios {
namespace {

using namespace testing;
using namespace std::chrono_literals;

class Commands : public ProtectedMac {
 protected:
  Commands() : ProtectedMac({"h3", "daemon"}) {}

  const Administrator administrator{bed};
};

TEST_F(Commands, ThatCannotRunAreReportedAsSuch) {
  enrol();
  bed.wait_for_request("notifications");
  const std::string expired = administrator.order("pcap", "{}", -1s);
  EXPECT_THAT(administrator.wait_for_report(expired),
              StartsWith(R"({"status":"FAILED","error":{"name":"Com)"));
  const std::string newer = administrator.order("pcap", "{}", 10min, R"(, "version": 2)");
  EXPECT_EQ(administrator.wait_for_report(newer),
            R"({"status":"FAILED","error":{"name":"UnsupportedCommandVersion","value":1}})");

  const std::string unknown = R"({"status":"FAILED","error":{"name":"UnknownCommand"}})";
  EXPECT_EQ(administrator.wait_for_report(administrator.order("reboot", "{}")), unknown);
  EXPECT_EQ(
      administrator.wait_for_report(administrator.order("pcap", R"({"time-limit-min": "ten"})")),
      unknown);

  // One that is repeated runs again.
  const std::string id = uuid::Uuid::random().to_text();
  for (int count : {1, 2}) {
    administrator.push_command(
        R"({"id": ")" + id + R"(", "expiration": "2100-01-01T00:00:00Z", "name": "", "args": 1})");
    EXPECT_EQ(administrator.wait_for_report(id, count), unknown);
  }
}

TEST_F(Commands, CaptureWhatCrossesTheNetwork) {
  enrol();
  bed.wait_for_request("notifications");
  auto ping = mac.start({"ping", "-i", "0.2", "-p", "c0ffee", "203.0.113.10"});
  const std::string id = administrator.order("pcap", R"({"interfaces": ["default", "tunnel"],
                                           "max-file-size-mb": 1, "packet-size-bytes": 2000})");
  mac.wait_for_log("Launching vayl-dex pcap command");
  bed::wait_until("the limit to be reached", [&] {
    EXPECT_TRUE(mac.downloads(500'000));
    return !bed.requests("remote_dex_cmd_upload").empty();
  });
  // There was no tunnel.
  EXPECT_EQ(administrator.wait_for_report(id),
            R"({"status":"SUCCESS","error":{"name":"PartialCaptureError"}})");

  const std::string archive = platform::resolve("/testbed/uploads/" + id + ".zip");
  const std::string report = mac.run({"unzip", "-p", archive, "results.json"}).output;
  const auto read = json::Value::parse(report);
  ASSERT_TRUE(read) << report;
  EXPECT_EQ(read->find("failures")->to_json(),
            R"([{"code":"InterfaceNotFound","interface":"_tun"}])");
  const std::string file = *read->find("success")->as_array()->at(0).find("pcap")->as_string();
  EXPECT_THAT(file, StartsWith("en0."));
  const std::string packets =
      mac.run({"sh", "-c", "unzip -p \"$0\" \"$1\" | tcpdump -nxr - icmp", archive, file}).output;
  EXPECT_THAT(packets, HasSubstr("203.0.113.10: ICMP echo request"));
  EXPECT_THAT(packets, AnyOf(HasSubstr("c0ff eec0"), HasSubstr("ffee c0ff")));
  EXPECT_THAT(mac.run({"sh", "-c", "ls -A \"$0\"", platform::resolve("/tmp")}).output,
              Not(HasSubstr(".tmp")));
}

TEST_F(Commands, LeaveAUserTheCaptureOfACrashAndNoToolThatGoesOn) {
  start();
  EXPECT_EQ(mac.run_cli_as_nobody({"debug", "pcap", "start", "--interface", "en0"}).status, 0);
  mac.stop_daemon(SIGKILL);
  const std::string tool = mac.program("vayl-dex");
  bed::wait_until("the tool to end", [&] { return mac.run({"pgrep", "-f", tool}).status != 0; });
  const bed::Outcome packets = mac.run_as_nobody(
      {"sh", "-c", "cat \"$0\"/en0.*.pcap | tcpdump -nr -", paths::packet_capture_path()});
  EXPECT_EQ(packets.status, 0) << packets.errors;
}

TEST_F(Commands, CollectDiagnosticsOfAllUsers) {
  enrol();
  bed.wait_for_request("notifications");
  const std::string id = administrator.order("vayl-diag", "{}");
  EXPECT_EQ(administrator.wait_for_report(id), R"({"status":"SUCCESS"})");
  const std::string listing =
      mac.run({"unzip", "-l", platform::resolve("/testbed/uploads/" + id + ".zip")}).output;
  EXPECT_THAT(listing, HasSubstr("daemon.log"));
}

// As the app does it, on a connection that stays.
async::Task<std::string> collect_as_client(std::function<void(std::string)> look) {
  auto client = (co_await vayl_ipc::AsyncIpcClient::connect()).value();
  auto status = co_await client.send(
      request::StartDiagnosticsCollection{vayl_ipc::DiagnosticsCollection::Standard});
  while (status && std::holds_alternative<vayl_ipc::Collecting>(status->state)) {
    co_await async::sleep(500ms);
    status = co_await client.send(request::GetDiagnosticsCollection{});
  }
  if (!status) co_return status.error().to_text();
  EXPECT_TRUE(status->oldest_daemon_log_unix_ms);
  const auto* saved = std::get_if<vayl_ipc::Saved>(&status->state);
  if (!saved) co_return record::to_json(*status);
  look(platform::resolve(saved->path));
  co_return platform::resolve(saved->path);
}

TEST_F(Commands, LetUsersCollectDiagnosticsForThemselves) {
  start();
  mac.cli({"debug", "pcap", "start", "--interface", "en0"});
  mac.cli({"debug", "pcap", "stop"});
  const std::string bundle =
      async::Runtime({.threads = 2}).block_on(collect_as_client([&](std::string path) {
        EXPECT_THAT(mac.run({"unzip", "-l", path}).output, HasSubstr("daemon.log"));
        const std::string read_capture = "unzip -p \"$0\" 'en0.*.pcap' | tcpdump -nr -";
        EXPECT_EQ(mac.run({"sh", "-c", read_capture, path}).status, 0);
        EXPECT_NE(mac.run_as_nobody({"cat", path}).status, 0);
      }));
  bed::wait_until("the archive to go with its client",
                  [&] { return !std::filesystem::exists(bundle); });
}

TEST_F(Commands, MeasureTheSpeedInsideTheTunnelAndOutside) {
  bed.set_policy(bed({"speed-servers"}));
  enrol_for_carrier();
  connect();
  bed.wait_for_request("notifications");
  bed({"rate", "20"});
  const std::string id = administrator.order("speed-test", "{}");
  bed::wait_until("the tool to run", [&] {
    const std::string programs = mac.run_as_nobody({"ps", "-ww", "-eo", "args"}).output;
    return programs.contains(
        "-t speed-outside.quorvane.example:3478 "
        "--latency-probe-timeout-ms 5000 -c -\n");
  });
  EXPECT_THAT(mac.run_cli({"debug", "speed-test"}).errors, HasSubstr("already running"));
  EXPECT_EQ(administrator.wait_for_report(id), R"({"status":"SUCCESS"})");
  const auto body = record::from_json<speed_results::SpeedTestDexResults>(
      bed.requests("remote_dex_cmd_speedtest").at(0).body);
  ASSERT_TRUE(body);
  EXPECT_EQ(body->command.id.to_text(), id);
  for (const auto& side : {body->results.inside_tunnel, body->results.outside_tunnel}) {
    ASSERT_TRUE(side);
    // Less when the machine is overloaded; speed/speed_test.sh is exact.
    EXPECT_THAT(side->download.throughput_bps / 1e6, AllOf(Gt(1), Lt(25)));
    EXPECT_THAT(side->upload.throughput_bps / 1e6, AllOf(Gt(1), Lt(25)));
    EXPECT_THAT(side->packet_loss_rate, Optional(Lt(0.05)));
  }
}

TEST_F(Commands, LetUsersMeasureTheSpeed) {
  EXPECT_THAT((start(), mac.run_cli({"debug", "speed-test"}).errors), HasSubstr("not registered"));
  bed.set_policy(bed({"speed-servers"}));
  mac.cli({"registration", "token", bed.sign_in_url()});
  bed({"lose", "5"});
  const auto result = mac.run_cli_as_nobody({"--json", "debug", "speed-test"});
  const auto data = record::from_json<speed_results::SpeedTestDexData>(result.output);
  ASSERT_TRUE(data) << result.output << result.errors;
  EXPECT_FALSE(data->inside_tunnel);
  ASSERT_TRUE(data->outside_tunnel);
  // In both directions: 1 - 0.95 * 0.95.
  EXPECT_THAT(data->outside_tunnel->packet_loss_rate, Optional(AllOf(Gt(0.05), Lt(0.3))));

  bed({"block", "203.0.113.71"});
  EXPECT_THAT(mac.run_cli({"debug", "speed-test"}).errors,
              HasSubstr("Speed test failed for all interfaces"));
}

}  // namespace
}  // namespace scenarios
