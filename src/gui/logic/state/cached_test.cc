/*
 * Checks when Cached asks its source and what followers get to see. The test daemon takes a second
 * for each answer, which leaves time to change the value, mark it dirty or replace it while a
 * fetch runs. `asked` records the fetches, `seen` the values that reached a follower.
 */
#include "state/cached.h"

#include <gmock/gmock.h>

#include "async/join.h"
#include "async/testing.h"

namespace state {
namespace {

using async::Task;
using std::chrono::milliseconds;
using std::chrono::seconds;
using testing::ElementsAre;

// Answers after a second, with what was true when it was asked.
struct Daemon {
  int value = 1;
  std::optional<vayl_ipc::IpcError> error;
  std::vector<int> asked;

  Task<vayl_ipc::IpcResult<int>> get() {
    asked.push_back(value);
    const vayl_ipc::IpcResult<int> answer =
        error ? vayl_ipc::IpcResult<int>(std::unexpected(*error)) : value;
    co_await async::sleep(seconds(1));
    co_return answer;
  }
};

ASYNC_TEST(Cached, AsksOnceForAll) {
  Daemon daemon;
  Cached<int> cached("value", [&] { return daemon.get(); });
  cached.mark_dirty();  // nobody wants it yet
  auto [first, second] = co_await async::join(cached.get(), cached.get());
  // Both calls join one fetch and get 1 each; the third get() is served from the cache.
  EXPECT_EQ(*first + *second, 2);
  EXPECT_EQ(co_await cached.get(), 1);
  EXPECT_THAT(daemon.asked, ElementsAre(1));
}

ASYNC_TEST(Cached, NeverGivesWhatWasTrueBeforeAChange) {
  Daemon daemon;
  Cached<int> cached("value", [&] { return daemon.get(); });
  std::vector<int> seen;
  auto following = cached.latest().follow_changes([&](auto value) { seen.push_back(*value); });
  auto reading = async::spawn_local("reading", cached.get());
  co_await async::sleep(milliseconds(1));
  daemon.value = 2;
  // The running fetch will bring 1, but its version is outdated by then, so it asks again and the
  // reader gets 2. No follower sees the 1.
  cached.mark_dirty();
  EXPECT_EQ((co_await reading.wait()).value(), 2);

  daemon.value = 3;
  cached.mark_dirty();
  co_await async::sleep(seconds(2));
  EXPECT_THAT(seen, ElementsAre(2, 3));
  EXPECT_THAT(daemon.asked, ElementsAre(1, 2, 3));

  cached.mark_dirty();
  co_await async::sleep(milliseconds(1));
  // The fetch under way was asked while the value was 3. put() raises the version and clears the
  // dirty mark, so that fetch drops its 3 and gives 4 as well.
  cached.put(4);  // also in place of what is being fetched
  EXPECT_EQ(co_await cached.get(), 4);
  co_await async::sleep(seconds(2));
  EXPECT_THAT(seen, ElementsAre(2, 3, 4));
}

ASYNC_TEST(Cached, TriesAgainWhatMayPass) {
  Daemon daemon;
  Cached<int> cached("value", [&] { return daemon.get(); });
  daemon.error = vayl_ipc::Timeout();
  cached.keep_fresh();
  // Asked at 0 and 2 seconds, failed at 1 and 3; the second pause would last until 5.
  co_await async::sleep(seconds(4));  // after pauses of one second and two
  EXPECT_EQ(daemon.asked.size(), 2u);
  // get() does not wait for the pause to end: it asks at once and hands on the error.
  EXPECT_EQ((co_await cached.get()).error(), vayl_ipc::IpcError(vayl_ipc::Timeout()));
  daemon.error.reset();
  co_await async::sleep(seconds(10));
  EXPECT_EQ(cached.latest().value(), 1);

  daemon.error = vayl_ipc::Timeout();
  cached.mark_dirty();
  // The pauses start over at one second. Failures come at 1, 3, 6 and 11 seconds, so the pause of
  // eight would last until 19.
  co_await async::sleep(seconds(13));  // the pause of eight seconds has begun
  daemon = {.value = 2};
  cached.mark_dirty();
  // Just over the second that a fetch takes: it passes only if mark_dirty() has cut the pause
  // short.
  co_await async::sleep(milliseconds(1001));
  EXPECT_EQ(cached.latest().value(), 2);

  // Not an error that passes by itself, so there is one attempt in 100 seconds, and the last good
  // value stays.
  daemon.error = vayl_ipc::DaemonUnavailable{"gone"};
  daemon.asked.clear();
  cached.mark_dirty();
  co_await async::sleep(seconds(100));
  EXPECT_EQ(daemon.asked.size(), 1u);
  EXPECT_EQ(cached.latest().value(), 2);
}

}  // namespace
}  // namespace state
