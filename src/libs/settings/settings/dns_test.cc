/*
 * Tests the DNS settings: the forms that reading accepts, the order in which resolvers are chosen,
 * the messages for bad search suffixes and the normalizing of domain names. Preferences and
 * Defaults are small records that exercise the two converters for older lists. The resolver tests
 * depend on the process environment and expect QZ_VAYL_DNS_IP to be unset when they start.
 */
#include "settings/dns.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "events/capture.h"
#include "record/describe.h"
#include "record/outcome.h"
#include "settings/domain_name.h"
#include "toml/toml.h"

using record::rewritten;
using namespace settings;

namespace {

struct Preferences {
  std::optional<std::vector<FallbackDomain>> fallback_domains;
  RECORD(Preferences);
};
DESCRIBE_RECORD(Preferences) {
  record.field("fallback_domains", fallback_domains).or_from(fallback_domains_from_pairs);
}

struct Defaults {
  std::optional<std::vector<FallbackDomain>> fallback_domains;
  RECORD(Defaults);
};
DESCRIBE_RECORD(Defaults) {
  record.field("fallback_domains", fallback_domains).or_from(fallback_domains_from_suffixes);
}

TEST(FallbackDomain, IsWrittenWithAllItsFields) {
  // The unknown key is dropped, and unset fields are written as null because this record does not
  // call omit_unset().
  EXPECT_EQ(rewritten<FallbackDomain>(R"({"suffix":"corp","comment":"x"})"),
            R"({"suffix":"corp","description":null,"dns_server":null})");
  EXPECT_EQ(rewritten<FallbackDomain>(R"(["corp","d",["10.0.0.1","::1"]])"),
            R"({"suffix":"corp","description":"d","dns_server":["10.0.0.1","::1"]})");
  EXPECT_EQ(rewritten<FallbackDomain>(R"({"description":"x"})"),
            "missing field `suffix` at line 1 column 19");
  // The array form must fill all three places, even the optional ones, whereas the object form may
  // leave those out.
  EXPECT_EQ(rewritten<FallbackDomain>(R"(["corp",null])"),
            "invalid length 2, expected struct FallbackDomain with 3 elements at line 1 column 13");
}

TEST(FallbackDomain, HasOlderFormsInLists) {
  EXPECT_EQ(rewritten<Preferences>(R"({"fallback_domains":[["corp",null],["lan","office"]]})"),
            R"({"fallback_domains":[{"suffix":"corp","description":null,"dns_server":null},)"
            R"({"suffix":"lan","description":"office","dns_server":null}]})");
  // Bare suffixes are an older form for Defaults only, so Preferences refuses them.
  EXPECT_FALSE(record::from_json<Preferences>(R"({"fallback_domains":["corp"]})"));

  auto defaults = [](std::string_view toml) {
    return record::from_document<Defaults>(toml::parse(toml));
  };
  EXPECT_EQ(defaults("fallback_domains = ['corp', 'home.arpa']")->fallback_domains->at(1).suffix,
            "home.arpa");
  EXPECT_EQ(defaults("fallback_domains = [{ suffix = 'corp', dns_server = ['::1'] }]")
                ->fallback_domains->at(0)
                .dns_server->size(),
            1u);
  // A list has to be in one form throughout. Suffixes and records cannot be mixed.
  EXPECT_FALSE(defaults("fallback_domains = ['corp', { suffix = 'lan' }]"));
}

TEST(DnsPolicy, NeverLacksResolvers) {
  std::string built_in = record::to_json(DnsPolicy());
  // These cover a missing key, an empty list, null, a wrong type and a list with one bad address.
  for (std::string_view text : {"{}", "[]", R"({"doh_ips":[]})", R"({"doh_ips":null})",
                                R"({"doh_ips":"::1"})", R"({"doh_ips":["::1","x"]})"}) {
    EXPECT_EQ(rewritten<DnsPolicy>(text), built_in) << text;
  }
  // Duplicates are kept as given.
  EXPECT_EQ(rewritten<DnsPolicy>(R"({"doh_ips":["::1","::1"]})"), R"({"doh_ips":["::1","::1"]})");

  events::Capture log("settings");
  // The list is emptied by hand, since reading a policy would have filled it.
  EXPECT_EQ(DnsPolicy{.doh_ips = {}}.doh_resolver_ips(), DnsPolicy::built_in_doh_ips());
  EXPECT_EQ(log.lines().at(0),
            "WARN settings::dns_resolvers: Policy did not contain doh_ips, using defaults");
}

TEST(DnsPolicy, GivesWayToTheEnvironment) {
  // The destructor removes the variable however the test ends, so that later tests do not see it.
  struct Restored {
    ~Restored() { unsetenv("QZ_VAYL_DNS_IP"); }
  } restored;
  setenv("QZ_VAYL_DNS_IP", "::1", 1);
  std::vector loopback = {*ip::Address::from_text("::1")};
  EXPECT_EQ(DnsPolicy().doh_resolver_ips(), loopback);
  EXPECT_EQ(consumer_quorvane_dns_ips(), loopback);

  // The leading space is not trimmed, which makes the address unreadable and brings the built-in
  // resolvers back.
  setenv("QZ_VAYL_DNS_IP", " ::1", 1);
  events::Capture log("settings");
  EXPECT_EQ(consumer_quorvane_dns_ips(), DnsPolicy::built_in_doh_ips());
  EXPECT_EQ(log.lines().at(0),
            "WARN settings::dns_resolvers: Failed to parse IP address in QZ_VAYL_DNS_IP env var. "
            "Reverting to defaults");
}

TEST(DnsSearchSuffix, IsCheckedBeforeItIsApplied) {
  std::string long_label(64, 'a');
  std::string characters =
      "suffix contains invalid characters (control characters, whitespace, commas, or semicolons "
      "are not permitted)";
  // An empty message marks a valid suffix. A label of 63 characters passes and one of 64 fails.
  // The 254 commas report their length because that is tested before the characters, and "a b_"
  // reports its space before the underscore is looked at. U+0085 is a control character and U+2003
  // a space, both longer than one byte in UTF-8.
  for (const auto& [suffix, error] : std::vector<std::pair<std::string, std::string>>{
           {"corp.example", ""},
           {"a-1." + std::string(63, 'b'), ""},
           {"", "suffix must not be empty"},
           {std::string(254, ','), "suffix length 254 exceeds maximum of 253 characters"},
           {"a b_", characters},
           {"a,b", characters},
           {"a\u0085", characters},
           {"a\u2003b", characters},
           {".a", "suffix must not start or end with '.'"},
           {"a..b", "suffix must not contain consecutive dots"},
           {"a.-b", "label '-b' must not start or end with a hyphen"},
           {long_label, "label '" + long_label + "' exceeds maximum length of 63 characters"},
           {"a.b_c", "label 'b_c' contains characters outside [a-zA-Z0-9-]"},
           {"grün", "label 'grün' contains characters outside [a-zA-Z0-9-]"},
       }) {
    auto result = DnsSearchSuffix::validate_suffix(suffix);
    EXPECT_EQ(result ? "" : result.error(), error) << suffix;
  }
}

TEST(Families, KnowsAnOlderName) {
  EXPECT_EQ(rewritten<Families>(R"("block_malware")"), R"("Malware")");
  // Names are matched with their case, and the message lists the older name among the accepted
  // ones.
  EXPECT_EQ(rewritten<Families>(R"("off")"),
            "unknown variant `off`, expected one of `Off`, `Malware`, `block_malware`, `Full` at "
            "line 1 column 5");
}

TEST(DomainName, IsNormalizedForComparison) {
  // The no-break space has to go before the two final dots can be reached. Dots inside the name
  // stay.
  EXPECT_EQ(normalize_domain(" Corp.Example..\u00a0"), "corp.example");
  EXPECT_EQ(normalize_domain("BÜRO"), "büro");
  EXPECT_EQ(normalize_domain("..."), "");
}

}  // namespace
