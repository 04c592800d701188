/*
 * Checks hex and Base64 in both directions against fixed texts, and then that inexact input is
 * refused with the right error. The tables of cases run through one loop each, and SCOPED_TRACE
 * names the case that failed.
 */
#include <gtest/gtest.h>

#include "text/base64.h"
#include "text/hex.h"

using text::Base64;
using text::Base64Error;

namespace {

std::vector<std::uint8_t> bytes(std::string_view text) { return {text.begin(), text.end()}; }

}  // namespace

TEST(Hex, WritesAndReadsBytes) {
  std::vector<std::uint8_t> all = {0x00, 0x09, 0x0a, 0x7f, 0xff};
  EXPECT_EQ(text::to_hex(all), "00090a7fff");
  // Digits are read in either case, even mixed, though they are written in lower case.
  EXPECT_EQ(text::from_hex("00090A7fFf"), all);
  EXPECT_EQ(text::from_hex(""), bytes(""));
}

TEST(Hex, SaysWhatIsWrong) {
  EXPECT_EQ(text::from_hex("abc").error(), "Odd number of digits");
  // Positions count from 0. This text has an even length, so it is the character that gets
  // reported.
  EXPECT_EQ(text::from_hex("ab:c").error(), "Invalid character ':' at position 2");
  EXPECT_EQ(text::from_hex("0x").error(), "Invalid character 'x' at position 1");
}

TEST(Base64, WritesAndReadsEveryForm) {
  struct Case {
    std::string_view plain, padded, bare;
  };
  // Covers each remainder of a length divided by three: one byte over needs two padding
  // characters, two bytes need one, and whole groups none, which makes both spellings equal.
  for (auto [plain, padded, bare] : {
           Case{"", "", ""},
           Case{"f", "Zg==", "Zg"},
           Case{"fo", "Zm8=", "Zm8"},
           Case{"foo", "Zm9v", "Zm9v"},
           Case{"foobar", "Zm9vYmFy", "Zm9vYmFy"},
       }) {
    SCOPED_TRACE(plain);
    EXPECT_EQ(text::to_base64(bytes(plain)), padded);
    EXPECT_EQ(text::from_base64(padded), bytes(plain));
    EXPECT_EQ(text::to_base64(bytes(plain), Base64::url), bare);
    EXPECT_EQ(text::from_base64(bare, Base64::url), bytes(plain));
    EXPECT_EQ(text::from_base64(padded, Base64::optional_padding), bytes(plain));
    EXPECT_EQ(text::from_base64(bare, Base64::optional_padding), bytes(plain));
  }

  // These bits split into 62, 63, 62, 63, the two values for which the alphabets differ.
  std::vector<std::uint8_t> high = {0xfb, 0xff, 0xbf};
  EXPECT_EQ(text::to_base64(high), "+/+/");
  EXPECT_EQ(text::to_base64(high, Base64::url), "-_-_");
  EXPECT_EQ(text::from_base64("+/+/"), high);
  EXPECT_EQ(text::from_base64("-_-_", Base64::url), high);
}

TEST(Base64, RefusesWhatIsNotExact) {
  struct Case {
    std::string_view text;
    Base64 form;
    Base64Error error;
  };
  // Only padding at the very end is taken off, so in "Zg==Zg==" the inner "=" counts as an invalid
  // character. "====" loses four, more than the two allowed. In "Zm9" the last symbol is 111101,
  // and its two bits left over, 01, are not zero.
  for (auto [text, form, error] : {
           Case{"Zg", Base64::standard, Base64Error::invalid_padding},
           Case{"Zg=", Base64::optional_padding, Base64Error::invalid_padding},
           Case{"Z===", Base64::standard, Base64Error::invalid_padding},
           Case{"====", Base64::standard, Base64Error::invalid_padding},
           Case{"Zg==Zg==", Base64::standard, Base64Error::invalid_character},
           Case{"Zm 9vYmF", Base64::standard, Base64Error::invalid_character},
           Case{"-_-_", Base64::standard, Base64Error::invalid_character},
           Case{"+/+/", Base64::url, Base64Error::invalid_character},
           Case{"Zg==", Base64::url, Base64Error::invalid_character},
           Case{"Zm9vY", Base64::url, Base64Error::truncated},
           Case{"Zh==", Base64::standard, Base64Error::stray_bits},
           Case{"Zm9", Base64::url, Base64Error::stray_bits},
       }) {
    SCOPED_TRACE(text);
    auto read = text::from_base64(text, form);
    // Stops the test here when the text was accepted, since there would be no error to read below.
    ASSERT_FALSE(read);
    EXPECT_EQ(read.error(), error);
  }
}
