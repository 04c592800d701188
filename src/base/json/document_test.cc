/*
 * Runs JSON texts through Value::parse and compares the outcome as plain text: either the compact
 * JSON written from the value, or the error with its line and column. Two helpers fold both
 * outcomes into one string, so a test that meets the wrong one shows what came instead. Where a
 * Value can't show the result, as with very deep or broken texts, the tests look at the Document
 * and walk its nodes.
 */
#include "json/document.h"

#include <gtest/gtest.h>

#include <string>

#include "json/value.h"

namespace json {
namespace {

// The prefix keeps a text that was unexpectedly accepted from ever matching an expected error, and
// shows in the failure what was read.
std::string error_of(std::string_view text) {
  auto value = Value::parse(text);
  return value ? "read " + value->to_json() : value.error().to_text();
}

std::string rewritten(std::string_view text) {
  auto value = Value::parse(text);
  return value ? value->to_json() : value.error().to_text();
}

TEST(Document, ReadsEveryKindOfValue) {
  EXPECT_EQ(rewritten(" {\"a\" : [ null, true,\tfalse ] ,\r\n\"b\":{}, \"c\":[] } "),
            R"({"a":[null,true,false],"b":{},"c":[]})");
  // The integers include both ends of the 64-bit ranges, 2^64-1 and -2^63. A fraction or an
  // exponent makes a number real, so 1e2 comes back as 100.0 and not as 100.
  EXPECT_EQ(rewritten("[0, -1, 18446744073709551615, -9223372036854775808, 1.50, 1e2, -0.0]"),
            "[0,-1,18446744073709551615,-9223372036854775808,1.5,100.0,-0.0]");
  // Integers beyond 64 bits lose digits, and what is too small becomes zero.
  EXPECT_EQ(rewritten("[18446744073709551616, -9223372036854775809, 99999999999999999999, 1e-999]"),
            "[1.8446744073709552e19,-9.223372036854776e18,1e20,0.0]");
}

TEST(Document, RefusesTextsThatTakeManyTimesTheirMemory) {
  std::string text = "[0";
  for (int i = 0; i < 2'000'000; ++i) text += ",0";
  // Element k, counted from 0, starts at offset 2k+1. Offset 1999999 therefore belongs to k =
  // 999999: reading stops after 999,999 zeros, long before the end of the text.
  EXPECT_EQ(error_of(text + "]"), "too many values at line 1 column 1999999");
}

TEST(Document, UnescapesStrings) {
  EXPECT_EQ(*Value::parse(R"("\"\\\/\b\f\n\r\t\u0041\u00e9\u20AC\ud83d\ude00é")")->as_string(),
            "\"\\/\b\f\n\r\tAé€😀é");
}

TEST(Document, NamesSyntaxErrorsAndTheirPlace) {
  struct Case {
    std::string_view text, error;
  };
  // A column counts the bytes up to the place of the error. At the end of the text that is the
  // last byte read, as in column 3 for `tru`; at a wrong character it is that character.
  for (auto [text, error] : {
           Case{"", "EOF while parsing a value at line 1 column 0"},
           Case{"[1,\n  2,", "EOF while parsing a list at line 2 column 4"},
           Case{"{\"a\": 1", "EOF while parsing an object at line 1 column 7"},
           Case{"{\"a\": ", "EOF while parsing a value at line 1 column 6"},
           Case{"\"abc", "EOF while parsing a string at line 1 column 4"},
           Case{"tru", "EOF while parsing a value at line 1 column 3"},
           Case{"[1 2]", "expected `,` or `]` at line 1 column 4"},
           Case{"{\"a\" 1}", "expected `:` at line 1 column 6"},
           Case{"{a: 1}", "key must be a string at line 1 column 2"},
           Case{"[1,]", "trailing comma at line 1 column 4"},
           Case{"{\"a\":1,}", "trailing comma at line 1 column 8"},
           Case{"{}\nx", "trailing characters at line 2 column 1"},
           Case{"[,1]", "expected value at line 1 column 2"},
           Case{"'a'", "expected value at line 1 column 1"},
           Case{"01", "invalid number at line 1 column 2"},
           Case{"-", "EOF while parsing a value at line 1 column 1"},
           Case{"1.x", "invalid number at line 1 column 3"},
           Case{"+1", "expected value at line 1 column 1"},
           Case{"1e999", "number out of range at line 1 column 5"},
           Case{"\"\\x\"", "invalid escape at line 1 column 3"},
           Case{"\"\\u12g4\"", "invalid escape at line 1 column 2"},
           Case{"\"\\ud800\"", "lone surrogate in a string at line 1 column 2"},
           Case{"\"\\udc00\\ud800\"", "lone surrogate in a string at line 1 column 2"},
           Case{"\"a\nb\"", "control character in a string at line 1 column 2"},
           Case{"\"\xc0\x80\"", "invalid UTF-8 in a string at line 1 column 2"},
           Case{"\"\xed\xa0\x80\"", "invalid UTF-8 in a string at line 1 column 2"},
           Case{"\"\xf4\x90\x80\x80\"", "invalid UTF-8 in a string at line 1 column 2"},
       }) {
    EXPECT_EQ(error_of(text), error) << text;
  }
}

TEST(Document, LimitsHowDeepValuesNest) {
  auto nested = [](std::size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };
  EXPECT_EQ(rewritten(nested(127)), nested(127));
  // The column is 0 because this error is placed at the start of the root, not at the bracket that
  // went too deep.
  EXPECT_EQ(error_of(nested(128)), "recursion limit exceeded at line 1 column 0");
  // Text that is only looked at may nest as deep as it likes.
  EXPECT_EQ(Document::parse(nested(100'000)).fault(), nullptr);
}

TEST(Document, KeepsWhatStandsBeforeAnError) {
  Document document = Document::parse(R"({"a": 1, "a": [2, x)");
  ASSERT_NE(document.fault(), nullptr);
  const Node& object = document.root();
  EXPECT_TRUE(object.unfinished);
  EXPECT_EQ(object.size, 2u);
  // Nodes lie one after another, so the first key follows the object directly. One next() leads
  // from that key to its value 1, the second to the repeated key, which a Document keeps.
  const Node* second_key = (&object + 1)->next()->next();
  EXPECT_EQ(second_key->text(), "a");
  const Node* list = second_key->next();
  EXPECT_TRUE(list->unfinished);
  EXPECT_EQ((list + 1)->natural, 2u);
  EXPECT_EQ((list + 2)->kind, Kind::broken);
  // Both containers were cut by the same error, so they end at the same node.
  EXPECT_EQ(list->next(), object.next());
}

}  // namespace
}  // namespace json
