/*
 * Checks the selection of recent captures on real files in a temporary root. One test makes more
 * files than the format allows and expects the oldest to drop out, and the other gives files to
 * two users and expects the limit to apply after the choice of the owner. The second needs root,
 * so its body is a coroutine that a plain test starts only when it can work.
 */
#include "captures/recent.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "async/blocking.h"
#include "async/testing.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"

namespace captures {
namespace {

ASYNC_TEST(RecentCaptures, AreTheNewestFilesOfEachFormat) {
  platform::TemporaryRoot root;
  EXPECT_TRUE((co_await recent_captures(CaptureFormat::pcap()))->empty());

  const std::string directory = paths::packet_capture_path();
  std::filesystem::create_directories(directory);
  // One more than the six that packet captures are allowed. They are made in order of age, so "1"
  // is the one to drop out.
  for (const char* name : {"1", "2", "3", "4", "5", "6", "7"}) {
    std::ofstream(directory + '/' + name) << "capture";
    // File systems tell apart what was made some milliseconds apart.
    co_await async::blocking([] { std::this_thread::sleep_for(std::chrono::milliseconds(15)); });
  }
  // Made last, so it would take a place among the newest if links counted.
  std::filesystem::create_symlink("1", directory + "/link");
  std::vector<std::string> names;
  for (const auto& [name, path] : (co_await recent_captures(CaptureFormat::pcap())).value()) {
    EXPECT_EQ(path, directory + '/' + name);
    names.push_back(name);
  }
  EXPECT_THAT(names, testing::UnorderedElementsAre("2", "3", "4", "5", "6", "7"));

  std::filesystem::create_directories(paths::traceroutes_path());
  std::ofstream(paths::traceroutes_path() + "/edge.txt") << "hops";
  EXPECT_THAT((co_await recent_captures(CaptureFormat::traceroute())).value().front().name,
              testing::MatchesRegex("[0-9]{8}-[0-9]{6}-edge.txt"));
}

async::Task<> find_own_captures() {
  platform::TemporaryRoot root;
  const std::string directory = paths::packet_capture_path();
  std::filesystem::create_directories(directory);
  // ASSERT_EQ returns from the function around it with a plain return, which a coroutine must not
  // contain, so it sits in this lambda. A failure leaves only the lambda.
  const auto write = [&](const std::string& name, std::uint32_t owner, std::chrono::hours age) {
    const std::string path = directory + '/' + name;
    std::ofstream(path) << "capture";
    ASSERT_EQ(::chown(path.c_str(), owner, owner), 0);
    std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now() - age);
  };
  write("own", 501, std::chrono::hours(2));
  // 170 hours is past the limit of 24, so the right owner alone is not enough.
  write("of-last-week", 501, std::chrono::hours(170));  // however late the file came here
  // Ten newer files would fill all six places if the list were cut before the owner is looked at,
  // and "own" would be missing.
  for (int i = 0; i < 10; ++i) write("other" + std::to_string(i), 502, std::chrono::hours(1));

  const auto own = (co_await recent_captures(CaptureFormat::pcap(), users::UserId{501})).value();
  EXPECT_THAT(own, testing::ElementsAre(testing::Field(&RecentCapture::name, "own")));
}

TEST(RecentCaptures, OfAUserAreFoundAmongNewerOnesOfOthers) {
  // GTEST_SKIP also returns plainly, so the question is asked here and not in the coroutine.
  if (::geteuid() != 0) GTEST_SKIP() << "only root can make files of other users";
  async::Runtime({.test_clock = true}).block_on(find_own_captures());
}

}  // namespace
}  // namespace captures
