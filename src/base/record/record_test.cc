/*
 * Checks reading, writing, printing and comparing of records against exact texts. Small records
 * are described first, each made for some behaviour or option, and then go through rewritten,
 * which gives the JSON of what was read or the text of the error, or through shown, which gives
 * debug text in place of JSON. The expected errors include line and column, so a change to the
 * wording, to the order of the fields or to the point where reading stops shows up here.
 * Descriptions that are wrong end the process, and so are tried in a death test.
 */
#include "record/record.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "json/value.h"
#include "record/describe.h"
#include "record/fields.h"
#include "record/outcome.h"

namespace record {
namespace {

struct ServerNames {
  std::string tunnel;
  std::string proxy;
  RECORD(ServerNames);
};
DESCRIBE_RECORD(ServerNames) {
  record.field("tunnel", tunnel);
  record.field("proxy", proxy);
}

struct Certificates {
  std::string bundle;
  ServerNames names;
  RECORD(Certificates);
};
DESCRIBE_RECORD(Certificates) {
  // A key replaces the member's name in JSON and its errors, while the debug text still says
  // bundle.
  record.field("bundle", bundle).key("ca_bundle");
  record.field("names", names).key("sni");
}

// Required, optional and defaulted fields; only the last may be left off an array.
struct SpeedTest {
  ServerNames include;
  std::vector<std::string> include_ips;
  ServerNames exclude;
  std::optional<std::string> url;
  std::uint32_t size = 24;
  RECORD(SpeedTest);
};
DESCRIBE_RECORD(SpeedTest) {
  record.field("include", include);
  record.field("include_ips", include_ips).or_default();
  record.field("exclude", exclude);
  record.field("url", url);
  record.field("size", size).or_default();
}

TEST(Record, ReadsObjectsWithKeysInAnyOrder) {
  auto read = from_json<Certificates>(
      R"( {"other": [{}, 1], "sni": {"proxy": "b", "x": null, "tunnel": "a"}, "ca_bundle": "pem"} )");
  ASSERT_TRUE(read) << read.error().to_text();
  EXPECT_EQ(*read, (Certificates{.bundle = "pem", .names = {.tunnel = "a", .proxy = "b"}}));
  EXPECT_EQ(to_json(*read), R"({"ca_bundle":"pem","sni":{"tunnel":"a","proxy":"b"}})");
  EXPECT_EQ(to_debug(*read),
            R"(Certificates { bundle: "pem", names: ServerNames { tunnel: "a", proxy: "b" } })");
}

TEST(Record, SaysWhatIsWrongAndWhereReadingStopped) {
  struct Case {
    std::string_view text, error;
  };
  // Columns count from 1 and name the last character that was consumed. In {"tunnel": 5} the 5 is
  // character 12, so the error stands at 12. In {"tunnel": [5]} the bracket is character 12 and
  // has not been consumed, so it stands at 11.
  for (auto [text, error] : {
           // A scalar of the wrong type: after it. An array or object: before its bracket.
           Case{R"({"tunnel": 5})",
                "invalid type: integer `5`, expected a string at line 1 column 12"},
           Case{R"({"tunnel": null})", "invalid type: null, expected a string at line 1 column 15"},
           Case{R"({"tunnel": [5]})",
                "invalid type: sequence, expected a string at line 1 column 11"},
           Case{"true",
                "invalid type: boolean `true`, expected struct ServerNames at line 1 column 4"},
           Case{R"("x\ny")",
                R"(invalid type: string "x\ny", expected struct ServerNames at line 1 column 6)"},
           Case{"1.50",
                "invalid type: floating point `1.5`, expected struct ServerNames at line 1 column "
                "4"},
           // The first missing key in the order of the fields: after the brace.
           Case{"{\n}", "missing field `tunnel` at line 2 column 1"},
           Case{R"({"tunnel":"a"} )", "missing field `proxy` at line 1 column 14"},
           // A repeated key: after it, before its value is looked at.
           Case{R"({"proxy":"a","proxy":5})", "duplicate field `proxy` at line 1 column 20"},
           // Keys are compared exactly.
           Case{R"({"Tunnel":"a","proxy":"b"})", "missing field `tunnel` at line 1 column 26"},
       }) {
    EXPECT_EQ(rewritten<ServerNames>(text), error) << text;
  }
}

// The first error is reported, also when the text breaks off later, and the other way round.
TEST(Record, MeetsErrorsInTheOrderOfTheText) {
  struct Case {
    std::string_view text, error;
  };
  // Skipped values are still checked for syntax: the x inside "other" is character 21 and is
  // reported there, though no field has that key. A text that breaks off is reported as such
  // before any missing field.
  for (auto [text, error] : {
           Case{R"({"tunnel": 5, x)",
                "invalid type: integer `5`, expected a string at line 1 column 12"},
           Case{R"({"tunnel": "a", x)", "key must be a string at line 1 column 17"},
           Case{R"({"tunnel": "a", "tunnel": x)", "duplicate field `tunnel` at line 1 column 24"},
           Case{R"({"tunnel": x})", "expected value at line 1 column 12"},
           Case{R"({"other": [1, {"a": x}]})", "expected value at line 1 column 21"},
           Case{R"({"tunnel": "a")", "EOF while parsing an object at line 1 column 14"},
           Case{R"({"tunnel": "a", "proxy": "b"} x)", "trailing characters at line 1 column 31"},
           Case{R"([1] x)", "invalid type: integer `1`, expected a string at line 1 column 2"},
       }) {
    EXPECT_EQ(rewritten<ServerNames>(text), error) << text;
  }
}

TEST(Record, ReadsArraysOfTheFieldsInOrder) {
  auto same = [](std::string_view array, std::string_view object) {
    EXPECT_EQ(rewritten<SpeedTest>(array), rewritten<SpeedTest>(object)) << array;
  };
  // Without a key, position alone tells the fields apart, so null has to hold the place of url.
  // Only size, the last, is left off.
  same(R"([["a","b"],["ip"],["c","d"],null])",
       R"({"include":["a","b"],"include_ips":["ip"],"exclude":["c","d"]})");
  // The number is that of the first element that is missing and has no default.
  EXPECT_EQ(rewritten<SpeedTest>(R"([["a","b"]])"),
            "invalid length 2, expected struct SpeedTest with 5 elements at line 1 column 11");
  // Elements 0 to 2 are there. Next is url, and although optional it has no default: it may be
  // missing as a key, but not as an element.
  EXPECT_EQ(rewritten<SpeedTest>(R"([["a","b"],[],["c","d"]])"),
            "invalid length 3, expected struct SpeedTest with 5 elements at line 1 column 24");
  EXPECT_EQ(rewritten<ServerNames>(R"(["a","b","c"])"), "trailing characters at line 1 column 9");
  EXPECT_EQ(rewritten<ServerNames>(R"(["a")"), "EOF while parsing a list at line 1 column 4");
}

TEST(Record, FillsInDefaults) {
  // Three fields are missing and each is filled in its own way: include_ips with an empty list,
  // url by being unset, size with the 24 of its initializer.
  EXPECT_EQ(rewritten<SpeedTest>(R"({"include":["a","b"],"exclude":["c","d"]})"),
            R"({"include":{"tunnel":"a","proxy":"b"},"include_ips":[],)"
            R"("exclude":{"tunnel":"c","proxy":"d"},"url":null,"size":24})");
  // Null is a value: only optional fields take it.
  EXPECT_EQ(rewritten<SpeedTest>(R"({"include":["a","b"],"include_ips":null})"),
            "invalid type: null, expected a sequence at line 1 column 39");
}

TEST(Record, ReadsParsedValues) {
  json::Value value = json::Object{{"tunnel", "a"}, {"proxy", "b"}};
  EXPECT_EQ(*from_value<ServerNames>(value), (ServerNames{"a", "b"}));
  // A parsed value knows its length and has no place in a text. The error therefore gives the
  // count instead of speaking of trailing characters, and has no line or column.
  EXPECT_EQ(from_value<ServerNames>(json::Array{"a", "b", "c"}).error().to_text(),
            "invalid length 3, expected fewer elements in array");
  value.as_object()->erase("proxy");
  EXPECT_EQ(from_value<ServerNames>(value).error().to_text(), "missing field `proxy`");
}

// ---- Options of fields ----

struct Token {
  std::string account;
  std::optional<std::string> secret;
  std::vector<std::uint8_t> key;
  std::optional<std::uint32_t> schedule;
  std::uint64_t revision = 0;
  std::shared_ptr<const ServerNames> names;
  std::optional<bool> only_read;
  RECORD(Token);
};
DESCRIBE_RECORD(Token) {
  // Holds for the whole record, and a field can still depart from it, as schedule does with
  // always_written.
  record.omit_unset();
  record.field("account", account).key("a").also("account_tag");
  record.field("secret", secret).secret();
  record.field("key", key).secret().or_default().never_written();
  // Required concerns the key and not the value: the key must be there, but it may hold null.
  record.field("schedule", schedule).required().always_written();
  record.field("revision", revision).or_default().not_compared();
  record.field("names", names).nullable();
  record.field("only_read", only_read).never_written();
}

TEST(FieldOptions, AcceptSecondKeysAsTheSameField) {
  EXPECT_EQ(rewritten<Token>(R"({"account_tag":"x","schedule":1,"only_read":true})"),
            R"({"a":"x","schedule":1,"revision":0})");
  EXPECT_EQ(rewritten<Token>(R"({"account_tag":"x","a":"y"})"),
            "duplicate field `a` at line 1 column 22");
  // Once a field has been given a key, its member's name is an unknown key like any other.
  EXPECT_EQ(rewritten<Token>(R"({"account":"x"})"), "missing field `a` at line 1 column 15");
}

TEST(FieldOptions, RequireAKeyThatMayHoldNull) {
  EXPECT_EQ(rewritten<Token>(R"({"a":"x","schedule":null})"),
            R"({"a":"x","schedule":null,"revision":0})");
  EXPECT_EQ(rewritten<Token>(R"({"a":"x"})"), "missing field `schedule` at line 1 column 9");
}

TEST(FieldOptions, HideSecrets) {
  // Redaction goes down to the single value: the text still shows that secret is set and that key
  // has two elements.
  EXPECT_EQ(
      shown<Token>(R"({"a":"x","schedule":1,"secret":"s3","key":[1,2],"names":["a","b"]})"),
      R"(Token { account: "x", secret: Some(REDACTED), key: [REDACTED, REDACTED], schedule: Some(1), )"
      R"(revision: 0, names: ServerNames { tunnel: "a", proxy: "b" }, only_read: None })");
  // Not in errors either.
  EXPECT_EQ(rewritten<Token>(R"({"secret":1234})"),
            "invalid type: integer, expected a string at line 1 column 14");
}

TEST(FieldOptions, LeaveOutOfComparison) {
  Token token{.account = "x", .revision = 1};
  Token other{.account = "x", .revision = 2};
  EXPECT_EQ(token, other);
  // A set pointer differs from an empty one, but two set ones are compared by what they point to,
  // so separate objects with equal contents are equal.
  other.names = std::make_shared<ServerNames>();
  EXPECT_NE(token, other);
  token.names = std::make_shared<ServerNames>();
  EXPECT_EQ(token, other);
}

struct Strict {
  int a = 0;
  std::optional<int> b;
  RECORD(Strict);
};
DESCRIBE_RECORD(Strict) {
  record.refuse_other_keys();
  record.objects_only();
  record.field("a", a);
  record.field("b", b);
}

TEST(Record, MayRefuseOtherKeysAndArrays) {
  EXPECT_EQ(rewritten<Strict>(R"({"a":1,"c":2})"),
            "unknown field `c`, expected `a` or `b` at line 1 column 10");
  EXPECT_EQ(rewritten<Strict>("[1,null]"),
            "invalid type: sequence, expected struct Strict at line 1 column 0");
}

struct Timer {
  std::string name;
  std::uint64_t ends_at = 0;  // on a clock that others do not have
  std::optional<bool> repeats;
  RECORD(Timer);
};
DESCRIBE_RECORD(Timer) {
  record.field("name", name);
  record.field("ends_at", ends_at);
  record.field("repeats", repeats);
  // The rest is as usual.
  record[ends_at].without_key();
  record[repeats].key("again").omit_unset();
}

TEST(FieldOptions, MayFollowTheDescription) {
  EXPECT_EQ(shown<Timer>(R"({"name":"x","ends_at":5,"again":true})"),
            R"(Timer { name: "x", ends_at: 0, repeats: Some(true) })");
  EXPECT_EQ(to_json(Timer{.name = "x", .ends_at = 5}), R"({"name":"x"})");
  EXPECT_NE((Timer{.name = "x", .ends_at = 5}), (Timer{.name = "x"}));
  // Where an array holds the fields in their order, one without a key has no place.
  EXPECT_EQ(shown<Timer>(R"(["x",true])"),
            R"(Timer { name: "x", ends_at: 0, repeats: Some(true) })");
  EXPECT_EQ(rewritten<Timer>("[]"),
            "invalid length 0, expected struct Timer with 2 elements at line 1 column 2");
}

struct Forgetful {
  std::uint32_t first = 0;
  std::string second;
  std::uint32_t third = 0;
  bool fourth = false;
  RECORD(Forgetful);
};
// The description never mentions second, which lies between first and third, so the error names
// the place before third. The member fourth is named by leave_out, which satisfies the check.
DESCRIBE_RECORD(Forgetful) {
  record.field("first", first);
  record.field("third", third);
  record.leave_out(fourth);
}

struct Repetitive {
  std::string first, second;
  RECORD(Repetitive);
};
DESCRIBE_RECORD(Repetitive) {
  record.field("first", first);
  record.field("second", first);
}

// The second one fits into the padding behind the first.
struct Secretive {
  bool first = false;
  bool second = false;
  std::uint64_t third = 0;
  RECORD(Secretive);
};
// Here first takes byte 0, second byte 1, and third usually starts at byte 8, so there is no gap
// to give second away. The test expects it to be found only under the address sanitizer.
DESCRIBE_RECORD(Secretive) {
  record.field("first", first);
  record.field("third", third);
}

TEST(RecordDeathTest, RefusesDescriptionsThatDoNotNameAllMembers) {
#if __has_feature(address_sanitizer)
  EXPECT_DEATH(to_json(Secretive()), "description of Secretive: it names 2 members of 3");
#endif
  // The check runs when the type is made, so writing a record with nothing set is enough to
  // trigger it.
  EXPECT_DEATH(to_json(Forgetful()), "description of Forgetful: a member is missing before third");
  EXPECT_DEATH(to_json(Repetitive()),
               "a member is described twice, or is not of the record: first");
}

struct Session {
  std::string name;
  std::uint64_t cached = 0;
  RECORD(Session);
};
DESCRIBE_RECORD(Session) {
  record.field("name", name);
  // Keeps the member out of reading, writing, printing and comparing, while telling the check that
  // it has not been forgotten.
  record.leave_out(cached);
}

TEST(Record, MayLeaveOutMembers) {
  EXPECT_EQ((Session{.name = "x", .cached = 1}), (Session{.name = "x", .cached = 2}));
  EXPECT_EQ(to_json(Session{.name = "x", .cached = 1}), R"({"name":"x"})");
}

// Text that is skipped may be nested as deep as it likes; what is read may not.
struct Tree {
  std::vector<Tree> children;
  RECORD(Tree);
};
DESCRIBE_RECORD(Tree) { record.field("children", children).or_default(); }

TEST(Record, LimitsTheDepthOfWhatItReads) {
  // Every level adds two brackets: one for a record given as an array of its single field, one for
  // the list in that field. A depth of 2 gives [[{}]]. 64 gives 126 opening brackets before the
  // braces, 65 gives 128, which is beyond the limit.
  auto tree = [](int depth) {
    std::string open, close;
    for (int i = 1; i < depth; ++i) {
      open += "[[";
      close += "]]";
    }
    return open + "{}" + close;
  };
  EXPECT_TRUE(from_json<Tree>(tree(64)));  // 63 records and lists, and the innermost record
  EXPECT_THAT(rewritten<Tree>(tree(65)), testing::StartsWith("recursion limit exceeded"));
  std::string deep = std::string(100'000, '[') + std::string(100'000, ']');
  EXPECT_EQ(rewritten<Tree>(R"({"other":)" + deep + "}"), R"({"children":[]})");
}

// ---- Fields that are treated alike ----

TEST(Fields, AreListedComparedAndCopied) {
  SpeedTest from{.include = {"a", "b"}, .include_ips = {"ip"}, .url = "u"};
  SpeedTest to;
  std::string listing;
  for (const auto& field : fields_of<SpeedTest>()) {
    // Compared before it is copied, so "same" marks the fields that a new SpeedTest already shares
    // with the source: exclude is empty in both and size is 24 in both.
    listing += std::string(field.key()) + "=" + field.to_debug(from) +
               (field.is_set(from) ? "" : " unset") + (field.equal(to, from) ? " same" : "") + "\n";
    field.copy(to, from);
  }
  EXPECT_EQ(listing,
            "include=ServerNames { tunnel: \"a\", proxy: \"b\" }\n"
            "include_ips=[\"ip\"]\n"
            "exclude=ServerNames { tunnel: \"\", proxy: \"\" } same\n"
            "url=Some(\"u\")\n"
            "size=24 same\n");
  EXPECT_EQ(to, from);
}

}  // namespace
}  // namespace record
