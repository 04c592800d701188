/*
 * Checks the set against a plain bitset through random inserts and erasures, then checks what a
 * set with a capacity forgets.
 */
#include "corvel_wire/range_set.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bitset>
#include <random>

namespace corvel_wire {
namespace {

TEST(RangeSet, AgreesWithASetOfBits) {
  std::minstd_rand random(1);
  RangeSet set;
  std::bitset<64> model;
  for (int step = 0; step < 5000; ++step) {
    // A start of at most 55 and a size of at most 8 keep every end within the 64 bits of the
    // model.
    const std::uint64_t start = random() % 56;
    const Range range{start, start + random() % 9};
    const bool inserts = random() % 2;
    std::uint64_t changed = 0;
    for (auto value = range.start; value < range.end; ++value) {
      changed += model[value] != inserts;
      model[value] = inserts;
    }
    ASSERT_EQ(inserts ? set.insert(range) : set.erase(range), changed);

    for (std::uint64_t value = 0; value < 64; ++value) ASSERT_EQ(set.contains(value), model[value]);
    // A set bit whose lower neighbour is clear starts a range, so counting those bits counts the
    // ranges.
    ASSERT_EQ(set.ranges().size(), (model & ~(model << 1)).count()) << "ranges that touch are one";
    ASSERT_EQ(set.prefix_end(), std::countr_one(model.to_ullong()));
  }
}

TEST(RangeSet, AFullOneForgetsItsLowestRange) {
  RangeSet set(2);
  // {9, 10} pushes out {1, 3}; {10, 11} only extends the last range and pushes out nothing.
  for (Range range : {Range{1, 3}, {5, 7}, {9, 10}, {10, 11}}) set.insert(range);
  EXPECT_THAT(set.ranges(), ::testing::ElementsAre(Range{5, 7}, Range{9, 11}));
  set.insert({0, 1});
  EXPECT_THAT(set.ranges(), ::testing::ElementsAre(Range{0, 1}, Range{9, 11}));
}

}  // namespace
}  // namespace corvel_wire
