/*
 * Compares whole drawn tables with the expected text, so a change of width, rule or style shows.
 */
#include "table_printer/table.h"

#include <gtest/gtest.h>

namespace table_printer {
namespace {

TEST(Table, ColumnsAreAsWideAsTheirCellsLookAndRowsAsTallAsTheirLines) {
  // "東京1" takes 2 + 2 + 1 = 5 columns and sets the width; the combining accent takes none, so that
  // cell gets one more blank.
  EXPECT_EQ(draw({"Host", "Tags"}, {{"東京1", "a\nbb: ccc"}, {"cafe\u0301", ""}}, false),
            "╭───────┬─────────╮\n"
            "│ Host  │ Tags    │\n"
            "├───────┼─────────┤\n"
            "│ 東京1 │ a       │\n"
            "│       │ bb: ccc │\n"
            "├───────┼─────────┤\n"
            "│ cafe\u0301  │         │\n"
            "╰───────┴─────────╯");
}

TEST(Table, OnlyHeadersHaveAStyleWhateverTheCellsHold) {
  // Escape, tab and the invalid byte become one U+FFFD each, which makes the cell six columns
  // wide. The bold codes do not count towards the padding.
  EXPECT_EQ(draw({"A"}, {{"\x1b[2J\t\xff"}}, true),
            "╭────────╮\n"
            "│ \x1b[1mA\x1b[22m      │\n"
            "├────────┤\n"
            "│ \ufffd[2J\ufffd\ufffd │\n"
            "╰────────╯");
}

TEST(Table, WithoutRowsHasItsHeaders) { EXPECT_EQ(draw({"A"}, {}, false), "╭───╮\n│ A │\n╰───╯"); }

TEST(Table, EmptyTextsAreNotSeparated) {
  EXPECT_EQ(comma_separated({"", "a", "", "b", ""}), "a, b");
  EXPECT_EQ(newline_separated({"", ""}), "");
}

}  // namespace
}  // namespace table_printer
