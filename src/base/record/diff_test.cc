/*
 * Checks the exact text of differences, down to the trailing comma and space.
 */
#include "record/diff.h"

#include <gtest/gtest.h>

#include "record/describe.h"

TEST(JsonDiff, TellsWhatChanged) {
  struct {
    std::string_view before, after, difference;
  } cases[] = {
      {R"({"a": 1, "b": [1]})", R"({"a": 2, "b": [1, 2]})", "{a: 1->2, b: Added: [2] , }"},
      {R"({"a": {"b": [0, {"c": null}]}})", R"({"a": {"b": [0, {"c": "x"}]}})",
       R"({a.b.1.c: null->"x", })"},
      {R"({"a": {"b": 1, "c": 2}})", R"({"a": {"d": [3], "e": 4}})",
       "{a: <b> Added: [[3],4] Removed: [1,2], }"},
      {"[1, 2, 3]", "[1]", "{: Removed: [2,3], }"},
      {R"({"a": [1]})", R"({"a": {}})", "{a: [1]->{}, }"},
      {R"({"a": 1, "b": 2})", R"({"b": 2, "a": 1})", "{}"},
      {"null", "5", "{: null->5, }"},
  };
  // The sixth case holds the same members in another order, so it shows that the order of keys
  // does not count as a difference.
  for (const auto& [before, after, difference] : cases)
    EXPECT_EQ(record::diff_json(before, after), difference);
}

TEST(JsonDiff, TakesWhateverCanBeWritten) {
  // Only the second element differs, so the path is its index, 1.
  EXPECT_EQ(record::diff_string<std::vector<int>>({1, 2}, {1, 3}), "{1: 2->3, }");
}
