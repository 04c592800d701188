/*
 * Checks the standard types from end to end: JSON text is read into a C++ value, which is then
 * compared, written as JSON again or shown as debug text. The expected strings fix the error
 * messages word for word, with their positions, so a change to the wording or to the order of
 * checks in the readers shows up here. Each test stands alone and shares no state with the others.
 */
#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <map>
#include <memory>
#include <set>

#include "json/value.h"
#include "record/describe.h"
#include "record/outcome.h"

namespace record {
namespace {

using namespace std::chrono_literals;

// Tries the limits of the integer types from both sides, and then values of another kind.
TEST(Numbers, MustFitTheirType) {
  EXPECT_EQ(rewritten<std::vector<std::uint8_t>>("[0, 255]"), "[0,255]");
  EXPECT_EQ(rewritten<std::int8_t>("-128"), "-128");
  EXPECT_EQ(rewritten<std::uint64_t>("18446744073709551615"), "18446744073709551615");
  EXPECT_EQ(rewritten<std::int64_t>("-9223372036854775808"), "-9223372036854775808");
  // The column is that of the number's last character: 3 for the three digits of 256.
  EXPECT_EQ(rewritten<std::uint8_t>("256"),
            "invalid value: integer `256`, expected u8 at line 1 column 3");
  EXPECT_EQ(rewritten<std::uint32_t>("-1"),
            "invalid value: integer `-1`, expected u32 at line 1 column 2");
  EXPECT_EQ(rewritten<std::int64_t>("9223372036854775808"),
            "invalid value: integer `9223372036854775808`, expected i64 at line 1 column 19");
  // A real is refused even if its value is whole.
  EXPECT_EQ(rewritten<std::int32_t>("1.0"),
            "invalid type: floating point `1.0`, expected i32 at line 1 column 3");
  // This is 2^64, one more than a u64 can hold. Such a number arrives as a real, hence a wrong
  // type and not a wrong value.
  EXPECT_EQ(
      rewritten<std::uint64_t>("18446744073709551616"),
      "invalid type: floating point `1.8446744073709552e19`, expected u64 at line 1 column 20");
  EXPECT_EQ(rewritten<std::uint16_t>("\"5\""),
            "invalid type: string \"5\", expected u16 at line 1 column 3");
  // The integer 1 becomes a double and is written as 1.0. The float must come back as 0.1, without
  // the extra digits that 0.1f shows when widened to a double.
  EXPECT_EQ((rewritten<std::pair<double, float>>("[1, 0.1]")), "[1.0,0.1]");
  EXPECT_EQ(rewritten<double>("true"),
            "invalid type: boolean `true`, expected f64 at line 1 column 4");
  EXPECT_EQ(rewritten<bool>("0"),
            "invalid type: integer `0`, expected a boolean at line 1 column 1");
}

TEST(Collections, AreWrittenInTheirOrder) {
  // Sorted by bytes, capitals come before small letters, and the repeated "home" is merged.
  EXPECT_EQ(rewritten<std::set<std::string>>(R"(["home","Home","home"])"), R"(["Home","home"])");
  // For a repeated key the last value wins, so b is 3.
  EXPECT_EQ((rewritten<std::map<std::string, int>>(R"({"b":1,"a":2,"b":3})")), R"({"a":2,"b":3})");
  EXPECT_EQ((shown<std::map<std::string, std::set<std::uint16_t>>>(R"({"b":[2,1],"a":[]})")),
            R"({"a": {}, "b": {1, 2}})");
  // A container of the wrong kind is reported where it begins, at column 0, while a scalar is
  // reported at its end.
  EXPECT_EQ((rewritten<std::map<std::string, int>>("[1]")),
            "invalid type: sequence, expected a map at line 1 column 0");
  EXPECT_EQ(rewritten<std::set<std::string>>("{}"),
            "invalid type: map, expected a sequence at line 1 column 0");
}

TEST(FixedArrays, HaveExactlyTheirSize) {
  using Pair = std::pair<std::string, std::optional<std::string>>;
  EXPECT_EQ(rewritten<Pair>(R"(["a",null])"), R"(["a",null])");
  EXPECT_EQ(shown<Pair>(R"(["a","b"])"), R"(("a", Some("b")))");
  // Too few elements are noticed at the closing bracket, which is column 5 here.
  EXPECT_EQ(rewritten<Pair>(R"(["a"])"),
            "invalid length 1, expected a tuple of size 2 at line 1 column 5");
  // Too many are noticed at the comma after the last expected element, column 10, and bring a
  // different message from too few.
  EXPECT_EQ(rewritten<Pair>(R"(["a",null,null])"), "trailing characters at line 1 column 10");
  using Address = std::array<std::uint8_t, 4>;
  EXPECT_EQ(shown<Address>("[192,0,2,1]"), "[192, 0, 2, 1]");
  EXPECT_EQ(rewritten<Address>("[192,0]"),
            "invalid length 2, expected an array of length 4 at line 1 column 7");
}

TEST(Pointers, ArriveWithAValue) {
  auto shared = from_json<std::shared_ptr<const std::string>>(R"("pem")");
  ASSERT_TRUE(shared);
  // The first star opens the result of from_json, the second follows the pointer.
  EXPECT_EQ(**shared, "pem");
  // The message names i32 because the pointer leaves null to its target type.
  EXPECT_EQ(rewritten<std::unique_ptr<int>>("null"),
            "invalid type: null, expected i32 at line 1 column 4");
  // Here the optional takes the null before the pointer sees it.
  EXPECT_EQ(rewritten<std::optional<std::unique_ptr<int>>>("null"), "null");
  EXPECT_EQ(to_json(std::unique_ptr<int>()), "null");
}

// Members keep the order of the input, b before a, unlike in a std::map. Numbers are kept by value
// and not by spelling, so 2.50 returns as 2.5.
TEST(GenericValues, KeepAnyJson) {
  EXPECT_EQ(rewritten<std::vector<json::Value>>(R"([null,{"b":1,"a":[2.50]}])"),
            R"([null,{"b":1,"a":[2.5]}])");
  EXPECT_EQ(rewritten<json::Value>("[1,"), "EOF while parsing a list at line 1 column 3");
}

TEST(Durations, AreObjectsOrNumbersOfTheirUnit) {
  using std::chrono::nanoseconds;
  // Nanoseconds beyond a full second carry over: 1 s and 1.5 s make 2.5 s.
  EXPECT_EQ(from_json<nanoseconds>(R"({"secs": 1, "nanos": 1500000000})"), 2500ms);
  // An array gives the fields in order, seconds first.
  EXPECT_EQ(from_json<nanoseconds>("[60, 0]"), 1min);
  EXPECT_EQ(to_json(nanoseconds(2500ms)), R"({"secs":2,"nanos":500000000})");
  EXPECT_EQ(rewritten<nanoseconds>(R"({"secs":60})"), "missing field `nanos` at line 1 column 11");
  EXPECT_EQ(rewritten<nanoseconds>(R"({"secs":1,"nanos":0,"millis":3})"),
            "unknown field `millis`, expected `secs` or `nanos` at line 1 column 28");
  // The carry of one second from the nanoseconds takes the seconds past the largest u64.
  EXPECT_EQ(rewritten<nanoseconds>(R"({"secs":18446744073709551615,"nanos":1000000000})"),
            "overflow deserializing Duration at line 1 column 48");
  // Units coarser than nanoseconds are plain numbers.
  EXPECT_EQ(rewritten<std::chrono::seconds>("30"), "30");
  EXPECT_EQ(rewritten<std::chrono::milliseconds>("-1"),
            "invalid value: integer `-1`, expected u64 at line 1 column 2");

  // The longest duration stands for all that are longer.
  constexpr std::string_view endless = R"({"secs":18446744073709551615,"nanos":999999999})";
  EXPECT_EQ(from_json<nanoseconds>(endless), nanoseconds::max());
  EXPECT_EQ(to_json(nanoseconds::max()), endless);
  // Coarser units share the limit of nanoseconds: 9223372036854775807 ns is cut to 9223372036
  // whole seconds.
  EXPECT_EQ(from_json<std::chrono::seconds>("18446744073709551615"),
            std::chrono::floor<std::chrono::seconds>(nanoseconds::max()));

  // The debug text uses the largest unit, up to seconds, that leaves a whole part of at least 1,
  // and drops trailing zeros: 1050 us is 1.05ms.
  EXPECT_EQ(to_debug(nanoseconds(1500ms)), "1.5s");
  EXPECT_EQ(to_debug(nanoseconds(300ms)), "300ms");
  EXPECT_EQ(to_debug(nanoseconds(1050us)), "1.05ms");
  EXPECT_EQ(to_debug(nanoseconds(7)), "7ns");
  EXPECT_EQ(to_debug(std::chrono::seconds(90)), "90s");
  // Negative durations can be shown, although reading refuses them.
  EXPECT_EQ(to_debug(std::chrono::milliseconds(-5)), "-5ms");
}

TEST(Times, AreSecondsAndNanosecondsSinceTheEpoch) {
  using Time = std::chrono::sys_time<std::chrono::nanoseconds>;
  auto time = from_json<Time>(R"({"secs_since_epoch":1709622489,"nanos_since_epoch":500000000})");
  ASSERT_TRUE(time);
  EXPECT_EQ(to_debug(*time), "2024-03-05T07:08:09.5Z");
  EXPECT_EQ(to_json(*time), R"({"secs_since_epoch":1709622489,"nanos_since_epoch":500000000})");
  // A 64-bit count of nanoseconds ends in the year 2262, so this later time becomes the largest
  // one.
  EXPECT_EQ(from_json<Time>("[253402300799,0]"), Time::max());  // the end of 9999
  // Unlike the longest duration above, this many seconds is an error and does not stand for the
  // maximum.
  EXPECT_EQ(rewritten<Time>("[18446744073709551615,0]"),
            "overflow deserializing SystemTime at line 1 column 24");
}

}  // namespace
}  // namespace record
