/*
 * Checks the parsing of natural numbers and both text forms of reals: fixed cases sit near the
 * limits where the form changes, and random values must survive a round trip through std::strtod.
 */
#include "text/number.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <random>

namespace {

std::string real(auto value) {
  std::string out;
  text::append_real(out, value);
  return out;
}

}  // namespace

TEST(Number, NaturalsAreDigitsOnly) {
  EXPECT_EQ(text::parse_natural("0"), 0);
  EXPECT_EQ(text::parse_natural("007"), 7);
  // The largest 64-bit value parses; one more, the last text in the loop below, overflows.
  EXPECT_EQ(text::parse_natural("18446744073709551615"), UINT64_MAX);
  EXPECT_EQ(text::parse_natural("Ff", 16), 255);
  for (std::string_view text : {"", "+1", "-1", " 1", "1 ", "1.0", "0x1", "18446744073709551616"}) {
    EXPECT_EQ(text::parse_natural(text), std::nullopt) << text;
  }
}

TEST(Number, RealIsShortAndNeverLooksLikeAnInteger) {
  struct Case {
    double value;
    std::string_view text;
  };
  // Around the limits, 0.00001 is still plain while 0.0000012 has an exponent, and 1e15 is plain
  // while 1e16 is not.
  for (auto [value, text] : {
           Case{0, "0.0"},
           Case{-0.0, "-0.0"},
           Case{1, "1.0"},
           Case{-25, "-25.0"},
           Case{0.1, "0.1"},
           Case{0.1 + 0.2, "0.30000000000000004"},
           Case{12.345, "12.345"},
           Case{0.00001, "0.00001"},
           Case{0.0000012, "1.2e-6"},
           Case{1e-7, "1e-7"},
           Case{1e15, "1000000000000000.0"},
           Case{1234567890123456, "1234567890123456.0"},
           Case{1e16, "1e16"},
           Case{1.5e300, "1.5e300"},
           Case{std::numeric_limits<double>::max(), "1.7976931348623157e308"},
           Case{std::numeric_limits<double>::denorm_min(), "5e-324"},
       }) {
    EXPECT_EQ(real(value), text);
  }
  // Widened to double, 0.1f would need more digits than this.
  EXPECT_EQ(real(0.1f), "0.1");
  EXPECT_EQ(real(std::nan("")), "NaN");
  EXPECT_EQ(real(-HUGE_VAL), "-inf");
  EXPECT_EQ(real(16777216.0f), "16777216.0");
}

TEST(Number, EveryRealReadsBack) {
  // A fixed seed gives the same values in each run.
  std::mt19937_64 random(7);
  for (int i = 0; i < 100'000; ++i) {
    double value = std::bit_cast<double>(random());
    // Random bits can also make a NaN, which equals nothing, or an infinity.
    if (!std::isfinite(value)) continue;
    ASSERT_EQ(std::strtod(real(value).c_str(), nullptr), value) << real(value);
  }
}

TEST(Number, PlainFormHasNoExponent) {
  EXPECT_EQ(text::plain_number(2), "2");
  EXPECT_EQ(text::plain_number(-0.5), "-0.5");
  EXPECT_EQ(text::plain_number(98.25), "98.25");
  EXPECT_EQ(text::plain_number(1e-7), "0.0000001");
  // The digits are 15 and the point is 18, so sixteen zeros follow.
  EXPECT_EQ(text::plain_number(1.5e17), "150000000000000000");
  EXPECT_EQ(text::plain_number(std::nan("")), "NaN");
}
