/*
 * Compares the writer's text with exact expectations, in part through Value::to_json() and in part
 * by calling Writer directly. Layout, escapes, refused values and the form of reals are covered.
 */
#include "json/writer.h"

#include <gtest/gtest.h>

#include <limits>

#include "json/value.h"

namespace json {
namespace {

// Passes the type through unchanged, so that a float reaches the float overload.
template <class Real>
std::string real(Real value) {
  std::string text;
  Writer(text).real(value);
  return text;
}

TEST(Writer, LaysOutPrettyText) {
  Value value = *Value::parse(R"({"a":[1,{"b":[]}],"c":{},"d":null})");
  EXPECT_EQ(value.to_json(Layout::pretty), R"({
  "a": [
    1,
    {
      "b": []
    }
  ],
  "c": {},
  "d": null
})");
  EXPECT_EQ(Value(Object{}).to_json(Layout::pretty), "{}");
}

TEST(Writer, EscapesOnlyWhatMustBe) {
  // The slash, 0x7f and characters beyond ASCII stay as they are. 0x7f stands in an ordinary
  // literal because a raw one would not read the escape.
  EXPECT_EQ(Value("\"\\/\b\f\n\r\t\x01\x1f\x7fé😀").to_json(), R"("\"\\/\b\f\n\r\t\u0001\u001f)"
                                                               "\x7fé😀\"");
  // 0xff cannot begin a character and 0xc3 lacks its second byte, so each becomes one U+FFFD.
  EXPECT_EQ(Value("a\xff\xc3").to_json(), "\"a\uFFFD\uFFFD\"");
}

TEST(Writer, KeepsTheFirstReasonForAMissingValue) {
  std::string text;
  Writer writer(text);
  writer.begin_array();
  writer.natural(1);
  EXPECT_EQ(writer.refusal(), "");
  writer.refuse("too large");
  // Still writes its null, but the reason given first stays.
  writer.refuse("no text");
  writer.end_array();
  EXPECT_EQ(text, "[1,null,null]");
  EXPECT_EQ(writer.refusal(), "too large");
}

TEST(Writer, WritesTheShortestTextOfAReal) {
  EXPECT_EQ(real(1.0), "1.0");
  EXPECT_EQ(real(0.1), "0.1");
  EXPECT_EQ(real(-12.5), "-12.5");
  EXPECT_EQ(real(0.05), "0.05");
  EXPECT_EQ(real(0.00001), "0.00001");
  EXPECT_EQ(real(1e-7), "1e-7");
  EXPECT_EQ(real(123456789012345.6), "123456789012345.6");
  // The last power of ten here without an exponent; 1e16 has one.
  EXPECT_EQ(real(1e15), "1000000000000000.0");
  EXPECT_EQ(real(1e16), "1e16");
  EXPECT_EQ(real(1.7976931348623157e308), "1.7976931348623157e308");
  // Widened to double first, this would print as 0.10000000149011612.
  EXPECT_EQ(real(0.1f), "0.1");
  EXPECT_EQ(real(std::numeric_limits<double>::infinity()), "null");
  EXPECT_EQ(real(std::numeric_limits<float>::quiet_NaN()), "null");
}

}  // namespace
}  // namespace json
