#include "child_process/running.h"

#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include "child_process/process_group.h"
#include "platform/paths.h"
#include "platform/processes.h"
#include "platform/spawn.h"
#include "platform/temporary_root.h"

namespace child_process {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

TEST(Running, SignalsTheProcessesOfOneExecutable) {
  platform::TemporaryRoot root;
  std::string program = platform::resolve("/sleep");
  std::filesystem::copy_file("/bin/sleep", program);
  EXPECT_THAT(*processes_running(program), IsEmpty());
  int child = platform::spawn({.program = program, .arguments = {"1000"}}).value();
  EXPECT_THAT(*processes_running(platform::resolve("/") + "/./sleep"), ElementsAre(child));

  EXPECT_EQ(signal_processes(program, {}, SIGTERM).value(), false);
  EXPECT_EQ(signal_processes("/bin/sleep", {child}, SIGTERM).value(), false);
  EXPECT_EQ(signal_processes(program, {::getpid(), child}, SIGTERM).value(), true);
  int status = 0;
  ASSERT_EQ(::waitpid(child, &status, 0), child);
  EXPECT_EQ(WTERMSIG(status), SIGTERM);
  EXPECT_EQ(signal_processes(program, {child}, SIGTERM).value(), false);

  std::string self = platform::executable_path(::getpid())->value();
  EXPECT_THAT(*processes_running(self), Contains(::getpid()));
  EXPECT_THAT(*matching_process_ids(self), Not(Contains(::getpid())));
}

// Runs this process as "nobody" for a while.
struct WithoutRights {
  WithoutRights() { EXPECT_EQ(::setresuid(65534, 65534, 0), 0); }
  ~WithoutRights() { EXPECT_EQ(::setresuid(0, 0, 0), 0); }
};

TEST(ProcessGroup, MayHaveGoneButNotRefuse) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root has children that it may lose power over";
  int exited = platform::spawn({.program = "/bin/true"}).value();
  int running = platform::spawn({.program = "/bin/sleep", .arguments = {"1000"}}).value();
  siginfo_t exit = {};
  ::waitid(P_PID, static_cast<id_t>(exited), &exit, WEXITED | WNOWAIT);
  {
    WithoutRights now;
    ASSERT_EQ(::killpg(exited, SIGTERM), -1);
    EXPECT_TRUE(signal_process_group(exited, SIGTERM));
    EXPECT_EQ(signal_process_group(running, SIGTERM).error(), std::errc::operation_not_permitted);
  }
  ::waitpid(exited, nullptr, 0);
  EXPECT_TRUE(signal_process_group(exited, SIGTERM));
  EXPECT_TRUE(signal_process_group(running, SIGTERM));
  int status = 0;
  ::waitpid(running, &status, 0);
  EXPECT_EQ(WTERMSIG(status), SIGTERM);
}

}  // namespace
}  // namespace child_process
