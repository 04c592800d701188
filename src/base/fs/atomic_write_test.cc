/*
 * Checks the replacing of files on a real file system: modes, links, failures and writers killed
 * half way. The tests also list the directory, since a temporary file left behind would show up
 * there as a second name.
 */
#include "fs/atomic_write.h"

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <thread>

#include "fs/directory.h"
#include "fs/file.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace fs {
namespace {

using namespace std::chrono_literals;
using error::IoKind;
using testing::ElementsAre;
using testing::HasSubstr;

// Members are initialized in this order: the root is in place before the directory is made, and
// the target's path is built from the directory.
class AtomicWriteTest : public testing::Test {
 protected:
  std::string read() const { return read_to_string_nofollow(target_).value_or("(unreadable)"); }
  unsigned mode() const {
    struct stat status = {};
    // lstat does not follow a link, so the mode is that of the entry itself.
    EXPECT_EQ(::lstat(target_.c_str(), &status), 0);
    return status.st_mode & 07777;
  }
  std::vector<std::string> names() const { return *read_dir(directory_); }

  platform::TemporaryRoot root_;
  std::string directory_ = *create_dir_all_safe(platform::resolve("/data"));
  std::string target_ = directory_ + "/state.json";
};

TEST_F(AtomicWriteTest, ReplacesTheFileWithTheChosenMode) {
  // With 077 a mode given to open would lose its read bits for others, 0644 becoming 0600; with 0
  // nothing would be cut. The same results under both show that the umask has no say.
  for (mode_t mask : {0, 077}) {
    mode_t before = ::umask(mask);
    EXPECT_TRUE(atomic_write_with(target_, "secret"));
    EXPECT_EQ(mode(), 0600u);
    EXPECT_TRUE(atomic_write_with(target_, "public", {.world_readable = true}));
    EXPECT_EQ(mode(), 0644u);
    ::umask(before);
  }
  EXPECT_EQ(read(), "public");
  EXPECT_THAT(names(), ElementsAre("state.json"));
}

TEST_F(AtomicWriteTest, ReplacesALinkRatherThanWhatItPointsTo) {
  std::string other = directory_ + "/other";
  ASSERT_TRUE(atomic_write_with(other, "mine"));
  ASSERT_EQ(::symlink(other.c_str(), target_.c_str()), 0);
  EXPECT_TRUE(atomic_write_with(target_, "new"));
  EXPECT_EQ(read(), "new");
  EXPECT_EQ(read_to_string_nofollow(other), "mine");
}

TEST_F(AtomicWriteTest, FailuresLeaveEverythingAsItWas) {
  ASSERT_TRUE(atomic_write_with(target_, "old", {.keep_existing = true}));
  auto kept = atomic_write_with(target_, "new", {.keep_existing = true});
  ASSERT_FALSE(kept);
  EXPECT_EQ(kept.error().kind(), IoKind::already_exists);
  // The message names the temporary file, not the target.
  EXPECT_THAT(kept.error().to_text(), HasSubstr(directory_ + "/.tmp"));
  EXPECT_EQ(read(), "old");

  // This fails at the rename, after the temporary file was written, so the listing at the end also
  // proves its removal.
  EXPECT_FALSE(atomic_write_with(directory_, "a file in place of a directory"));
  EXPECT_EQ(atomic_write_with(directory_ + "/none/state", "x").error().kind(), IoKind::not_found);
  auto rootless = atomic_write_with("/", "x");
  EXPECT_EQ(rootless.error().kind(), IoKind::invalid_input);
  EXPECT_EQ(rootless.error().to_text(), "path has no parent directory");
  EXPECT_THAT(names(), ElementsAre("state.json"));
}

// Kills a process that replaces the file again and again, each time in the middle of it.
TEST_F(AtomicWriteTest, AKilledWriterLeavesAWholeFile) {
  // The versions differ in length and letter, so a cut or mixed file equals neither.
  const std::string versions[] = {std::string(1 << 20, 'a'), std::string(700'000, 'b')};
  ASSERT_TRUE(atomic_write_with(target_, versions[0]));
  int interrupted = 0;
  for (int round = 0; round < 8; ++round) {
    pid_t writer = ::fork();
    if (writer == 0) {
      for (int i = 0;; ++i) {
        // _exit skips the destructors and exit handlers that the child has copied from the test.
        if (!atomic_write_with(target_, versions[i % 2])) ::_exit(1);
      }
    }
    auto latest = std::chrono::steady_clock::now() + 5s;
    // A second name means that a write is under way. The time limit keeps a writer that makes none
    // from hanging the test.
    while (names().size() == 1 && std::chrono::steady_clock::now() < latest) {
    }
    // Waits from 0 to 2.1 ms, so that the kills meet different stages of a write.
    std::this_thread::sleep_for(300us * round);
    ::kill(writer, SIGKILL);
    int status = 0;
    ASSERT_EQ(::waitpid(writer, &status, 0), writer);
    // Fails if the writer ended by itself, which it does when a write fails.
    ASSERT_TRUE(WIFSIGNALED(status));

    std::string content = read();
    ASSERT_TRUE(content == versions[0] || content == versions[1]) << content.size() << " bytes";
    for (const std::string& name : names()) {
      if (name == "state.json") continue;
      ++interrupted;
      // The next round again takes a second name as the sign of a write, so leftovers must go
      // first.
      ASSERT_EQ(::unlink((directory_ + '/' + name).c_str()), 0);
    }
  }
  EXPECT_GT(interrupted, 0) << "no kill met a write";
}

}  // namespace
}  // namespace fs
