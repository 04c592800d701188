/*
 * Runs captures with a shell script in the place of the tool, and judges them by the log, the
 * clock and the errors. CaptureTest writes that script where start_capture() looks for the
 * program, and each test supplies the behaviour it needs. The fixture must exist before a capture
 * starts.
 */
#include "packet_capture/pcap_process.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "async/testing.h"
#include "child_process/beside.h"
#include "events/capture.h"
#include "platform/temporary_root.h"

namespace packet_capture {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::HasSubstr;

// A tool in the place of the real one: prints its arguments and runs the script "behaviour" that
// lies in its output directory.
class CaptureTest {
 public:
  explicit CaptureTest(const std::string& behaviour) {
    // $9 is the value of --output. exec replaces the shell, so that killing the process hits the
    // behaviour itself and leaves no child behind.
    std::ofstream(tool_) << "#!/bin/sh\necho \"$@\"\nexec /bin/sh \"$9/behaviour\"\n";
    std::filesystem::permissions(tool_, std::filesystem::perms(0755));
    std::ofstream(directory + "/behaviour") << behaviour;
  }
  // The script lies beside the test program and not in the temporary root, so it has to be removed
  // separately.
  ~CaptureTest() { std::filesystem::remove(tool_); }

 private:
  // Members are initialised in the order of declaration: the root has to be in place before
  // `directory` is created.
  platform::TemporaryRoot root_;
  std::string tool_ = child_process::program_beside("vayl-dex").value();

 public:
  const std::string directory = create_capture_directory().value();
};

ASYNC_TEST_ON_THREADS(PcapProcess, EndsWhenItIsStopped) {
  // Waits for a line of input, so its output proves that the quit command arrived.
  CaptureTest test("read word; echo got $word");
  events::Capture log("packet_capture");
  auto capture =
      collect_pcap({.interfaces = {dex_commands::InterfaceName{"en0"},
                                   dex_commands::InterfaceIndex{7}, dex_commands::AllInterfaces{}},
                    .time_limit = 119s},
                   test.directory);
  CO_ASSERT(capture);
  EXPECT_FALSE(capture->is_finished());
  EXPECT_EQ(co_await capture->stop(), test.directory);
  EXPECT_TRUE(capture->is_finished());
  EXPECT_THAT(log.lines(),
              Contains(HasSubstr("pcap process finished ok stdout=pcap --len 160 --size-limit-mb 5 "
                                 "--time-limit-min 1 --output " +
                                 test.directory + " -i en0 -d 7 -a\\ngot quit")));
}

// The clock jumps over the time that the tool has.
ASYNC_TEST(PcapProcess, KillsAToolThatDoesNotEnd) {
  // Never reads its input, so the quit command has no effect.
  CaptureTest test("sleep 1000");
  for (bool is_stopped : {true, false}) {
    events::Capture log("packet_capture");
    auto capture = collect_pcap({.time_limit = 10min}, test.directory);
    CO_ASSERT(capture);
    const async::Instant start = async::now();
    if (is_stopped) co_await capture->stop();
    while (!capture->is_finished()) co_await async::sleep(1s);
    // Whole units of five seconds, which absorbs the polling once a second. A stop takes the 5 s
    // of grace, so 1; otherwise the limit, the time to finish and the grace make 635 s, so 127.
    EXPECT_EQ((async::now() - start) / 5s, is_stopped ? 1 : (600 + 30 + 5) / 5);
    EXPECT_THAT(log.lines(), Contains(HasSubstr("pcap process failed to stop after QUIT command")));
  }
}

ASYNC_TEST_ON_THREADS(PcapProcess, TakesNoOptionForAnInterface) {
  CaptureTest test("");
  // Both are rejected while the arguments are built, before a process is started.
  for (const char* name : {"--output=/etc", ""}) {
    auto capture = collect_pcap({.interfaces = {dex_commands::InterfaceName{name}}}, "/tmp");
    CO_ASSERT(!capture);
    EXPECT_EQ(capture.error().kind, InvokeVaylDexError::BadArgument);
  }
}

}  // namespace
}  // namespace packet_capture
