/*
 * Checks at compile time how many values are counted for a scoped and an unscoped enumeration, and
 * at run time that a value indexes its own row.
 */
#include "text/enum_table.h"

#include <gtest/gtest.h>

#include <cstdint>

namespace text {
namespace {

enum class Colour : std::uint8_t { red, green, blue };
struct Shape {
  enum Kind : std::uint8_t { round, square };
};

static_assert(value_count<Colour> == 3);
static_assert(value_count<Shape::Kind> == 2);

TEST(EnumTable, FindsTheRowOfAValue) {
  constexpr EnumTable<Colour> names{{"red", "green", "blue"}};
  EXPECT_STREQ(names[Colour::blue], "blue");
  constexpr EnumTable<Shape::Kind, int> corners{{0, 4}};
  EXPECT_EQ(corners[Shape::square], 4);
}

}  // namespace
}  // namespace text
