/*
 * Checks that a line feed is added only where it is missing, that an invalid byte is replaced, and
 * how a box looks.
 */
#include "text/lines.h"

#include <gtest/gtest.h>

using namespace text;

TEST(Lines, EndWithOneLineFeed) {
  EXPECT_EQ(with_trailing_newline(""), "\n");
  EXPECT_EQ(with_trailing_newline("a"), "a\n");
  EXPECT_EQ(with_trailing_newline("a\n"), "a\n");
  EXPECT_EQ(with_trailing_newline("\xff"), "\uFFFD\n");
}

TEST(Lines, DrawABox) {
  EXPECT_EQ(draw_rectangle_with_text("abc"), "+-------+\n|  abc  |\n+-------+\n");
}
