#include "vayl_cli/test_daemon.h"
#include "vayl_ipc/answers.h"

namespace vayl_cli {
namespace {

using Report = vayl_ipc::SpeedTestIpcReportState;
using testing::HasSubstr;

Report running(std::optional<std::string> progress = {}) {
  return vayl_ipc::SpeedTestInProgress{progress};
}
Report result(std::string text) { return vayl_ipc::SpeedTestSuccess{text}; }

ASYNC_TEST(SpeedTest, ShowsItsProgressOnATerminalOnly) {
  const Replies replies = {running(R"({"completed":[],"current":{}})"),
                           running(R"({"completed":[],"interface":"en0",
                  "current":{"running":"download","goodput_bps":123456789}})"),
                           running("unreadable"), result(R"({"mbps":123})")};
  TestDaemon daemon;
  const Ending piped = co_await daemon.run("--json debug speed-test -i tunnel", replies);
  EXPECT_EQ(compact(piped.output), R"({"mbps":123})");
  EXPECT_EQ(piped.errors, "");
  EXPECT_THAT(piped.sent, HasSubstr(R"({"start_speed_test":[["Tunnel"],"Json"]})"));

  daemon.ansi.error = true;
  const std::string shown = (co_await daemon.run("debug speed-test", replies)).errors;
  EXPECT_THAT(shown, HasSubstr(" Speed test starting..."));
  EXPECT_THAT(shown,
              testing::EndsWith(" Speed test on the en0 interface: measuring download (123 Mb/s)" +
                                std::string(terminal::restart_line) + terminal::blue("#####") +
                                " Completed\n"));
}

ASYNC_TEST(SpeedTest, GivesUpAfterFiveMinutesUnlessTheLastAnswerIsTheResult) {
  TestDaemon daemon;
  Replies replies(301, running());
  const async::Instant start = async::now();
  EXPECT_EQ((co_await daemon.run("debug speed-test", replies)).errors, "Speed test timed out\n");
  EXPECT_EQ(async::now() - start, std::chrono::minutes(5));

  replies.back() = result("fast");
  EXPECT_EQ((co_await daemon.run("debug speed-test", replies)).output, "\nfast\n");
}

ASYNC_TEST(SpeedTest, TellsWhyThereIsNoResult) {
  TestDaemon daemon;
  for (const auto& [last, complaint] : std::vector<std::pair<vayl_ipc::IpcResponse, std::string>>{
           {Report(vayl_ipc::Failed{"no route"}), "no route"},
           {Report(), "Unexpected Speed Test failure, no test result"},
           {result("text"), "InvalidJsonOutput"},
           {vayl_ipc::IpcStatus::NotFound, "NotFound"}}) {
    const Ending ending = co_await daemon.run("--json debug speed-test", {running(), last});
    EXPECT_EQ(ending.status, 1);
    EXPECT_THAT(ending.errors, HasSubstr(complaint));
  }
}

}  // namespace
}  // namespace vayl_cli
