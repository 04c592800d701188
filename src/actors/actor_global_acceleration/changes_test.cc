/*
 * Checks the rules for fetching anew against a table of configuration pairs, and the structured
 * log against captured lines. Both tests build their configurations with one helper that sets just
 * the acceleration settings and the override, so that nothing else differs between before and
 * after.
 */
#include "actor_global_acceleration/changes.h"

#include <gmock/gmock.h>

#include "events/capture.h"
#include "settings/global_configuration.h"

namespace actor_global_acceleration {
namespace {

using settings::GlobalAcceleration;
using settings::GlobalAccelerationOverride;

settings::GlobalConfiguration with(std::optional<GlobalAcceleration> acceleration,
                                   std::optional<GlobalAccelerationOverride> chosen = {}) {
  settings::GlobalConfiguration configuration;
  configuration.global_acceleration = std::move(acceleration);
  configuration.global_acceleration_override = chosen;
  return configuration;
}

TEST(GlobalAcceleration, IsDecidedAnewWhenItsTermsChange) {
  const GlobalAcceleration fixed, choosable{.allow_manual_override = true};
  const auto anycast = GlobalAccelerationOverride::Anycast;
  struct Case {
    settings::GlobalConfiguration before, after;
    bool needs_fetch;
  };
  // In the row at index 4 the anycast override is dropped, which alone gives true. In the last row
  // the override stays while the acceleration settings vanish, which gives false.
  const Case cases[] = {
      {with({}), with({}), false},
      {with({}), with(fixed), true},
      {with(fixed), with({}), false},
      {with(fixed), with(fixed), false},
      {with(choosable, anycast), with(choosable), true},
      {with({}, anycast), with({}), true},
      {with(choosable), with(choosable, anycast), false},
      {with({}), with(choosable, anycast), true},
      {with(choosable, anycast), with(fixed, anycast), true},
      {with(choosable, anycast), with({}, anycast), false},
  };
  // The pointer difference prints the index of the failing row, counted from 0.
  for (const Case& each : cases)
    EXPECT_EQ(needs_fetch(each.before, each.after), each.needs_fetch) << &each - cases;
}

TEST(GlobalAcceleration, TellsWhoHasChangedWhat) {
  events::Capture log("structlog");
  // Decision and override change in the same call, so two lines are expected, the decision's
  // first.
  record_settings_change(
      with(GlobalAcceleration{}),
      with(GlobalAcceleration{.decision_in_region = true}, GlobalAccelerationOverride::Anycast), {},
      std::chrono::seconds(7));
  const auto lines = log.lines();
  ASSERT_EQ(lines.size(), 2);
  EXPECT_THAT(lines[0], testing::HasSubstr("GaDecisionChangedV0"));
  // Each `.?` allows for one character, such as a quote, before the value.
  EXPECT_THAT(lines[1], testing::ContainsRegex("UserSwitchedRegionV0.*ga_override_from=.?auto.*"
                                               "ga_override_to=.?anycast.*dwell_time_s=7"));
}

}  // namespace
}  // namespace actor_global_acceleration
