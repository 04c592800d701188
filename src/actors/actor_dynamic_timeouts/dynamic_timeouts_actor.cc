/*
 * Joins several causes into one switch for the high timeouts of the process, and hands on the
 * overrides of the settings. The handlers record their cause and call apply(), which works the
 * switch out from all causes again, so the end of one does not cancel another. Besides the inbox,
 * run() serves a round of latency probes every 120 seconds, the outcomes of these probes and the
 * moment at which measured slowness ends.
 */
#include "actor_dynamic_timeouts/dynamic_timeouts_actor.h"

#include "dynamic_timeouts/dynamic_timeouts.h"
#include "events/log.h"
#include "settings/global_configuration.h"

namespace actor_dynamic_timeouts {

using async::on;
using async::Task;
using dynamic_timeouts::PartialOverride;
using dynamic_timeouts::TimeoutKind;
using network_info::NetworkChangeDisposition;

namespace {

constexpr auto probe_period = std::chrono::seconds(120);

// Capped at 365 days, because the conversion to nanoseconds would overflow 64 bits at about 292
// years. A missing value stays missing, and is not turned into zero.
std::optional<std::chrono::nanoseconds> duration_of(std::optional<std::uint64_t> milliseconds) {
  constexpr std::uint64_t longest = std::chrono::milliseconds(std::chrono::days(365)).count();
  if (!milliseconds) return std::nullopt;
  return std::chrono::milliseconds(std::min(*milliseconds, longest));
}

// A name that is not known costs only its own entry; the others still take effect.
std::map<TimeoutKind, PartialOverride> overrides_from_config(
    const settings::GlobalConfiguration& configuration) {
  std::map<TimeoutKind, PartialOverride> overrides;
  for (const auto& [name, value] : configuration.dynamic_timeout_overrides) {
    if (auto kind = record::from_text<TimeoutKind>(name)) {
      overrides[*kind] = {duration_of(value.normal), duration_of(value.high)};
    } else {
      LOG_WARN("Unknown dynamic timeout override key, ignoring").with("name", name);
    }
  }
  return overrides;
}

// Whether more time might have helped.
bool has_failed_in_checks(const daemon_status::DaemonStatus& status) {
  using Reason = daemon_status::ConnectivityCheckFailureReason;
  // False for any status but a failed connectivity check. Intercepted TLS and a wrong clock are
  // left out, since they fail however long one waits.
  const auto* unable = std::get_if<daemon_status::Unable>(&status);
  if (!unable) return false;
  const auto* check = std::get_if<daemon_status::ConnectivityCheckFailed>(&unable->reason);
  return check && check->reason != Reason::TLSInterceptionDetected &&
         check->reason != Reason::WrongDate;
}

}  // namespace

DynamicTimeoutsActor::DynamicTimeoutsActor(const settings::ConfigurationReceiver& configuration,
                                           Probe probe)
    : Actor(bus::ActorName::DynamicTimeouts), probe_(std::move(probe)) {
  // Takes over the current settings at once, so that the timeouts are right before the first
  // message comes.
  follow(*configuration.value());
  LOG_INFO("Dynamic timeouts actor initialized").with("enabled", high_timeouts_enabled_);
  inbox.handle(
      [this](const settings_manager::SettingsChanged& update) { follow(*update.configuration); });
  inbox.handle(this, &DynamicTimeoutsActor::on_network_health_changed);
  inbox.handle(this, &DynamicTimeoutsActor::on_status_changed);
  inbox.handle(this, &DynamicTimeoutsActor::on_network_info_changed);
  inbox.handle(this, &DynamicTimeoutsActor::on_captive_portal_detected);
}

Task<> DynamicTimeoutsActor::run() {
  // The first round comes one whole period after the start.
  async::Interval rounds(async::after(probe_period), probe_period, async::MissedTicks::delay);
  while (inbox.is_open()) {
    // Put together anew each time round, so that a deadline that add() or reset() has moved is the
    // one waited for.
    co_await async::select(inbox.next(),
                           on(rounds.tick(), [this](async::Instant) { start_probes(); }),
                           on(probes_.next(),
                              [this](auto ended) {
                                // A probe task that has failed counts as a probe without an
                                // answer. Otherwise the round would lack an outcome and never be
                                // judged.
                                if (latency_.add(ended.outcome.value_or(std::nullopt))) apply();
                              }),
                           on(async::sleep_until(latency_.is_slow_until()), [this] {
                             LOG_INFO("Outside-tunnel latency deadline expired");
                             // Has to come before apply(), which still finds the way slow as long
                             // as the deadline is set.
                             latency_.expire();
                             apply();
                           }));
  }
}

void DynamicTimeoutsActor::follow(const settings::GlobalConfiguration& configuration) {
  high_timeouts_enabled_ = configuration.high_timeouts_enabled;
  apply();
  dynamic_timeouts::set_overrides(overrides_from_config(configuration));
  // Takes effect with the next round; one under way keeps the number of probes it began with.
  probe_targets_ = configuration.anycast_split_ips.excludes(configuration.organization);
}

void DynamicTimeoutsActor::apply() const {
  dynamic_timeouts::set_high_timeouts(high_timeouts_enabled_ || captive_portal_detected_ ||
                                      network_degraded_ || are_starts_too_slow() ||
                                      latency_.is_slow());
}

// A network that is good again keeps the high timeouts: it may turn bad once more.
void DynamicTimeoutsActor::on_network_health_changed(
    const daemon_status::NetworkHealthChanged& update) {
  if (!std::holds_alternative<daemon_status::NetworkDegraded>(update.state)) return;
  LOG_INFO("Network degraded detected, enabling high timeouts").with("health_state", update.state);
  network_degraded_ = true;
  apply();
}

// On a very slow network no connection would last until its health is measured, because the checks
// at the end of each start would time out. A single failure tells nothing, and the next connection
// would keep the high values for as long as it lasts.
bool DynamicTimeoutsActor::are_starts_too_slow() const { return failed_checks_ >= 2; }

void DynamicTimeoutsActor::on_status_changed(const daemon_status::StatusChanged& update) {
  const bool were_too_slow = are_starts_too_slow();
  if (std::holds_alternative<daemon_status::Connected>(update.status)) {
    // Only a connection or a change of network ends the count. Other statuses leave it alone, so a
    // failure, a new attempt and another failure make two.
    failed_checks_ = 0;
  } else if (has_failed_in_checks(update.status)) {
    ++failed_checks_;
  }
  // Passes only when the count goes from one to two, or from two or more back to zero. A third
  // failure changes nothing.
  if (are_starts_too_slow() == were_too_slow) return;
  LOG_INFO("{}", were_too_slow ? "Connected, clearing the high timeouts of the failed checks"
                               : "New connections fail their checks, enabling high timeouts");
  apply();
}

void DynamicTimeoutsActor::on_network_info_changed(const network_info::NetworkInfoChanged& update) {
  if (update.changes.contains(NetworkChangeDisposition::CaptiveNetworkDetected)) {
    LOG_INFO("Captive portal detected, enabling high timeouts");
    captive_portal_detected_ = true;
    apply();
  }
  // Comes after the captive portal on purpose of order: when one update reports both, the clearing
  // below has the last word.
  if (!update.changes.contains(NetworkChangeDisposition::PrimaryInterfacesChanged)) return;
  // Read before the causes are cleared, as afterwards it could not be told whether there was
  // anything to end.
  const bool was_active =
      captive_portal_detected_ || network_degraded_ || are_starts_too_slow() || latency_.is_slow();
  captive_portal_detected_ = network_degraded_ = false;
  failed_checks_ = 0;
  latency_.reset();
  // Probes still under way belong to the old network. With the set replaced, their outcomes no
  // longer reach latency_.
  probes_ = {};
  if (!was_active) return;
  LOG_INFO("Primary interfaces changed, clearing all high timeout overrides");
  // The timeouts stay high if the settings ask for it, since high_timeouts_enabled_ is not cleared
  // here.
  apply();
}

void DynamicTimeoutsActor::on_captive_portal_detected(daemon_status::CaptivePortalDetected) {
  LOG_INFO("Captive portal detected via connection path, enabling high timeouts");
  captive_portal_detected_ = true;
  apply();
}

void DynamicTimeoutsActor::start_probes() {
  if (probe_targets_.empty()) return;
  // The number has to be known before the first outcome comes in, because add() judges the round
  // once that many are there.
  latency_.begin_round(probe_targets_.size());
  for (const ip::Address& target : probe_targets_)
    probes_.spawn("latency probe", probe_({target, 443}));
}

}  // namespace actor_dynamic_timeouts
