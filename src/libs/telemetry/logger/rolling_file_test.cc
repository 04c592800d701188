/*
 * Writes small batches through a RollingFile with limits of a few bytes and compares the file and
 * its numbered successors with what is expected. Each test has a temporary root of its own, so the
 * files of one are not seen by another. Failures to roll are provoked with a directory in the way
 * and with a descriptor limit of zero, and show up as warnings on standard error.
 */
#include "logger/rolling_file.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <filesystem>
#include <fstream>

#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace logger {
namespace {

class RollingFiles : public testing::Test {
 protected:
  std::string read(const std::string& suffix = "") const {
    std::ifstream file(path_ + suffix);
    // "none" tells a missing file from an empty one, which gives "".
    return file ? std::string(std::istreambuf_iterator<char>(file), {}) : "none";
  }

  platform::TemporaryRoot root_;
  const std::string path_ = platform::resolve("/log.txt");
};

// Builds a batch in which each end is the offset just after a text: "one\n" and "two\n" give 4 and
// 8. A text with two line feeds still counts as one unit.
Lines lines(std::initializer_list<std::string_view> texts) {
  Lines all;
  for (auto text : texts) {
    all.text += text;
    all.ends.push_back(all.text.size());
  }
  return all;
}

TEST_F(RollingFiles, LeaveTheTargetOfALinkAlone) {
  std::ofstream(path_ + ".target") << "no whole line";
  std::filesystem::create_symlink(path_ + ".target", path_);
  // If the link were followed, opening would cut the unfinished line off its target and leave that
  // empty.
  EXPECT_FALSE(RollingFile::open(path_, {}));
  EXPECT_EQ(read(".target"), "no whole line");
}

TEST_F(RollingFiles, KeepTheLatestLines) {
  auto file = RollingFile::open(path_, {.size = 8, .rolled_files = 2}).value();
  // "one\n" and "two\n" reach the limit of 8, so "three\n" starts a new file. Its 6 bytes are
  // below the limit, so "four\n" still goes in and makes 11.
  file->write(lines({"one\n", "two\n", "three\n", "four\n"}));
  EXPECT_EQ(read(), "three\nfour\n");
  EXPECT_EQ(read(".1"), "one\ntwo\n");
  // Rolls twice: the 16 bytes of the first text fill a file alone, and the second roll pushes
  // "one\ntwo\n" out. "si\nx\n" stays in one piece.
  file->write(lines({"longer than all\n", "five\n", "si\nx\n"}));
  EXPECT_EQ(read(), "five\nsi\nx\n");
  EXPECT_EQ(read(".1"), "longer than all\n");
  EXPECT_EQ(read(".2"), "three\nfour\n");
  EXPECT_EQ(read(".3"), "none");
}

TEST_F(RollingFiles, GoOnWhereTheyWere) {
  std::ofstream(path_) << "full\nto the last\nand cut o";
  // The two whole lines have 5 + 12 = 17 bytes, so the file is full once the cut line is gone, and
  // the next write rolls at once.
  auto file = RollingFile::open(path_, {.size = 17}).value();
  EXPECT_EQ(read(), "full\nto the last\n");
  file->write(lines({"next\n"}));
  EXPECT_EQ(read(".1"), "full\nto the last\n");
  EXPECT_EQ(read(), "next\n");

  // Longer than two of the 4096-byte parts in which the search for the last line feed goes
  // backwards; as there is none, nothing is kept.
  std::ofstream(path_) << std::string(10'000, 'x');
  std::ignore = RollingFile::open(path_).value();
  EXPECT_EQ(read(), "");
}

TEST_F(RollingFiles, AreNotLostWhenTheyCannotRoll) {
  std::filesystem::create_directories(path_ + ".1/in the way");
  std::ofstream(path_ + ".2") << "older\n";
  auto file = RollingFile::open(path_, {.size = 4, .rolled_files = 1}).value();
  testing::internal::CaptureStderr();
  // The failed roll at 4 bytes moves the limit to 8, which "two\n" reaches, so "three\n" brings
  // the second warning.
  file->write(lines({"one\n", "two\n", "three\n"}));
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "WARNING: Failed to rotate logfile " + path_ +
                                                        ": Is a directory (os error 21)\n"
                                                        "WARNING: Failed to rotate logfile " +
                                                        path_ + ": Is a directory (os error 21)\n");
  EXPECT_EQ(read(), "one\ntwo\nthree\n");
}

TEST_F(RollingFiles, KeepTheirNameWhenNoNewOneCanBeOpened) {
  auto file = RollingFile::open(path_, {.size = 4}).value();
  file->write(lines({"one\n"}));
  testing::internal::CaptureStderr();
  rlimit usual;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
  // Only new descriptors are refused; the log file that is already open can still be written.
  rlimit none = {.rlim_cur = 0, .rlim_max = usual.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  file->write(lines({"two\n"}));
  // Has to come before the files are read, which needs descriptors again.
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "WARNING: Failed to rotate logfile " + path_ + ": Too many open files (os error 24)\n");
  EXPECT_EQ(read(), "one\ntwo\n");
  EXPECT_EQ(read(".1"), "none");
  file->write(lines({"three\n"}));
  EXPECT_EQ(read(), "three\n");
  EXPECT_EQ(read(".1"), "one\ntwo\n");
}

TEST_F(RollingFiles, BecomePrivateWhenTheyWereNot) {
  for (const char* end : {"", ".1"}) {
    std::ofstream(path_ + end) << "line\n";
    std::filesystem::permissions(path_ + end, std::filesystem::perms(0644));
  }
  // The current file and the rolled one are changed in different places, so both are checked.
  ASSERT_TRUE(RollingFile::open(path_, {}, /*is_private=*/true));
  for (const char* end : {"", ".1"})
    EXPECT_EQ(std::filesystem::status(path_ + end).permissions(), std::filesystem::perms(0600));
}

TEST_F(RollingFiles, NeedTheirDirectory) {
  EXPECT_EQ(RollingFile::open(path_ + "/log.txt").error(), std::errc::no_such_file_or_directory);
}

}  // namespace
}  // namespace logger
