/*
 * Checks the text, JSON, debug and hash forms of the identifiers. Nearly all tests use one sample
 * UUID for every type, so any difference in the output comes from the type and not from the value.
 * Device gathers one member of each kind to show how they behave inside a record.
 */
#include "identifiers/identifiers.h"

#include <gtest/gtest.h>

#include <set>
#include <unordered_set>

#include "events/value.h"
#include "record/describe.h"

using namespace identifiers;

namespace {

// 01234567-89ab-cdef-0123-456789abcdef
constexpr uuid::Uuid sample{{0x01, 0x23, 0x45, 0x67, 0x89, 0xab, 0xcd, 0xef,  //
                             0x01, 0x23, 0x45, 0x67, 0x89, 0xab, 0xcd, 0xef}};
// Both kinds hold the same UUID, so only the kind can tell them apart in the comparisons below.
const RegistrationId guild = GuildRegistrationId{sample};
const RegistrationId consumer = ConsumerRegistrationId{sample};

// The defaults make Device() a complete sample, which can be written, read back and compared.
struct Device {
  RegistrationId registration = guild;
  AccountId account{sample};
  PhysicalDeviceId device{sample};
  VirtualNetworkId network{sample};
  ApiToken token{sample};
  RECORD(Device);
};

DESCRIBE_RECORD(Device) {
  record.field("registration", registration);
  record.field("account", account);
  record.field("device", device);
  record.field("network", network);
  record.field("token", token);
}

}  // namespace

// A token has no to_text of its own, so code that tries to display it as text should fail to
// compile.
static_assert(!text::Displayable<ApiToken>);

TEST(Identifiers, HaveTheirTexts) {
  EXPECT_EQ(guild.to_text(), "t.01234567-89ab-cdef-0123-456789abcdef");
  EXPECT_EQ(guild.format_uuid(), "01234567-89ab-cdef-0123-456789abcdef");
  EXPECT_EQ(consumer.to_text(), "01234567-89ab-cdef-0123-456789abcdef");
  EXPECT_EQ(AccountId{sample}.to_text(), "0123456789abcdef0123456789abcdef");
  EXPECT_EQ(PhysicalDeviceId{sample}.to_text(), "01234567-89ab-cdef-0123-456789abcdef");
  // Upper case and missing hyphens are accepted on reading; the text that comes out is lower case
  // with hyphens.
  EXPECT_EQ(VirtualNetworkId::from_text("0123456789ABCDEF0123456789ABCDEF")->to_text(),
            "01234567-89ab-cdef-0123-456789abcdef");
}

TEST(Identifiers, GuildRegistrationsAreReadWithTheirPrefixOnly) {
  EXPECT_EQ(GuildRegistrationId::from_text("t.01234567-89AB-CDEF-0123-456789ABCDEF"),
            GuildRegistrationId{sample});
  EXPECT_EQ(GuildRegistrationId::from_text("01234567-89ab-cdef-0123-456789abcdef").error(),
            "Guild registration id must start with prefix 't.'");
  // The prefix is there, so the error is about the empty UUID after it.
  EXPECT_EQ(GuildRegistrationId::from_text("t.").error(), "invalid UUID syntax");
}

TEST(Identifiers, KeepTheirKindInJson) {
  std::string json = record::to_json(Device());
  // In JSON the account has its hyphens, unlike its text, and the token is written in full, unlike
  // its debug form. Such JSON therefore must not go to a log.
  EXPECT_EQ(json, R"({"registration":["01234567-89ab-cdef-0123-456789abcdef",null],)"
                  R"("account":"01234567-89ab-cdef-0123-456789abcdef",)"
                  R"("device":"01234567-89ab-cdef-0123-456789abcdef",)"
                  R"("network":"01234567-89ab-cdef-0123-456789abcdef",)"
                  R"("token":"01234567-89ab-cdef-0123-456789abcdef"})");
  EXPECT_EQ(record::from_json<Device>(json), Device());

  EXPECT_EQ(record::to_json(consumer), R"("01234567-89ab-cdef-0123-456789abcdef")");
  EXPECT_EQ(record::from_json<RegistrationId>(record::to_json(consumer)), consumer);
}

TEST(Identifiers, RefuseOtherJson) {
  // In order: a number, a guild's text form, an array without its null, an array with 0 for the
  // null, and a prefixed UUID inside the array. The text form is refused because JSON tells the
  // kinds apart by shape, not by prefix.
  for (std::string_view json : {
           "5",
           R"("t.01234567-89ab-cdef-0123-456789abcdef")",
           R"(["01234567-89ab-cdef-0123-456789abcdef"])",
           R"(["01234567-89ab-cdef-0123-456789abcdef",0])",
           R"(["t.01234567-89ab-cdef-0123-456789abcdef",null])",
       }) {
    auto id = record::from_json<RegistrationId>(json);
    // This has to stop the test, since error() may not be called on a value that was read.
    ASSERT_FALSE(id) << json;
    EXPECT_TRUE(id.error().to_text().starts_with(
        "data did not match any variant of untagged enum RegistrationId"))
        << id.error().to_text();
  }
  EXPECT_TRUE(record::from_json<AccountId>("5").error().to_text().starts_with(
      "invalid type: integer `5`, expected a formatted UUID string"));
}

TEST(Identifiers, ShowInLogsWhatTheyAreButNotTheToken) {
  // VirtualNetworkId has no to_debug, so it appears as bare text without the name of its type.
  EXPECT_EQ(to_debug(Device()),
            R"(Device { registration: Guild("01234567-89ab-cdef-0123-456789abcdef"), )"
            "account: AccountId(01234567-89ab-cdef-0123-456789abcdef), "
            "device: PhysicalDeviceId(01234567-89ab-cdef-0123-456789abcdef), "
            "network: 01234567-89ab-cdef-0123-456789abcdef, token: <REDACTED> }");
  EXPECT_EQ(to_debug(consumer), R"(Consumer("01234567-89ab-cdef-0123-456789abcdef"))");
  EXPECT_EQ(events::detail::logged(ApiToken{sample}), "<REDACTED>");
}

TEST(Identifiers, TokensMakeAuthorizationValues) {
  ApiToken token{*uuid::Uuid::from_text("00000000-0000-4000-8000-000000000001")};
  EXPECT_EQ(token.bearer_token().reveal(), "Bearer 00000000-0000-4000-8000-000000000001");
  // The guild's registration appears without "t." here, and the account without hyphens.
  EXPECT_EQ(token.bearer_vayl_token(AccountId{sample}, guild).reveal(),
            "Bearer vayl_tok:0123456789abcdef0123456789abcdef:"
            "01234567-89ab-cdef-0123-456789abcdef:00000000-0000-4000-8000-000000000001");
}

TEST(Identifiers, AreKeysOfSets) {
  // The hash covers only the UUID, so guild and consumer collide; equality, which also compares
  // the kind, keeps them as two entries.
  EXPECT_EQ(std::unordered_set<RegistrationId>({guild, consumer, guild}).size(), 2);
  EXPECT_EQ(std::set<RegistrationId>({guild, consumer, guild}).size(), 2);
  // The two samples fall together, and the value-initialised identifier is the second entry.
  EXPECT_EQ(std::unordered_set<VirtualNetworkId>({{sample}, {sample}, {}}).size(), 2);
}
