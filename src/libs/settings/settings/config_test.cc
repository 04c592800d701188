/*
 * Checks which JSON forms a configuration identifier accepts, how its delay is rounded and
 * limited, and how it reads in texts. Most cases read a value and write it again, so the expected
 * text is the normal form.
 */
#include "settings/config.h"

#include <gtest/gtest.h>

#include "record/describe.h"
#include "record/outcome.h"

using namespace settings;
using namespace std::chrono_literals;
using record::rewritten;

namespace {

TEST(Config, IsANameOrATaggedObject) {
  // A bare `"single"` stays a name; if it were taken for the tag, it would come back as an object.
  EXPECT_EQ(rewritten<Config>(R"("single")"), R"("single")");
  // The unknown key `x` is dropped without an error.
  EXPECT_EQ(rewritten<Config>(R"({"type":"single","x":1})"), R"({"type":"single"})");
  EXPECT_EQ(rewritten<Config>(R"({"post_login_delay":30,"type":"pre_login"})"),
            R"({"type":"pre_login","post_login_delay":30})");
  EXPECT_EQ(rewritten<Config>(R"({"type":"pre_login","post_login_delay":null})"),
            R"({"type":"pre_login"})");
  // In the array form the tag comes first and the fields follow by position.
  EXPECT_EQ(rewritten<Config>(R"(["pre_login",30])"),
            R"({"type":"pre_login","post_login_delay":30})");
  EXPECT_EQ(rewritten<Config>(R"(["pre_login"])"), R"({"type":"pre_login"})");
  // The message speaks of the whole union, even where the tag is known and only the delay is bad.
  for (std::string_view text :
       {R"({"type":"pre_login","post_login_delay":-1})", R"({"type":"other"})", "{}", "5"}) {
    EXPECT_TRUE(rewritten<Config>(text).starts_with(
        "data did not match any variant of untagged enum Config at"))
        << text;
  }
}

TEST(Config, RoundsTheDelayToSeconds) {
  auto written = [](std::chrono::nanoseconds delay) {
    return record::to_json(PreLoginOptions{.post_login_delay = delay});
  };
  EXPECT_EQ(written(2400ms), R"({"post_login_delay":2})");
  EXPECT_EQ(written(2500ms), R"({"post_login_delay":3})");
  // 64-bit nanoseconds end at about 9223372036.85 seconds. The limit has to apply to whole
  // seconds, before `from_seconds` multiplies: a delay cut to the largest nanosecond count would
  // round up to 9223372037.
  EXPECT_EQ(rewritten<PreLoginOptions>(R"({"post_login_delay":18446744073709551615})"),
            R"({"post_login_delay":9223372036})");
}

TEST(Config, HasTextsForPeopleAndAudits) {
  struct Case {
    Config config;
    std::string_view text, audited, debug;
  };
  for (const auto& [config, text, audited, debug] : {
           Case{NamedConfig{"office"}, "office", "office", R"(Named("office"))"},
           Case{SingleConfig(), "<single-config>", "<single>", "Single"},
           Case{PreLoginConfig{{.post_login_delay = 5s}},
                "pre_login(post_login_delay: PreLoginOptions { post_login_delay: Some(5s) })",
                "<prelogin>", "PreLogin(PreLoginOptions { post_login_delay: Some(5s) })"},
       }) {
    EXPECT_EQ(config.to_text(), text);
    EXPECT_EQ(config.to_audit_log_string(), audited);
    EXPECT_EQ(record::to_debug(config), debug);
  }
}

}  // namespace
