/*
 * Checks the size policy on files with chosen sizes and ages, the exclusive file lock, and the
 * limit on open descriptors. The fixture gives each of its tests a fresh directory below a
 * temporary root. The last test changes a limit of the whole process and must put it back.
 */
#include "fs/limit.h"

#include <gmock/gmock.h>

#include <chrono>
#include <filesystem>
#include <thread>

#include "fs/directory.h"
#include "fs/file.h"
#include "fs/lock.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace fs {
namespace {

using namespace std::chrono_literals;
using testing::UnorderedElementsAre;

class LimitTest : public testing::Test {
 protected:
  // Sets the age explicitly, so that the order does not hang on how fast the files are written or
  // how fine the clock is.
  void write(const std::string& name, std::size_t size, int minutes_old) {
    std::string path = directory_ + '/' + name;
    ASSERT_TRUE(create_file_nofollow(path)->write_all(std::string(size, 'x')));
    std::filesystem::last_write_time(
        path, std::filesystem::file_time_type::clock::now() - std::chrono::minutes(minutes_old));
  }

  // Must stand before directory_: members are made in this order, and the path is resolved under
  // the temporary root.
  platform::TemporaryRoot root_;
  std::string directory_ = *create_dir_all_safe(platform::resolve("/captures"));
};

TEST_F(LimitTest, DeletesTheOldestUntilTheRestFits) {
  // From oldest to newest these are b, c, a, which is neither the order of names nor that of
  // creation.
  write("b", 10, 3);
  write("a", 10, 1);
  write("c", 10, 2);
  ASSERT_TRUE(create_dir_all_safe(directory_ + "/directory"));
  // Exactly 30 bytes fit a budget of 30; one byte less costs the oldest file.
  EXPECT_TRUE(enforce_dir_policy(directory_, 30));
  EXPECT_THAT(*read_dir(directory_), UnorderedElementsAre("a", "b", "c", "directory"));
  EXPECT_TRUE(enforce_dir_policy(directory_, 29));
  EXPECT_THAT(*read_dir(directory_), UnorderedElementsAre("a", "c", "directory"));
  // c is older than a but spared, so a goes, and the 10 bytes of c just fit.
  EXPECT_TRUE(enforce_dir_policy(directory_, 10, {"c"}));
  EXPECT_THAT(*read_dir(directory_), UnorderedElementsAre("c", "directory"));
  EXPECT_TRUE(enforce_dir_policy(directory_, 0));
  EXPECT_THAT(*read_dir(directory_), UnorderedElementsAre("directory"));
}

TEST_F(LimitTest, LeavesAloneWhatIsNoDirectory) {
  write("a", 10, 1);
  std::string link = platform::resolve("/link");
  std::filesystem::create_symlink(directory_, link);
  // With a budget of 0, following the link would delete "a".
  EXPECT_TRUE(enforce_dir_policy(link, 0));
  EXPECT_TRUE(enforce_dir_policy(directory_ + "/a", 0));
  EXPECT_THAT(*read_dir(directory_), UnorderedElementsAre("a"));
  EXPECT_EQ(enforce_dir_policy(directory_ + "/none", 0).error().kind(), error::IoKind::not_found);
}

TEST_F(LimitTest, OneLocksAtATime) {
  std::string path = directory_ + "/locks/one";
  // flock belongs to the open file and not to the process, so a second open in another thread has
  // to wait as another process would.
  auto first = lock_exclusive_blocking(path);
  ASSERT_TRUE(first);
  std::atomic<bool> locked = false;
  std::thread second([&] {
    EXPECT_TRUE(lock_exclusive_blocking(path));
    locked = true;
  });
  std::this_thread::sleep_for(50ms);
  EXPECT_FALSE(locked);
  // Assigning an error destroys the held lock. Without this the thread would wait for ever and
  // join would not return.
  first = std::unexpected(error::IoKind::other);
  second.join();
}

TEST(OpenFdLimit, IsSetOrSaysWhatWasRefused) {
  OpenFdLimit before = OpenFdLimit::current().value();
  // Lowers only the soft limit; a process without privileges could not raise the hard one again at
  // the end.
  EXPECT_TRUE((OpenFdLimit{100, before.hard}.enforce()));
  EXPECT_EQ(OpenFdLimit::current()->soft, 100U);
  // The system refuses a soft limit above the hard one.
  EXPECT_THAT(
      (OpenFdLimit{200, 100}.enforce().error().to_text()),
      testing::MatchesRegex("Failed to enforce file descriptor limit: err=.*, soft=200, hard=100"));
  EXPECT_TRUE(before.enforce());
}

}  // namespace
}  // namespace fs
