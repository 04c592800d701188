#include "managed_policy/redaction.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "managed_policy/credentials.h"
#include "plist/plist.h"
#include "text/bytes.h"

namespace managed_policy {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr std::string_view searched =
    "<!-- Not a valid plist: credentials were masked by text search. -->\n";
constexpr std::string_view omitted = "<!-- Contents omitted: the file could not be redacted. -->\n";

std::string redacted(std::string_view file) {
  return redact_local_policy_source(text::bytes_of(file));
}

TEST(Redaction, KeepsTheLayoutOfTheFile) {
  EXPECT_EQ(redacted(R"(<?xml version="1.0"?>
<plist><dict>
    <!-- was t0p&amp;s3cret -->
    <key>auth_client_secret</key>   <string>t0p&amp;s3cret</string>
    <!-- <key>vayl_connector_token</key><string>0ld</string> <key>onboarding</key><true/> -->
    <key>support_url</key><string>https://a.example/t0p&amp;s3cret</string>
</dict></plist>
)"),
            R"(<?xml version="1.0"?>
<plist><dict>
    <!-- was REDACTED -->
    <key>auth_client_secret</key>   <string>REDACTED</string>
    <!-- <key>vayl_connector_token</key>REDACTED<key>onboarding</key><true/> -->
    <key>support_url</key><string>https://a.example/REDACTED</string>
</dict></plist>
)");
}

TEST(Redaction, RewritesTheFileWhereItsTextWouldTell) {
  for (std::string_view value : {
           "<string>   </string>",
           "<integer>4711</integer>",
           "<string>s3<!-- -->cret</string>",
           "<string>&#115;3cret</string>",
           "<string>s3cret</string><key>auth_client_secret</key><data>czNjcmV0</data>",
       }) {
    std::string text = redacted("<dict> <key>auth_client_secret</key>" + std::string(value) +
                                "<key>support_url</key><string>s3cret?</string></dict>");
    EXPECT_THAT(text, StartsWith("<?xml")) << value;
    EXPECT_THAT(text, HasSubstr("<key>auth_client_secret</key>\n\t<string>REDACTED</string>"));
  }
  EXPECT_THAT(redacted("{auth_client_secret = s3cret; support_url = \"x s3cret\";}"),
              AllOf(StartsWith("<?xml"), Not(HasSubstr("s3cret"))));
}

TEST(Redaction, SearchesTextsThatAreNoPropertyList) {
  struct Case {
    std::string_view text, masked;
  };
  for (auto [text, masked] : {
           Case{"<key>auth_client_secret</key> <string>s3cret</string> <key>a</key> b",
                "<key>auth_client_secret</key>REDACTED<key>a</key> b"},
           Case{"<key> vayl_connector_token</key> <!-- <key>a</key> --> s3cret",
                "<key> vayl_connector_token</key>REDACTED"},
           Case{"<key>auth_client_secret</key> \n<key>a</key>",
                "<key>auth_client_secret</key> \n<key>a</key>"},
           Case{"<key>auth_client_secret_id</key> a", "<key>auth_client_secret_id</key> a"},
           Case{"<key>auth_client_&#115;ecret</key>s3cret",
                "<key>auth_client_&#115;ecret</key>REDACTED"},
           Case{"<key><![CDATA[auth_client_secret]]></key>s3cret", "<key>REDACTED"},
           Case{R"({"auth_client_secret": "s3cret"})", R"({"auth_client_secretREDACTED)"},
       }) {
    EXPECT_EQ(redacted(text), std::string(searched) + std::string(masked));
  }
  // The text is well formed, but one value is not.
  EXPECT_THAT(redacted("<dict><key>support_url</key><string>a&b</string>"
                       "<key>auth_client_secret</key><string>s3cret</string></dict>"),
              AllOf(StartsWith(searched), HasSubstr("a&b"), Not(HasSubstr("s3cret"))));
}

TEST(Redaction, OmitsWhatItCannotRedact) {
  EXPECT_EQ(redacted("bplist00 auth_client_secret s3cret"), omitted);
  EXPECT_EQ(redacted("<!DOCTYPE a [<!ENTITY s 's3cret'>]><dict><key>a</key><string>&s;</string>"
                     "</dict>"),
            omitted);
  EXPECT_EQ(redacted(std::string_view("<\0k\0e\0y\0>", 9)), omitted);
}

TEST(Redaction, LeavesNoCredentialInFilesThatAreCutOff) {
  constexpr std::string_view secret = "s3cret";
  for (std::string_view file : {
           "<plist><dict><key>auth_client_secret</key><string>s3cret</string></dict></plist>",
           "{ auth_client_secret = \"s3cret\"; a = b; }",
       }) {
    for (std::size_t size = 0; size <= file.size(); ++size) {
      EXPECT_THAT(redacted(file.substr(0, size)), Not(HasSubstr(secret.substr(0, 3)))) << size;
    }
  }
}

TEST(Redaction, MasksWhatOpensAUrl) {
  EXPECT_THAT(
      redacted("<dict><key>external_emergency_signal_url</key>"
               "<string>https://ada:s3cret@192.0.2.30/signal?key=t0ken&amp;a=b</string></dict>"),
      HasSubstr("<string>https://ada:REDACTED@192.0.2.30/signal?REDACTED</string>"));
}

TEST(Redaction, KeepsTheOtherLinesOfAProfileListing) {
  EXPECT_EQ(redact_profile_listing("There are 2 profiles\n"
                                   "  \"auth_client_secret\" = \"s3cret\";\n"
                                   "  organization = acme;\n"),
            "There are 2 profiles\n"
            "  \"auth_client_secretREDACTED\n"
            "  organization = acme;\n");
}

TEST(Redaction, MasksLongRunsOfHexadecimalDigits) {
  std::string digits(63, 'a');
  EXPECT_EQ(mask_hex_secrets("x" + digits + "y" + digits + "F"), "x" + digits + "yREDACTED");
}

TEST(Redaction, GivesUpOnTooManyCredentials) {
  std::string file = "<array>";
  for (int i = 0; i < 20'000; ++i) {
    file += "<dict><key>auth_client_secret</key><string>s3cret" + std::to_string(i) +
            "</string></dict>";
  }
  EXPECT_EQ(redacted(file + "</array>"), omitted);
}

}  // namespace
}  // namespace managed_policy
