/*
 * Compares two configurations, before and after a change, and holds no state of its own. One
 * comparison tells whether the registration has to be fetched again, another whether the kind of
 * endpoints differs, and the last writes the differences to the structured log. The selectors from
 * the settings queries decide the kind of endpoints: a value means global acceleration, none means
 * anycast.
 */
#include "actor_global_acceleration/changes.h"

#include "events/log.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"

namespace actor_global_acceleration {

using C = settings::GlobalConfiguration;
using settings::GlobalAccelerationOverride;

namespace {

constexpr std::string_view kind_of(bool is_accelerated) {
  return is_accelerated ? "global_acceleration" : "anycast";
}

// One configuration, as the log has it.
struct GaState {
  bool decision_in_region;
  std::string_view api_endpoints;
  std::string_view tunnel_endpoints;
  std::string_view ga_override;

  static GaState of(const C& configuration) {
    const auto& acceleration = configuration.global_acceleration;
    const auto& chosen = configuration.global_acceleration_override;
    return {acceleration && acceleration->decision_in_region,
            kind_of(select_api_endpoints(configuration).has_value()),
            kind_of(select_vayl_endpoints(configuration).has_value()),
            chosen ? kind_of(*chosen == GlobalAccelerationOverride::GlobalAcceleration) : "auto"};
  }
};

}  // namespace

bool needs_fetch(const C& before, const C& after) {
  const auto& old_ga = before.global_acceleration;
  const auto& new_ga = after.global_acceleration;
  const bool had_override = before.global_acceleration_override.has_value();
  // Without an override now, either dropping one or the first appearance of acceleration settings
  // calls for a fetch.
  if (!after.global_acceleration_override) return had_override || (!old_ga && new_ga);
  // At least one side has no acceleration settings here. Only their appearance counts; when they
  // vanish or were never there, the answer is false.
  if (!old_ga || !new_ga) return !old_ga && new_ga;
  // The user's override stood before and still stands, so it matters when allow_manual_override
  // goes from true to false. An override that has just been set gives false here.
  return had_override && old_ga->allow_manual_override && !new_ga->allow_manual_override;
}

bool selects_other_endpoints(const C& before, const C& after) {
  // Compares whether there is a value, not the endpoints themselves: going from one accelerated
  // set to another gives false.
  return select_api_endpoints(before).has_value() != select_api_endpoints(after).has_value() ||
         select_vayl_endpoints(before).has_value() != select_vayl_endpoints(after).has_value();
}

void record_settings_change(const C& before, const C& after, const identifiers::AccountId& account,
                            std::chrono::seconds dwell) {
  const GaState from = GaState::of(before);
  const GaState to = GaState::of(after);
  // Missing acceleration settings count as a false decision, so their appearance with
  // decision_in_region false logs nothing here.
  if (from.decision_in_region != to.decision_in_region) {
    LOG_INFO_TO("structlog", "")
        .with("event", "GaDecisionChangedV0")
        .with("account_id", account)
        .with("decision_in_region_from", from.decision_in_region)
        .with("api_endpoints_from", from.api_endpoints)
        .with("tunnel_endpoints_from", from.tunnel_endpoints)
        .with("decision_in_region_to", to.decision_in_region)
        .with("api_endpoints_to", to.api_endpoints)
        .with("tunnel_endpoints_to", to.tunnel_endpoints)
        .with("ga_override_from", from.ga_override)
        .with("ga_override_to", to.ga_override)
        .with("dwell_time_s", dwell.count());
  }
  // Independent of the event above: one update may log both, the decision first.
  if (before.global_acceleration_override != after.global_acceleration_override) {
    LOG_INFO_TO("structlog", "")
        .with("event", "UserSwitchedRegionV0")
        .with("account_id", account)
        .with("decision_in_region_from", from.decision_in_region)
        .with("decision_in_region_to", to.decision_in_region)
        .with("api_endpoints_from", from.api_endpoints)
        .with("tunnel_endpoints_from", from.tunnel_endpoints)
        .with("ga_override_from", from.ga_override)
        .with("api_endpoints_to", to.api_endpoints)
        .with("tunnel_endpoints_to", to.tunnel_endpoints)
        .with("ga_override_to", to.ga_override)
        .with("dwell_time_s", dwell.count());
  }
}

}  // namespace actor_global_acceleration
