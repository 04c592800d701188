/*
 * Covers which texts the two Base64 string types accept, which bytes they give, and how they
 * behave as fields of a record. Both types get the same texts, since each decodes through a
 * different function.
 */
#include "secret/base64_string.h"

#include <gtest/gtest.h>

#include "record/describe.h"
#include "secret/redacted.h"

using namespace secret;

TEST(Base64String, KeepsWhatDecodes) {
  for (std::string_view text : {"YWJj", "YWI=", "YWI", ""}) {
    EXPECT_EQ(Base64String::from_text(text)->to_text(), text);
    EXPECT_EQ(SecretBase64String::from_text(text)->reveal(), text);
  }
  for (std::string_view text : {"YW=I", "-_8=", "YWJ", "Y", "YWJj\n"}) {
    EXPECT_FALSE(Base64String::from_text(text)) << text;
    EXPECT_FALSE(SecretBase64String::from_text(text)) << text;
  }
  EXPECT_EQ(Base64String::from_text("-_8=").error().to_text(),
            "Failed to decode the base64 string: invalid Base64 character");
}

TEST(Base64String, GivesItsBytes) {
  // The characters stand for 0, 15, 60 and 16; their 24 bits regroup into 00, ff and 10.
  EXPECT_EQ(Base64String::from_text("AP8Q")->as_hex(), "00ff10");
  EXPECT_EQ(SecretBase64String::from_text("AP8Q")->as_hex().reveal(), "00ff10");
  EXPECT_EQ(Base64String::from_text("YWI")->as_bytes(), (std::vector<std::uint8_t>{'a', 'b'}));
}

namespace {

struct Keys {
  Base64String shared;
  SecretBase64String secret;
  Redacted<std::string> owner;
  RECORD(Keys);
};

DESCRIBE_RECORD(Keys) {
  record.field("shared", shared);
  record.field("secret", secret);
  record.field("owner", owner);
}

}  // namespace

TEST(Base64String, IsReadAndWrittenButItsSecretFormIsNotLogged) {
  constexpr std::string_view json = R"({"shared":"YWJj","secret":"AP8Q","owner":"me"})";
  auto keys = record::from_json<Keys>(json);
  ASSERT_TRUE(keys);
  EXPECT_EQ(record::to_json(*keys), json);
  EXPECT_EQ(to_debug(*keys),
            R"(Keys { shared: Base64String("YWJj"), secret: REDACTED, owner: REDACTED })");

  // A secret that cannot be read is not shown either.
  for (std::string_view wrong : {
           R"({"shared":"YWJj","secret":"hunter2!","owner":"me"})",
           R"({"shared":"YWJj","secret":"AP8Q","owner":271828})",
       }) {
    // The first text fails on its exclamation mark, the second because owner wants a string and
    // gets a number.
    auto error = record::from_json<Keys>(wrong);
    ASSERT_FALSE(error);
    EXPECT_FALSE(error.error().to_text().contains("hunter2")) << error.error().to_text();
    EXPECT_FALSE(error.error().to_text().contains("271828")) << error.error().to_text();
  }
}
