/*
 * Checks how moments and durations are read, compared, limited and written. Texts go through
 * parse, which records a refusal as a test failure, and are compared with what to_text writes or
 * with moments built from sample. Where a test holds a table, each case puts the input beside the
 * expected text. The limits of 64-bit nanoseconds get cases of their own, for moments as well as
 * for durations.
 */
#include "timing/date_time.h"

#include <gtest/gtest.h>

#include "timing/duration.h"

using namespace std::chrono_literals;
using std::chrono::sys_days;
using std::chrono::sys_seconds;
using timing::DateTime;
using timing::WallTime;

namespace {

constexpr WallTime sample = sys_days(std::chrono::year(2024) / 5 / 1) + 13h + 45min + 9s;

// A refused text fails the test but does not end it: the caller goes on with 1970-01-01T00:00:00Z,
// so the comparison that follows may fail as well.
DateTime parse(std::string_view text) {
  auto read = DateTime::from_text(text);
  if (!read) ADD_FAILURE() << "refused: " << text;
  return read.value_or(DateTime());
}

}  // namespace

TEST(DateTime, WritesNoMoreThanItMust) {
  EXPECT_EQ(DateTime(sample).to_text(), "2024-05-01T13:45:09Z");
  EXPECT_EQ(DateTime(sample + 250ms).to_text(), "2024-05-01T13:45:09.25Z");
  EXPECT_EQ(DateTime(sample + 1ns).to_text(), "2024-05-01T13:45:09.000000001Z");
  // One nanosecond before 1970 is second -1 with a fraction of 999999999, so the seconds have to
  // be rounded down, not towards zero.
  EXPECT_EQ(DateTime(WallTime(-1ns)).to_text(), "1969-12-31T23:59:59.999999999Z");
}

TEST(DateTime, KeepsTheOffsetAndComparesMoments) {
  // 19:15:09.5 less 5:30 is 13:45:09.5 in UTC, half a second after sample.
  DateTime east = parse("2024-05-01T19:15:09.5+05:30");
  EXPECT_EQ(east.time(), sample + 500ms);
  EXPECT_EQ(east.offset(), 5h + 30min);
  EXPECT_EQ(east.to_text(), "2024-05-01T19:15:09.5+05:30");
  // In UTC this is already 13:45:09 on May 1; the text keeps the date of whoever wrote it.
  EXPECT_EQ(parse("2024-04-30T23:45:09-14:00").to_text(), "2024-04-30T23:45:09-14:00");

  EXPECT_EQ(east, DateTime(sample + 500ms));
  // Within one second the fraction decides; below, a later second wins although its fraction is
  // smaller.
  EXPECT_LT(DateTime(sample + 400ms), east);
  EXPECT_GT(parse("2024-05-01T13:45:10Z"), east);
}

TEST(DateTime, ReadsWhatTheStandardAllows) {
  struct Case {
    std::string_view read, written;
  };
  // Digits after the ninth are dropped, not rounded: .1234567899 ends in 789. Second 60, a leap
  // second, becomes the first second of the next minute, here that of the next year.
  for (auto [read, written] : {
           Case{"2024-05-01t13:45:09z", "2024-05-01T13:45:09Z"},
           Case{"2024-05-01T13:45:09.000+00:00", "2024-05-01T13:45:09Z"},
           Case{"2024-05-01T13:45:09-00:00", "2024-05-01T13:45:09Z"},
           Case{"2024-05-01T13:45:09.1234567899Z", "2024-05-01T13:45:09.123456789Z"},
           Case{"2016-12-31T23:59:60Z", "2017-01-01T00:00:00Z"},
           Case{"2024-02-29T00:00:00Z", "2024-02-29T00:00:00Z"},
       }) {
    EXPECT_EQ(parse(read).to_text(), written);
  }
}

TEST(DateTime, RefusesOtherTexts) {
  // Second 61 is refused although 60 is read. The signs in "-024" and "+9" stand where a digit
  // must, which a general reader of numbers might let through.
  for (std::string_view text :
       {"", "2024-05-01", "2024-05-01T13:45:09", "2024-05-01T13:45Z", "2024-05-01 13:45:09Z",
        "2024-5-01T13:45:09Z", "2024-13-01T13:45:09Z", "2023-02-29T13:45:09Z",
        "2024-05-00T13:45:09Z", "2024-05-01T24:00:00Z", "2024-05-01T13:60:09Z",
        "2024-05-01T13:45:61Z", "2024-05-01T13:45:09.Z", "2024-05-01T13:45:09+0200",
        "2024-05-01T13:45:09+24:00", "2024-05-01T13:45:09ZZ", "-024-05-01T13:45:09Z",
        "2024-05-01T13:45:+9Z", "20240501T134509Z"}) {
    auto read = DateTime::from_text(text);
    EXPECT_FALSE(read) << text;
  }
}

TEST(DateTime, HoldsMomentsThatWallTimeCannot) {
  // The years are limited as written, not in UTC: at +01:00 the start of year 0000 lies in the
  // year before, and at -23:59 the last second of 9999 lies in the year 10000.
  for (std::string_view never : {"0001-01-01T00:00:00Z", "9999-12-31T23:59:59.9Z",
                                 "0000-01-01T00:00:00+01:00", "9999-12-31T23:59:59-23:59"}) {
    EXPECT_EQ(parse(never).to_text(), never);
  }
  EXPECT_EQ(parse("0001-01-01T00:00:00Z").time(), WallTime::min());
  EXPECT_EQ(parse("9999-12-31T23:59:59Z").time(), WallTime::max());
  // WallTime::min() is -9223372036.854775808s, which splits into second -9223372037 and a fraction
  // of 0.145224192. That second alone is below what 64-bit nanoseconds can count, so joining the
  // two must not overflow on the way.
  for (WallTime edge :
       {WallTime::min(), WallTime::min() + 1s, WallTime::max() - 1s, WallTime::max()}) {
    EXPECT_EQ(DateTime(edge).time(), edge);
  }

  EXPECT_EQ(DateTime(sys_seconds(32503680000s)).to_text(), "3000-01-01T00:00:00Z");
  EXPECT_EQ(DateTime(sys_seconds::min()).to_text(), "0000-01-01T00:00:00Z");
  EXPECT_EQ(DateTime(sys_seconds::max()).to_text(), "9999-12-31T23:59:59Z");
}

TEST(LogTime, HasThreeDigitsAfterThePoint) {
  struct Case {
    WallTime time;
    std::string_view text;
  };
  // Digits below the millisecond are cut off: 7'999'999ns gives .007, where rounding would give
  // .008.
  for (auto [time, text] : {
           Case{sample, "2024-05-01T13:45:09.000Z"},
           Case{sample + 7'999'999ns, "2024-05-01T13:45:09.007Z"},
           Case{WallTime(-1ns), "1969-12-31T23:59:59.999Z"},
       }) {
    std::array<char, 24> out;
    timing::write_log_time(time, out);
    // The text fills all 24 characters and has no closing zero, so the view needs the size.
    EXPECT_EQ(std::string_view(out.data(), out.size()), text);
  }
}

TEST(Duration, ShowsTheLargestUnitThatFits) {
  struct Case {
    std::chrono::nanoseconds duration;
    std::string_view text;
  };
  // Seconds are the largest unit, so an hour is 3600s. For 1'000'001ns the rest is 1 of 1'000'000,
  // whose zeros must survive: .000001.
  for (auto [duration, text] : {
           Case{0ns, "0ns"},
           Case{999ns, "999ns"},
           Case{45us, "45µs"},
           Case{12'345ns, "12.345µs"},
           Case{300ms, "300ms"},
           Case{1'000'001ns, "1.000001ms"},
           Case{1500ms, "1.5s"},
           Case{2s + 1us, "2.000001s"},
           Case{1h, "3600s"},
           Case{-1500us, "-1.5ms"},
           Case{std::chrono::nanoseconds::min(), "-9223372036.854775808s"},
       }) {
    EXPECT_EQ(timing::duration_text(duration), text);
  }
}

TEST(Duration, IsTheLongestForWhatCannotBeCounted) {
  using std::chrono::milliseconds, std::chrono::nanoseconds, std::chrono::seconds;
  EXPECT_EQ(timing::duration_of<milliseconds>(1500), 1500ms);
  // This is the last whole second below nanoseconds::max(), about 9223372036.85s; one more no
  // longer fits.
  EXPECT_EQ(timing::duration_of<seconds>(9'223'372'036), 9'223'372'036s);
  EXPECT_EQ(timing::duration_of<seconds>(9'223'372'037), nanoseconds::max());
  EXPECT_EQ(timing::duration_of<milliseconds>(~std::uint64_t{0}), nanoseconds::max());
}
