/*
 * Follows Value from JSON text through lookups, changes and comparisons back to text. Most tests
 * state what must come out for one rule, such as which of two equal keys wins.
 */
#include "json/value.h"

#include <gtest/gtest.h>

#include <limits>

namespace json {
namespace {

TEST(Value, KeepsTheOrderOfKeysAndTheLastOfRepeatedOnes) {
  EXPECT_EQ(Value::parse(R"({"b": 1, "a": 2, "b": 3})")->to_json(), R"({"b":3,"a":2})");

  // Writes 150,000 different keys and then the first 50,000 again, so "7" comes twice in the loop
  // and a third time with 2. The object must hold each key once, with the last value.
  std::string many = "{";
  for (int i = 0; i < 200'000; ++i) many += "\"" + std::to_string(i % 150'000) + "\":1,";
  many += "\"7\":2}";
  auto value = Value::parse(many);
  ASSERT_TRUE(value);
  EXPECT_EQ(value->as_object()->size(), 150'000u);
  EXPECT_EQ(value->find("7")->as_u64(), 2u);
}

TEST(Value, IsBuiltAndChanged) {
  Value value = Object{{"name", "x"}, {"list", Array{1, -2, 0.5, true, nullptr}}};
  Object& object = *value.as_object();
  object["added"] = Object{};
  object["name"] = "y";
  EXPECT_TRUE(object.erase("list"));
  EXPECT_FALSE(object.erase("list"));
  EXPECT_EQ(value.to_json(), R"({"name":"y","added":{}})");
  EXPECT_EQ(value.find("missing"), nullptr);
  EXPECT_EQ(Value(5).find("name"), nullptr);
}

TEST(Value, GivesNumbersOnlyInTheirRange) {
  constexpr auto most = std::numeric_limits<std::uint64_t>::max();
  // The greatest unsigned number does not fit a signed one, so the result is empty instead of
  // wrapping to -1.
  EXPECT_EQ(Value(most).as_i64(), std::nullopt);
  EXPECT_EQ(Value(most).as_u64(), most);
  EXPECT_EQ(Value(-1).as_u64(), std::nullopt);
  EXPECT_EQ(Value(-1).as_i64(), -1);
  // A real gives no integer even when it is whole, though an integer does give a double.
  EXPECT_EQ(Value(1.0).as_i64(), std::nullopt);
  EXPECT_EQ(Value(7).as_double(), 7.0);
}

TEST(Value, ComparesObjectsWhateverTheirOrder) {
  EXPECT_EQ(*Value::parse(R"({"a":1,"b":[2]})"), *Value::parse(R"({"b":[2],"a":1})"));
  EXPECT_NE(*Value::parse(R"({"a":1,"b":[2]})"), *Value::parse(R"({"a":1,"b":[3]})"));
  EXPECT_NE(*Value::parse(R"({"a":1})"), *Value::parse(R"({"b":1})"));
  // Signed and unsigned integers compare by number, but an integer never equals a real here.
  EXPECT_EQ(Value(1), Value(std::uint64_t{1}));
  EXPECT_NE(Value(1), Value(1.0));
}

}  // namespace
}  // namespace json
