/*
 * Checks that printing a policy hides its secrets, and which fields of the layer widen() sets. The
 * layer tests compare the set of fields as well as values, so a setting that appears by accident
 * fails them too.
 */
#include "managed_policy/local_policy_settings.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "settings/optional_global_configuration.h"

namespace managed_policy {
namespace {

using settings::FieldName;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

TEST(LocalPolicySettings, ShowNoSecrets) {
  LocalPolicySettings policy{
      .auth_client_secret = secret::Text("client-secret"),
      .vayl_connector_token = settings::ConnectorTokenV0{secret::Text("connector-token")}};
  std::string shown = to_debug(policy);
  EXPECT_THAT(shown, HasSubstr("auth_client_secret: Some(REDACTED)"));
  // The hyphen matters: the text does contain the field name auth_client_secret, with underscores,
  // which must not match.
  EXPECT_THAT(shown, Not(HasSubstr("client-secret")));
  EXPECT_THAT(shown, Not(HasSubstr("connector-token")));
}

TEST(LocalPolicyLayer, CarriesSettingsByTheirName) {
  LocalPolicySettings policy{.auto_connect = 900, .multicast = settings::MulticastSetting::Allow};
  settings::OptionalGlobalConfiguration layer = policy.widen({});
  // Exact match: the many members left empty must not show up as fields.
  EXPECT_THAT(layer.fields(), UnorderedElementsAre(FieldName::AutoConnect, FieldName::Multicast));
  EXPECT_EQ(layer.auto_connect, 900);
}

TEST(LocalPolicyLayer, OfAnOrganisationKeepsDevicesConnectedAndEnrolled) {
  settings::OptionalGlobalConfiguration layer =
      LocalPolicySettings{.organization = settings::Organization{"corp"}}.widen({});
  EXPECT_EQ(layer.disable_for_wifi, false);
  EXPECT_EQ(layer.disable_for_ethernet, false);
  EXPECT_EQ(layer.disable_for_networks, std::set<std::string>());
  EXPECT_EQ(layer.allowed_to_leave, false);
  // The organisation itself and the four settings checked above.
  EXPECT_EQ(layer.fields().size(), 5);
}

TEST(LocalPolicyLayer, TakesTheSwitchesOfAllConfigurations) {
  // The outer braces make the optional, the inner ones the struct in it.
  LocalPolicySettings policy{.universal_local_policy_settings = {{.pre_login_enabled = true}}};
  settings::OptionalGlobalConfiguration layer = policy.widen({});
  EXPECT_EQ(layer.pre_login_enabled, true);
  // One bool was given but four fields are set, since the other three are plain bools that default
  // to false. The optional service recovery setting is absent.
  EXPECT_THAT(layer.fields(), UnorderedElementsAre(FieldName::MultiUserRegistration,
                                                   FieldName::PreLogin, FieldName::NoAuthNoInternet,
                                                   FieldName::NoAuthNoInternetBlockRfc1918));
}

}  // namespace
}  // namespace managed_policy
