/*
 * Checks how TOML texts become records, and how errors name their key and place. Layer and Limit
 * stand in for settings: their fields are optional, so a missing key leaves a field empty.
 * debug_of takes a text through toml::parse and record::from_document and returns either the
 * record or the error as text, so one comparison covers both outcomes.
 */
#include "toml/toml.h"

#include <gtest/gtest.h>

#include <map>

#include "record/describe.h"

namespace toml {
namespace {

enum class Mode { Dns, Tunnel };
ENUMERATION(Mode);
DESCRIBE_ENUMERATION(Mode) {
  enumeration.value<Mode::Dns>("Dns");
  enumeration.value<Mode::Tunnel>("Tunnel");
}

struct Limit {
  std::optional<std::uint64_t> normal;
  std::optional<std::uint64_t> high;
  RECORD(Limit);
};
// Limit is the value type of a map in Layer, which lets errors name a path of several keys, such
// as `limits.é.high`.
DESCRIBE_RECORD(Limit) {
  record.field("normal", normal);
  record.field("high", high);
}

struct Layer {
  std::optional<bool> always_on;
  std::optional<Mode> mode;
  std::optional<std::uint16_t> port;
  std::optional<double> rate;
  std::optional<std::vector<std::string>> domains;
  std::optional<std::map<std::string, Limit>> limits;
  std::optional<std::pair<std::string, std::string>> names;
  RECORD(Layer);
};
DESCRIBE_RECORD(Layer) {
  record.field("always_on", always_on);
  record.field("mode", mode);
  // Both names fill the same field, so a text that has both is refused as a duplicate.
  record.field("port", port).also("old_port");
  record.field("rate", rate);
  record.field("domains", domains);
  record.field("limits", limits);
  record.field("names", names);
}

std::string debug_of(std::string_view text) {
  auto layer = record::from_document<Layer>(parse(text));
  return layer ? record::to_debug(*layer) : layer.error().to_text();
}

TEST(Toml, ReadsRecords) {
  // The text mixes what the converter must carry over: an underscore in a number, an integer for a
  // real, both kinds of quotes, an array for a pair, and a table header with nothing below it. The
  // key `other` belongs to no field and is passed over with all its values.
  auto layer = record::from_document<Layer>(parse(R"(# A comment
always_on = false
mode = "Tunnel"
port = 40_000
rate = 1
domains = [
    "corp",   # with a comment
    'home.arpa',
]
names = ["a", "b"]
other = { x = [1, 2.5, 1979-05-27T07:32:00Z] }

[limits.lookup]
high = 5
[limits."é"]
)"));
  // ASSERT_TRUE leaves the test on failure, so the lines below never dereference an error.
  ASSERT_TRUE(layer) << layer.error().to_text();
  EXPECT_EQ(*layer, (Layer{.always_on = false,
                           .mode = Mode::Tunnel,
                           .port = 40000,
                           .rate = 1.0,
                           .domains = {{"corp", "home.arpa"}},
                           .limits = {{{"lookup", {.high = 5}}, {"é", {}}}},
                           .names = {{"a", "b"}}}));
  EXPECT_EQ(
      debug_of(""),
      "Layer { always_on: None, mode: None, port: None, rate: None, domains: None, limits: None, "
      "names: None }");
}

TEST(Toml, NamesTheKeyAndThePlaceOfAnError) {
  // Columns count from 1: `port = ` takes seven characters, so the value begins at column 8.
  EXPECT_EQ(debug_of("port = 70000"),
            "invalid value: integer `70000`, expected u16 for key `port` at line 1 column 8");
  // The two bytes of é in the lines above must not shift the line or column of the value.
  EXPECT_EQ(debug_of("# é\n[limits.\"é\"]\nhigh = \"x\""),
            "invalid type: string \"x\", expected u64 for key `limits.é.high` at line 3 column 8");
  EXPECT_EQ(debug_of("port = 1\nold_port = 2"), "duplicate field `port` at line 2 column 1");
  EXPECT_EQ(debug_of("always_on = true\nmode = {"),
            "Error while parsing inline table: encountered end-of-file at line 2 column 8");
  EXPECT_EQ(debug_of("\n\nport = 70000"),
            "invalid value: integer `70000`, expected u16 for key `port` at line 3 column 8");
}

TEST(Toml, TakesTablesForVariantsAndRecords) {
  // A table with a single key names the variant by that key; with none or two, as below, the place
  // is that of the table itself.
  EXPECT_EQ(record::from_document<Layer>(parse("mode = { Dns = {} }"))->mode, Mode::Dns);
  EXPECT_EQ(debug_of("mode = {}"),
            "wanted exactly 1 element, found 0 elements for key `mode` at line 1 column 8");
  EXPECT_EQ(debug_of("mode = { Dns = {}, Tunnel = {} }"),
            "wanted exactly 1 element, more than 1 element for key `mode` at line 1 column 8");
  EXPECT_EQ(debug_of("mode = 5"), "wanted string or table for key `mode` at line 1 column 8");
  EXPECT_EQ(debug_of("names = [\"a\"]"),
            "expected tuple with length 2 for key `names` at line 1 column 9");
}

// To a record, a date-time is a table without any of its keys.
TEST(Toml, TakesADateTimeForATableWithAnUnknownKey) {
  // Limit has no field `a date-time`, so the member is skipped and both fields stay empty.
  EXPECT_EQ(record::from_document<Layer>(parse("limits.a = 1979-05-27"))->limits,
            (std::map<std::string, Limit>{{"a", {}}}));
  // A map takes any key, so here `a date-time` becomes an entry whose string is no Limit.
  EXPECT_EQ(debug_of("limits = 1979-05-27T07:32:00Z"),
            "invalid type: string \"1979-05-27T07:32:00Z\", expected struct Limit for key "
            "`limits.a date-time` at line 1 column 10");
}

}  // namespace
}  // namespace toml
