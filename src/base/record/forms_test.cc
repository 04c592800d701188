// Fields that are read or written in a form that is not that of their type.

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "json/value.h"
#include "record/describe.h"
#include "record/outcome.h"

namespace record {
namespace {

// An address stands for the value types of other modules: a checked text.
struct Address {
  std::string text = "0.0.0.0";

  std::string to_text() const { return text; }
  static std::expected<Address, std::string> from_text(std::string_view text) {
    // One dot is all this check asks for, so "::1.2" passes and "x" fails. The message returned
    // here becomes the error text, with the place added.
    if (text.find('.') == text.npos) return std::unexpected("invalid IP address syntax");
    return Address{std::string(text)};
  }
  static constexpr std::string_view expectation = "IP address";
  bool operator==(const Address&) const = default;
};

// A number that is held within limits.
struct ReceiveBuffer {
  std::uint32_t bytes = 0;

  std::uint32_t to_form() const { return bytes; }
  // A number above the limit is lowered to it instead of refused: 16777216 is held, and written
  // again, as 8388608.
  static ReceiveBuffer from_form(std::uint32_t bytes) { return {std::min(bytes, 8388608u)}; }
  bool operator==(const ReceiveBuffer&) const = default;
};

struct ProbeCount {
  std::int64_t count = 0;

  std::int64_t to_form() const { return count; }
  static std::expected<ProbeCount, std::string> from_form(std::int64_t count) {
    // -1 is the one negative number let through, so -2 is an error. to_debug() builds on this and
    // prints a negative count as Continuous.
    if (count < -1)
      return std::unexpected(std::to_string(count) + " is not -1 (continuous) or a count");
    return ProbeCount{count};
  }
  std::string to_debug() const {
    return count < 0 ? "Continuous" : "Limited(" + std::to_string(count) + ")";
  }
  bool operator==(const ProbeCount&) const = default;
};

TEST(ValueTypes, AreReadThroughTheirForm) {
  using Values = std::tuple<Address, ReceiveBuffer, ProbeCount>;
  EXPECT_EQ(rewritten<Values>(R"(["1.2.3.4", 16777216, -1])"), R"(["1.2.3.4",8388608,-1])");
  EXPECT_EQ(shown<Values>(R"(["1.2.3.4", 5, -1])"), "(1.2.3.4, 5, Continuous)");
  EXPECT_EQ(rewritten<Values>("[5]"),
            "invalid type: integer `5`, expected IP address at line 1 column 2");
  // A value of the right type that is refused is placed at its last character: the closing quote
  // in column 4 here, the 2 of -2 in column 17 below.
  EXPECT_EQ(rewritten<Values>(R"(["x"])"), "invalid IP address syntax at line 1 column 4");
  EXPECT_EQ(rewritten<Values>(R"(["1.2.3.4", 0, -2])"),
            "-2 is not -1 (continuous) or a count at line 1 column 17");
}

// ---- A list of addresses written as objects with one key; a duration with a minimum ----

struct KeyedAddress {
  Address ip;
  RECORD(KeyedAddress);
};
DESCRIBE_RECORD(KeyedAddress) { record.field("ip", ip); }

std::vector<KeyedAddress> to_keyed(const std::vector<Address>& addresses) {
  std::vector<KeyedAddress> keyed;
  keyed.reserve(addresses.size());
  for (const Address& address : addresses) keyed.push_back({address});
  return keyed;
}
std::vector<Address> from_keyed(std::vector<KeyedAddress> keyed) {
  std::vector<Address> addresses;
  addresses.reserve(keyed.size());
  for (KeyedAddress& each : keyed) addresses.push_back(std::move(each.ip));
  return addresses;
}

// The factor is 64 bits wide so that the product is not cut to 32 bits: 100000000 minutes are
// 6000000000 seconds.
std::uint64_t to_seconds(const std::uint32_t& minutes) { return std::uint64_t{60} * minutes; }
std::uint32_t from_seconds(std::uint64_t seconds) {
  // Raising to 60 before the division gives short times one minute instead of none: 5 becomes 60
  // and then 1. Other remainders are dropped, so 119 also gives 1.
  return static_cast<std::uint32_t>(std::max<std::uint64_t>(seconds, 60) / 60);
}

struct Intervals {
  std::vector<Address> always;
  std::optional<std::uint32_t> minutes;
  RECORD(Intervals);
};
DESCRIBE_RECORD(Intervals) {
  record.field("always", always).as(to_keyed, from_keyed).or_default();
  // The two functions know nothing of the optional: null stays unset without passing through them.
  // The key names the unit of the written form, while to_debug() shows the member with its own
  // name and unit.
  record.field("minutes", minutes).as(to_seconds, from_seconds).key("seconds");
}

TEST(Forms, ConvertAFieldBothWays) {
  // An unknown key such as x is skipped, and a record may also stand as an array of its fields in
  // order, as ["::1.2"] does. The 5 seconds come back as 60.
  EXPECT_EQ(rewritten<Intervals>(R"({"always":[{"ip":"1.2.3.4","x":1},["::1.2"]],"seconds":5})"),
            R"({"always":[{"ip":"1.2.3.4"},{"ip":"::1.2"}],"seconds":60})");
  EXPECT_EQ(rewritten<Intervals>(R"({"seconds":null})"), R"({"always":[],"seconds":null})");
  EXPECT_EQ(shown<Intervals>(R"({"always":[{"ip":"1.2.3.4"}],"seconds":120})"),
            "Intervals { always: [1.2.3.4], minutes: Some(2) }");
  EXPECT_EQ(rewritten<Intervals>(R"({"always":["1.2.3.4"]})"),
            R"(invalid type: string "1.2.3.4", expected struct KeyedAddress at line 1 column 20)");
}

// ---- Older forms ----

struct Domain {
  std::string suffix;
  std::optional<std::string> description;
  std::optional<std::vector<Address>> servers;
  RECORD(Domain);
};
DESCRIBE_RECORD(Domain) {
  record.field("suffix", suffix);
  record.field("description", description);
  record.field("servers", servers);
}

// The older form has no servers, so they stay unset and are written as null in the current form.
std::vector<Domain> from_pairs(
    std::vector<std::pair<std::string, std::optional<std::string>>> pairs) {
  std::vector<Domain> domains;
  domains.reserve(pairs.size());
  for (auto& [suffix, description] : pairs) {
    domains.push_back({.suffix = std::move(suffix), .description = std::move(description)});
  }
  return domains;
}

std::expected<std::optional<std::string>, std::string> from_bytes(std::vector<std::uint8_t> bytes) {
  // There are three outcomes: more than 4 bytes are an error, no bytes leave the field unset
  // without an error, and the rest are taken as characters, so [97,98] gives "ab".
  if (bytes.size() > 4) return std::unexpected("more than 4 bytes");
  if (bytes.empty()) return std::nullopt;
  return std::string(bytes.begin(), bytes.end());
}

struct Preferences {
  std::optional<std::vector<Domain>> domains;
  std::optional<std::string> gateway;
  RECORD(Preferences);
};
DESCRIBE_RECORD(Preferences) {
  // Unset fields get no key here, so a null and an empty byte list are written as {}. Domain does
  // not ask for this, and its unset servers appear as null.
  record.omit_unset();
  record.field("domains", domains).or_from(from_pairs).also("fallback_domains");
  record.field("gateway", gateway).or_from(from_bytes);
}

TEST(OlderForms, AreReadAndWrittenInTheCurrentOne) {
  EXPECT_EQ(
      rewritten<Preferences>(R"({"domains":[["corp",null],["lan","office"]],"gateway":[97,98]})"),
      R"({"domains":[{"suffix":"corp","description":null,"servers":null},)"
      R"({"suffix":"lan","description":"office","servers":null}],"gateway":"ab"})");
  EXPECT_EQ(rewritten<Preferences>(R"({"domains":null,"gateway":[]})"), "{}");
  // The error names both failures, the current form's first, and stands after the whole value.
  EXPECT_EQ(
      rewritten<Preferences>(R"({"domains":["corp"] })"),
      R"(invalid type: string "corp", expected struct Domain; )"
      R"(in the older form: invalid type: string "corp", expected a tuple of size 2 at line 1 column 19)");
  EXPECT_EQ(rewritten<Preferences>(R"({"gateway":[1,2,3,4,5]})"),
            "invalid type: sequence, expected a string; "
            "in the older form: more than 4 bytes at line 1 column 22");
  EXPECT_EQ(rewritten<Preferences>(R"({"gateway":[1,2)"),
            "EOF while parsing a list at line 1 column 15");
}

// ---- Lenient fields ----

struct Resolvers {
  std::vector<Address> ips = {{"192.0.2.9"}};
  std::optional<bool> multicast;
  RECORD(Resolvers);
};
DESCRIBE_RECORD(Resolvers) {
  record.field("ips", ips).lenient().or_default();
  record.field("multicast", multicast).lenient();
}

TEST(LenientFields, KeepTheDefaultWhenTheyDoNotRead) {
  constexpr std::string_view defaults = R"({"ips":["192.0.2.9"],"multicast":null})";
  EXPECT_EQ(rewritten<Resolvers>("{}"), defaults);
  EXPECT_EQ(rewritten<Resolvers>(R"({"ips":null,"multicast":5})"), defaults);
  // One bad element costs the whole list: the good first one is not kept.
  EXPECT_EQ(rewritten<Resolvers>(R"({"ips":["192.0.2.1","x"],"multicast":{"a":[]}})"), defaults);
  EXPECT_EQ(rewritten<Resolvers>(R"({"ips":["192.0.2.1"],"multicast":true})"),
            R"({"ips":["192.0.2.1"],"multicast":true})");
  // Text that is no JSON still fails.
  EXPECT_EQ(rewritten<Resolvers>(R"({"ips":[x]})"), "expected value at line 1 column 9");
  // The 5 alone would be forgiven as a wrong type, but the x after it is no JSON, and the error
  // names the x in column 11.
  EXPECT_EQ(rewritten<Resolvers>(R"({"ips":[5,x]})"), "expected value at line 1 column 11");
  EXPECT_EQ(rewritten<Resolvers>(R"({"ips":5} x)"), "trailing characters at line 1 column 11");
}

// ---- Flattened fields ----

struct LanAllowance {
  std::optional<std::uint64_t> minutes;
  std::uint32_t subnet_size = 24;
  RECORD(LanAllowance);
};
DESCRIBE_RECORD(LanAllowance) {
  record.field("minutes", minutes).key("lan_minutes");
  // With an optional and a default, neither key is needed, so an empty object gives a LanAllowance
  // with a subnet size of 24 and not an unset one.
  record.field("subnet_size", subnet_size).key("lan_subnet").or_default();
}

struct Signal {
  Address address;
  std::string fingerprint;
  RECORD(Signal);
};
DESCRIBE_RECORD(Signal) {
  // Both keys fill the same field, and a text that has the two together does not read as a Signal.
  record.field("address", address).key("signal_address").also("emergency_signal_address");
  record.field("fingerprint", fingerprint);
}

struct Policy {
  std::optional<bool> locked;
  std::optional<LanAllowance> lan;
  std::optional<Signal> signal;
  std::optional<std::string> name;
  RECORD(Policy);
};
DESCRIBE_RECORD(Policy) {
  record.field("locked", locked);
  record.field("lan", lan).flattened();
  // Signal has fields without a default, so it is left unset, without an error, when their keys
  // are missing as well as when they do not read.
  record.field("signal", signal).flattened();
  record.field("name", name);
}

TEST(FlattenedFields, StandAmongTheKeysOfTheRecord) {
  EXPECT_EQ(
      rewritten<Policy>(
          R"({"fingerprint":"f","name":"n","x":[],"lan_minutes":5,"signal_address":"1.2.3.4"})"),
      R"({"locked":null,"lan_minutes":5,"lan_subnet":24,"signal_address":"1.2.3.4","fingerprint":"f","name":"n"})");
  // All its keys may be missing where all have defaults.
  EXPECT_EQ(shown<Policy>("{}"),
            "Policy { locked: None, lan: Some(LanAllowance { minutes: None, subnet_size: 24 }), "
            "signal: None, "
            "name: None }");
}

TEST(FlattenedFields, AreNotSetWhenTheyDoNotRead) {
  // Each text spoils lan in its own way: null for a number, a string, a key given twice, a real
  // number, a negative one. Unset flattened records write none of their keys, so locked and name
  // remain.
  for (
      std::string_view text : {
          R"({"lan_subnet":null})",
          R"({"lan_minutes":"5"})",
          R"({"lan_minutes":1,"lan_minutes":2})",
          R"({"lan_minutes":1,"lan_subnet":24.0,"signal_address":"1.2.3.4"})",
          R"({"lan_minutes":-1,"fingerprint":"f","signal_address":"1.2.3.4","emergency_signal_address":"1.2.3.4"})",
      }) {
    EXPECT_EQ(rewritten<Policy>(text), R"({"locked":null,"name":null})") << text;
  }
  // The record's own keys are as strict as ever, and the text must be JSON.
  EXPECT_EQ(rewritten<Policy>(R"({"locked":1})"),
            "invalid type: integer `1`, expected a boolean at line 1 column 11");
  EXPECT_EQ(rewritten<Policy>(R"({"lan_minutes":[})"), "expected value at line 1 column 17");
  // Policy has no array form, unlike KeyedAddress above. An array of the wrong type is placed
  // before its bracket, hence column 0.
  EXPECT_EQ(rewritten<Policy>("[null,null]"),
            "invalid type: sequence, expected struct Policy at line 1 column 0");
  // Keys that may belong to a flattened field are read into values: their depth counts.
  auto nested = [](std::size_t depth) {
    return R"({"x":)" + std::string(depth, '[') + std::string(depth, ']') + "}";
  };
  // The object is a level too: 126 arrays in it make 127 containers and still read, one more does
  // not. The error is placed before the value of x, at column 5.
  EXPECT_TRUE(from_json<Policy>(nested(126)));
  EXPECT_EQ(rewritten<Policy>(nested(127)), "recursion limit exceeded at line 1 column 5");
}

struct ApiError {
  std::uint16_t code = 0;
  std::map<std::string, json::Value> other;
  RECORD(ApiError);
};
DESCRIBE_RECORD(ApiError) {
  record.field("code", code);
  // The map takes the keys that the other fields leave, so code does not appear in it, wherever it
  // stands in the text.
  record.field("other", other).flattened();
}

TEST(FlattenedFields, MayHoldAllOtherKeys) {
  // The description puts code first; the others follow in the order of the map, a before z, and
  // not in that of the text.
  EXPECT_EQ(rewritten<ApiError>(R"({"z":[1],"code":7,"a":{"b":null}})"),
            R"({"code":7,"a":{"b":null},"z":[1]})");
  EXPECT_EQ(rewritten<ApiError>(R"({"z":1})"), "missing field `code` at line 1 column 7");
}

}  // namespace
}  // namespace record
