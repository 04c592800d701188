/*
 * Checks how values and events reach followers when a follower itself sets, follows, lets go or
 * destroys what it follows. The callbacks push what they are told into vectors, whose order is
 * then compared. The last test waits in one task while another sets the values.
 */
#include "state/state.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "state/events.h"
#include "state/until.h"

namespace state {
namespace {

using testing::ElementsAre;

TEST(State, TellsFollowersOfTheLatestValueOnce) {
  State<int> state(1);
  std::vector<int> first, second;
  // The 1 told at once makes it set 2 before it is added as a follower; follow() then sees the
  // newer version and tells it 2 as well.
  auto doubling = state.follow([&](int value) {
    first.push_back(value);
    if (value % 2) state.set(2 * value);
  });
  auto following = state.follow_changes([&](int value) { second.push_back(value); });
  state.set(2);
  state.set(3);
  EXPECT_THAT(first, ElementsAre(1, 2, 3, 6));
  EXPECT_THAT(second, ElementsAre(6));  // 3 had been replaced before its turn came
}

TEST(State, FollowersMayComeGoAndOutliveIt) {
  auto state = std::make_unique<State<std::string>>("a");
  std::vector<std::string> seen;
  Following other, late;
  auto killing = state->follow_changes([&](const std::string& value) {
    // Lets go of the other follower before its turn, so that one does not hear of "b".
    other = {};
    late = state->follow([&](const std::string& now) { seen.push_back("late " + now); });
    // set() is still running here and keeps the shared part alive through its own pointer.
    if (value == "c") state.reset();
  });
  other = state->follow([&](const std::string& value) { seen.push_back("other " + value); });
  state->set("b");
  state->set("c");
  EXPECT_EQ(state, nullptr);
  EXPECT_THAT(seen, ElementsAre("other a", "late b", "late c"));
}

TEST(Events, AreToldInTheirOrderToThoseWhoFollow) {
  Events<int> events;
  std::vector<int> first, second;
  auto counting = events.follow([&](int event) {
    first.push_back(event);
    if (event < 3) events.tell(event + 1);
  });
  // Comes after the first follower, yet is told 1 before the 2 that the first tells from within.
  auto following = events.follow([&](int event) { second.push_back(event); });
  events.tell(1);
  following = {};
  events.tell(7);
  EXPECT_THAT(first, ElementsAre(1, 2, 3, 7));
  EXPECT_THAT(second, ElementsAre(1, 2, 3));
}

async::Task<> set_later(State<int>* state) {
  for (int value = 1; value <= 5; ++value) {
    co_await async::sleep(std::chrono::seconds(1));
    state->set(value);
  }
}

ASYNC_TEST(State, CanBeWaitedFor) {
  State<int> state;
  auto setting = async::spawn_local("setting", set_later(&state));
  EXPECT_EQ(co_await until(&state, [](int value) { return value >= 3; }), 3);
  // 3 is still the present value; a wait for the next change alone would give 4.
  EXPECT_EQ(co_await until(&state, [](int value) { return value >= 3; }), 3);
}

}  // namespace
}  // namespace state
