// The library between the app and the daemon, in the hands of an ordinary user.

#include <gmock/gmock.h>

#include "bed/scenario.h"
#include "bed/waiting.h"
#include "fs/file.h"

namespace scenarios {
namespace {

using testing::HasSubstr;

class Bridge : public bed::Scenario {};

TEST_F(Bridge, AnotherProgramEnrolsConnectsAndOutlivesTheDaemon) {
  mac.start_daemon();
  mac.cli({"status"});
  // Pass the program's text, since the user may not read the file where it lies.
  const std::string program = fs::read_to_string_nofollow(FOREIGN_CALLER).value();
  bed::Process caller = mac.start({"--nobody", "env", std::string("LD_PRELOAD=") + SANITIZER,
                                   "ASAN_OPTIONS=detect_leaks=0", "python3", "-c", program,
                                   mac.program("../Frameworks/libapp_bridge.dylib")});
  auto wait_for = [&](const std::string& line) {
    bed::wait_until(line, [&] { return caller.output().contains(line) || !caller.running(); });
  };
  wait_for("connected\n");
  EXPECT_TRUE(mac.downloads(100'000));

  mac.stop_daemon(SIGKILL);
  wait_for("lost the daemon\n");
  mac.start_daemon();
  const bed::Outcome outcome = caller.wait();
  EXPECT_EQ(outcome.status, 0) << outcome.errors;
  EXPECT_THAT(outcome.output, HasSubstr("connected again\n"));
}

}  // namespace
}  // namespace scenarios
