/*
 * Checks how the user's preferences are read from present and old files, how they are written
 * back, and which errors wrong files give. The last tests cover the consumer overrides and the
 * network defaults. Reading and writing are checked as text, mostly through rewritten(); the
 * layers are checked by the names of the fields that widen() sets.
 */
#include "settings/user_overrides.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "record/describe.h"
#include "record/outcome.h"
#include "settings/byte_texts.h"
#include "settings/consumer_overrides.h"
#include "settings/network_defaults.h"
#include "settings/optional_global_configuration.h"

namespace settings {
namespace {

using record::rewritten;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// Whether the version is missing, 7 or null, the result is the same: version 1, the two log times
// as null, and nothing of the unknown member.
TEST(UserOverrides, AreWrittenInTheCurrentVersion) {
  for (std::string_view text : {"{}", R"({"version":7})", R"({"version":null,"other":[1]})"}) {
    auto overrides = record::from_json<UserOverrides>(text);
    ASSERT_TRUE(overrides) << text;
    EXPECT_EQ(record::to_json(*overrides, json::Layout::pretty),
              "{\n"
              "  \"version\": 1,\n"
              "  \"dns_log_until\": null,\n"
              "  \"qlog_log_until\": null\n"
              "}");
  }
}

TEST(UserOverrides, TellWhichVersionTheyWereReadFrom) {
  // The result is dereferenced unchecked, so the texts passed here must be readable.
  auto version = [](std::string_view text) {
    return record::from_json<UserOverrides>(text)->version;
  };
  EXPECT_EQ(version("{}"), std::nullopt);
  EXPECT_TRUE(version(R"({"version":1})")->is_current());
  EXPECT_EQ(version(R"({"version":7})")->to_debug(), "Invalid(7)");
}

// Each case is a member as an old file has it, and as it is written now.
TEST(UserOverrides, ReadTheFormsOfOldFiles) {
  // Old files hold some texts as arrays of byte values; this builds such an array from a text.
  auto bytes = [](std::string_view text) {
    return record::to_json(std::vector<std::uint8_t>(text.begin(), text.end()));
  };
  auto networks = [](std::vector<TrustedSSID> trusted) {
    return R"("disable_for_networks":)" + record::to_json(trusted);
  };
  // The name has to fit into a TrustedSSID, since the result of of() is dereferenced unchecked.
  TrustedSSID home = *TrustedSSID::of("home");
  struct Case {
    std::string read, written;
  };
  // Where the two log times are expected side by side, the member was left out: gateway_id,
  // split_config and override_vayl_endpoint would be written between them. That is how an empty
  // gateway ID, an unreadable endpoint and an empty exclusion list on its own are shown to become
  // unset.
  for (
      const auto& [read, written] : {
          // Names differing in case are distinct, and "Home" sorts first because H has the smaller
          // byte value. Further down, a gateway ID of 65 bytes is cut to 64, and a byte that is
          // not UTF-8 becomes the replacement character. The 1500000000 nanoseconds carry one
          // second over: 1 s becomes 2 s and 500000000 ns.
          Case{R"("disable_for_networks":["home","Home","home"])",
               R"("disable_for_networks":["Home","home"])"},
          Case{networks({home, {}, {.len = 33}}), R"("disable_for_networks":["home"])"},
          Case{networks({{}}), R"("disable_for_networks":[])"},
          Case{R"("gateway_id":[97,98,255])", R"("gateway_id":"ab�")"},
          Case{R"("gateway_id":)" + bytes(std::string(65, 'a')),
               R"("gateway_id":")" + std::string(64, 'a') + '"'},
          Case{R"("gateway_id":[])", R"("dns_log_until":null,"qlog_log_until":null)"},
          Case{R"("override_endpoint":)" + bytes("192.0.2.1:4443"),
               R"("override_vayl_endpoint":"192.0.2.1:4443")"},
          Case{R"("override_vayl_endpoint":)" + bytes("nowhere"),
               R"("dns_log_until":null,"qlog_log_until":null)"},
          Case{R"("override_qz_api":"2001:db8::1")", R"("override_api_endpoint":"2001:db8::1")"},
          Case{
              R"("fallback_domains":[["intranet",null]])",
              R"("fallback_domains":[{"suffix":"intranet","description":null,"dns_server":null}])"},
          Case{R"("excluded_hosts":[["a.example",null]],"excluded_ips":[])",
               R"("excluded_ips":[],"excluded_hosts":[["a.example",null]])"},
          Case{R"("excluded_ips":[])", R"("dns_log_until":null,"qlog_log_until":null)"},
          Case{R"("dns_log_until":{"secs_since_epoch":1,"nanos_since_epoch":1500000000})",
               R"("dns_log_until":{"secs_since_epoch":2,"nanos_since_epoch":500000000})"},
      }) {
    // The written text also has the version and other members around the one in question, so only
    // a part of it is compared.
    EXPECT_THAT(rewritten<UserOverrides>("{" + read + "}"), HasSubstr(written)) << read;
  }
}

TEST(UserOverrides, AreNotReadFromWhatIsWrong) {
  // Two bytes more than the 54 that the older form of an endpoint can hold.
  std::string too_many = record::to_json(std::vector<std::uint8_t>(56));
  struct Case {
    std::string text, error;
  };
  // When a member has an older form and neither form fits, the message gives both errors, the
  // present form's first. A duplicate is reported under the present name even if the older one was
  // used. Only the start is compared, which leaves out the position in the text.
  for (const auto& [text, error] : {
           Case{"[]", "invalid type: sequence, expected struct UserOverrides"},
           Case{"{} {}", "trailing characters"},
           Case{R"({"override_qz_api":"::1","override_api_endpoint":"::1"})",
                "duplicate field `override_api_endpoint`"},
           Case{R"({"override_vayl_endpoint":)" + too_many + "}",
                "invalid type: sequence, expected socket address; in the older form: "
                "invalid length 56, expected at most 54 bytes"},
           Case{R"({"gateway_id":5})",
                "invalid type: integer `5`, expected a string; in the older form: "
                "invalid type: integer `5`, expected a sequence of bytes"},
           Case{R"({"disable_for_networks":[{"len":1,"ssid":[1]}]})",
                "invalid type: map, expected a string; in the older form: "
                "invalid length 1, expected an array of length 32"},
           Case{R"({"pmtud_search_interval_secs":0})", "invalid value: integer `0`"},
       }) {
    EXPECT_THAT(rewritten<UserOverrides>(text), StartsWith(error)) << text;
  }
}

// The version describes the file and is no setting, so always_on is the one field of the layer.
TEST(UserOverrides, AreALayerWithoutTheirVersion) {
  UserOverrides overrides{.version = UserOverridesVersion(), .always_on = true};
  EXPECT_THAT(overrides.widen({}).fields(), ElementsAre(FieldName::AlwaysOn));
}

// ---- Without an organisation ----

TEST(ConsumerOverrides, AreObjectsOrArrays) {
  // As an object, any member may be missing. As an array, all four places must be there, with null
  // for an unset one: the first is operation_mode, the fourth enforce_routes.
  EXPECT_EQ(rewritten<ConsumerOverrides>(R"({"other":1})"), "{}");
  EXPECT_EQ(rewritten<ConsumerOverrides>("[null,null,null,null]"), "{}");
  EXPECT_EQ(rewritten<ConsumerOverrides>(R"(["TunnelOnly",null,null,true])"),
            R"({"operation_mode":"TunnelOnly","enforce_routes":true})");
  EXPECT_THAT(rewritten<ConsumerOverrides>("[null,null,null]"),
              StartsWith("invalid length 3, expected struct ConsumerOverrides with 4 elements"));
}

// fields() names just the members that are set, here two.
TEST(ConsumerOverrides, AreALayer) {
  ConsumerOverrides overrides{.operation_mode = OperationMode::TunnelOnly,
                              .tunnel_protocol = VaylTunnelProtocol::Wireguard};
  OptionalGlobalConfiguration layer = overrides.widen({});
  EXPECT_THAT(layer.fields(), ElementsAre(FieldName::OperationMode, FieldName::VaylTunnelProtocol));
  EXPECT_EQ(layer.vayl_tunnel_protocol, VaylTunnelProtocol::Wireguard);
}

// A split_config counts as set even with its default value, while the Android list yields no field
// in the layer.
TEST(NetworkDefaults, AreALayerWithoutTheAppsOfOtherSystems) {
  NetworkDefaults defaults{.split_config = SplitConfig(), .android_app_denylist = {"app"}};
  EXPECT_THAT(defaults.widen({}).fields(), ElementsAre(FieldName::SplitConfig));
}

}  // namespace
}  // namespace settings
