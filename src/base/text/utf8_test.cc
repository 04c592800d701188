/*
 * Checks UTF-8 repair, quoting and trimming against fixed cases. Some string literals are split
 * where the next character would otherwise be read as part of a hexadecimal escape.
 */
#include "text/utf8.h"

#include <gtest/gtest.h>

#include "text/quote.h"
#include "text/trim.h"

TEST(Utf8, ReplacesEachInvalidSequenceOnce) {
  struct Case {
    std::string_view bytes, text;
  };
  // The case that starts with 0xF1 holds three characters cut short, of three, two and one bytes,
  // so three replacements precede the b. In the last case the invalid byte follows eight plain
  // ones, which are checked as one block.
  for (auto [bytes, text] : {
           Case{"", ""},
           Case{"plain text, longer than a word", "plain text, longer than a word"},
           Case{"gr\xc3\xbc\xc3\x9f \xe2\x82\xac \xf0\x9f\x94\x92", "grüß € 🔒"},
           Case{"\xf4\x8f\xbf\xbf", "\U0010FFFF"},
           Case{"a\x80z", "a\uFFFDz"},                  // a tail without a lead
           Case{"\xe2\x82", "\uFFFD"},                  // cut off at the end: one sequence
           Case{"\xf0\x9f\x94!", "\uFFFD!"},            // cut off before another character
           Case{"\xc0\xaf", "\uFFFD\uFFFD"},            // overlong "/"
           Case{"\xe0\x80\xaf", "\uFFFD\uFFFD\uFFFD"},  // the same in three bytes
           Case{"\xed\xa0\x80", "\uFFFD\uFFFD\uFFFD"},  // a surrogate
           Case{"\xf4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},  // above U+10FFFF
           Case{"\xf1\x80\x80\xe1\x80\xc2"
                "b",
                "\uFFFD\uFFFD\uFFFD"
                "b"},
           Case{"12345678\xff"
                "12345678",
                "12345678\uFFFD"
                "12345678"},
       }) {
    EXPECT_EQ(text::lossy_utf8(bytes), text);
    // No input holds U+FFFD itself, so text left unchanged means that the bytes were valid.
    EXPECT_EQ(text::is_utf8(bytes), bytes == text);
  }
}

TEST(Quoted, EscapesQuotesAndControlCharacters) {
  EXPECT_EQ(text::quoted("/usr/bin/uname"), R"("/usr/bin/uname")");
  EXPECT_EQ(text::quoted("a \"b\" \\ 'c'"), R"("a \"b\" \\ 'c'")");
  EXPECT_EQ(text::quoted("\r\n\t"), R"("\r\n\t")");
  // The length is given because the text starts with a zero byte.
  EXPECT_EQ(text::quoted(std::string_view("\0\x1b\x7f", 3)), R"("\u{0}\u{1b}\u{7f}")");
  // U+00A0 lies just past the escaped range and stays.
  EXPECT_EQ(text::quoted("grüß\u0085\u00a0"), "\"grüß\\u{85}\u00a0\"");
}

TEST(Trim, TakesAllWhiteSpaceOfUnicode) {
  EXPECT_EQ(text::trim(" \t\r\n\u2003a \u00a0b\u3000\u0085"), "a \u00a0b");
  EXPECT_EQ(text::trim("\u2028 "), "");
}
