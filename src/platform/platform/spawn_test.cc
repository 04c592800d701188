/*
 * Starts real programs and checks them from outside, through /proc, wait statuses and the files
 * that they leave. Most children are held by a TestChild, which kills and reaps them. That matters
 * beyond the single test, since FailureLeavesNoChild expects this process to have no child at all.
 */
#include "platform/spawn.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <gmock/gmock.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/descriptor.h"
#include "platform/paths.h"
#include "platform/processes.h"
#include "platform/temporary_root.h"
#include "platform/test_child.h"

namespace platform {

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

std::string content(const std::string& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

std::string proc(int process, std::string_view file) {
  return fmt::format("/proc/{}/{}", process, file);
}

// Also when it stopped only now.
bool is_stopped(int child) {
  // Without WNOHANG this waits until the child stops; WNOWAIT leaves the report in place for a
  // later wait.
  siginfo_t change = {};
  return waitid(P_PID, child, &change, WSTOPPED | WNOWAIT) == 0 && change.si_code == CLD_STOPPED;
}

}  // namespace

TEST(Spawn, SuspendedChildRunsNothingBeforeItIsResumed) {
  TemporaryRoot root;
  std::string trace = resolve("/trace");
  Command touch = {.program = "/usr/bin/touch", .arguments = {trace}, .suspended = true};

  // Two of the same: one dies while stopped and must leave no trace, the other shows that the
  // command does create the file.
  TestChild killed(touch);
  TestChild resumed(touch);
  EXPECT_EQ(executable_path(resumed.id), "/usr/bin/touch");
  EXPECT_TRUE(is_stopped(resumed.id));
  // Time enough for a child that was running by mistake to create the file.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  kill(killed.id, SIGKILL);
  // In a raw status the signal that ended the child stands in the low bits, so it equals SIGKILL
  // itself.
  EXPECT_EQ(killed.wait(), SIGKILL);
  EXPECT_FALSE(fs::exists(trace));

  EXPECT_TRUE(resume(resumed.id));
  EXPECT_EQ(resumed.wait(), 0);
  EXPECT_TRUE(fs::exists(trace));
}

TEST(Spawn, ChildGetsWhatItIsGivenAndNothingElse) {
  TemporaryRoot root;
  // Without O_CLOEXEC, so that it would pass through exec if spawn did not see to it. Ignored and
  // blocked signals, set up next, would pass as well.
  Descriptor leak(open("/dev/zero", O_RDONLY));
  auto old_handler = signal(SIGPIPE, SIG_IGN);
  sigset_t blocked, old_mask;
  sigemptyset(&blocked);
  sigaddset(&blocked, SIGTERM);
  pthread_sigmask(SIG_BLOCK, &blocked, &old_mask);

  TestChild running({.program = "/bin/sleep", .arguments = {"60"}});
  TestChild suspended({.program = "/bin/sleep",
                       .arguments = {"60"},
                       .environment = {"A=b"},
                       .directory = resolve("/tmp"),
                       .suspended = true});
  for (int child : {running.id, suspended.id}) {
    std::string status = content(proc(child, "status"));
    EXPECT_THAT(status, HasSubstr("SigBlk:\t0000000000000000\nSigIgn:\t0000000000000000\n"));
    EXPECT_EQ(getpgid(child), child);
  }
  // Counted in the suspended child, which has not run far enough to open files of its own.
  EXPECT_EQ(std::distance(fs::directory_iterator(proc(suspended.id, "fd")), {}), 3);
  EXPECT_EQ(fs::read_symlink(proc(suspended.id, "fd/2")), "/dev/null");
  EXPECT_EQ(fs::read_symlink(proc(suspended.id, "cwd")), resolve("/tmp"));
  // Entries in environ end with a NUL, which would cut a literal short; '#' holds its place until
  // the next line.
  std::string environment = "A=b#PLATFORM_ROOT=" + platform::root() + "#";
  std::ranges::replace(environment, '#', '\0');
  EXPECT_EQ(content(proc(suspended.id, "environ")), environment);

  pthread_sigmask(SIG_SETMASK, &old_mask, nullptr);
  signal(SIGPIPE, old_handler);
}

TEST(Spawn, StreamsMayBeTheParentsOwn) {
  TemporaryRoot root;
  std::ofstream(resolve("/text")) << "text";
  Descriptor text(open(resolve("/text").c_str(), O_RDONLY));
  Descriptor copy(open(resolve("/copy").c_str(), O_WRONLY | O_CREAT, 0600));

  // The descriptor that becomes the child's output is this process's standard input.
  Descriptor input(dup(0));
  // The child's input has to go to 0, where its output still is. Were the streams put in place one
  // by one, the text would replace the copy before it had been moved to 1.
  dup2(copy.get(), 0);
  TestChild cat({.program = "/bin/cat", .input = text.get(), .output = 0});
  dup2(input.get(), 0);
  EXPECT_EQ(cat.wait(), 0);
  EXPECT_EQ(content(resolve("/copy")), "text");
}

TEST(Spawn, FailureLeavesNoChild) {
  // The cases fail at different steps: in exec, in chdir, in duplicating a stream, and, for the
  // NUL, before there is a child.
  const std::pair<Command, std::errc> cases[] = {
      {{.program = "/no/such/program"}, std::errc::no_such_file_or_directory},
      {{.program = "/etc/passwd"}, std::errc::permission_denied},
      {{.program = "/bin/true", .directory = "/no/such"}, std::errc::no_such_file_or_directory},
      {{.program = "/bin/true", .output = 999}, std::errc::bad_file_descriptor},
      {{.program = "/bin/true", .arguments = {{"a\0b", 3}}}, std::errc::invalid_argument},
  };
  // Bound by value, so the command can be changed although the cases are const.
  for (auto [command, error] : cases) {
    for (bool suspended : {false, true}) {
      command.suspended = suspended;
      EXPECT_EQ(spawn(command).error(), error) << command.program;
    }
  }
  // -1 means that there are no children; a running one would give 0, a zombie its id.
  EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1);
}

TEST(Spawn, ManyThreadsAtOnce) {
  auto spawn_some = [](int thread) {
    for (int i = 0; i < 10; ++i) {
      TestChild child({.program = "/bin/sh",
                       .arguments = {"-c", fmt::format("exit {}", thread)},
                       .suspended = i % 2 == 0});
      if (i % 2 == 0) EXPECT_TRUE(resume(child.id));
      // An exit code stands in the second byte of the status: thread 3 expects 768. A different
      // code for each thread would reveal children that were mixed up.
      EXPECT_EQ(child.wait(), thread << 8);
    }
  };
  std::jthread threads[8];
  for (int i = 0; i < 8; ++i) threads[i] = std::jthread(spawn_some, i);
}

// Code that waits for any child takes reports which are not its own.
TEST(Spawn, SuspendsThoughOthersWaitForAnyChild) {
  std::atomic<bool> done = false;
  std::jthread thief([&] {
    while (!done) waitpid(-1, nullptr, WNOHANG);
  });
  for (int i = 0; i < 30; ++i) {
    auto child = spawn({.program = "/bin/false", .suspended = true});
    ASSERT_TRUE(child);
    // The stopped child cannot end by itself, so its id still names it here.
    EXPECT_EQ(kill(*child, SIGKILL), 0);
  }
  done = true;
  thief.join();
  // Reaps what the other thread left, until no child remains.
  while (waitpid(-1, nullptr, 0) > 0) {
  }
}

TEST(Spawn, ExecReplacesTheProcess) {
  int child = fork();
  // If exec returns, the copy of the test program must end here rather than go on with the tests.
  if (child == 0) _exit(exec("/bin/sh", {"-c", "exit $CODE"}, {"CODE=7"}).value());
  int status = 0;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 7 << 8);
  EXPECT_EQ(exec("/no/such/program", {}, {}), std::errc::no_such_file_or_directory);
}

}  // namespace platform
