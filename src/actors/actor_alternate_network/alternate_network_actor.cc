/*
 * Runs rounds of network detection in a spawned task and publishes the name that each finished
 * round yields. A new list of networks or a possible move of the device starts a round at once,
 * while an empty result sets a deadline at which the main loop starts the next. The handlers share
 * the list, the running task, the deadline and a counter of rechecks. spawn_round sets the last
 * three together, so a pending recheck and a running round never exist side by side.
 */
#include "actor_alternate_network/alternate_network_actor.h"

#include <utility>

#include "events/log.h"
#include "events/span.h"
#include "managed_network_probe/detect.h"
#include "managed_networks/messages.h"
#include "record/describe.h"
#include "registration/registration.h"

namespace actor_alternate_network {

namespace {

using async::Task;

// A change of the primary interfaces decides alone: if it leaves neither a v4 nor a v6 interface,
// the answer is no, even when the SSID or the DNS servers changed with it.
bool may_have_moved(const network_info::NetworkChanges& changes) {
  using enum network_info::NetworkChangeDisposition;
  if (changes.contains(PrimaryInterfacesChanged)) {
    return !changes.to.v4_ifaces.empty() || !changes.to.v6_ifaces.empty();
  }
  return changes.contains(SsidChanged) || changes.contains(DnsServersChanged);
}

// Whoever entered them would wait in vain for the device to be on one.
void warn_of_faults(const Networks& networks) {
  for (const auto& network : networks) {
    if (auto fault = network.check.fault()) {
      LOG_WARN("A managed network can never be detected")
          .with("name", network.name)
          .with("reason", *fault);
    }
  }
}

// Both arguments are taken by value, so the coroutine owns them and the actor may replace its list
// while a round runs.
Task<NetworkName> run_network_checks(Detector detector, std::optional<Networks> networks) {
  // A registration may have dropped its list; the round then ends with no name, without calling
  // the detector.
  if (!networks) co_return std::nullopt;
  SPAN_INFO(span, "run_network_checks").with("checks", *networks);
  co_return co_await detector(std::move(*networks));
}

}  // namespace

Task<NetworkName> detect_over_tls(Networks networks) {
  using namespace managed_network_probe;
  return detect_network(std::move(networks), TlsConfiguration::standard());
}

AlternateNetworkActor::AlternateNetworkActor(settings::ConfigurationReceiver settings,
                                             Detector detector)
    : Actor(bus::ActorName::AlternateNetwork),
      detector_(std::move(detector)),
      policy_(RecheckPolicy::of(*settings.value())) {
  LOG_DEBUG("Initializing alternate network actor");
  inbox.handle(this, &AlternateNetworkActor::on_registration_changed);
  inbox.handle(this, &AlternateNetworkActor::on_network_changed);
  inbox.handle(this, &AlternateNetworkActor::on_settings_changed);
  // Answers with the name published last, so a question during a round does not wait for its
  // result.
  inbox.handle([this](managed_networks::GetAlternateNetwork) { return current_; });
}

Task<> AlternateNetworkActor::run() {
  while (inbox.is_open()) {
    // The waits are built anew on each pass, so a round or deadline that a handler has just
    // replaced is the one awaited next.
    co_await select_fair(
        inbox.next(),
        on(round_.wait(), [this](auto outcome) { return on_round_ended(std::move(outcome)); }),
        on(async::sleep_until(next_recheck_), [this] { on_recheck_due(); }));
  }
}

Task<> AlternateNetworkActor::on_registration_changed(registration::RegistrationChanged update) {
  auto registration = update.state.get_registration();
  if (!registration) {
    // Dropping the handle aborts the running round, which could otherwise publish a name after the
    // registration has gone.
    round_ = {};
    next_recheck_ = async::never;
    networks_.reset();
    organization_.reset();
    co_return co_await publish(std::nullopt);
  }
  auto organization = registration->config.organization();
  // The new organisation is stored before the early return below. If only the list changes later,
  // the organisation no longer counts as another one and the current name is not cleared first.
  bool is_other_organization = std::exchange(organization_, organization) != organization;
  if (registration->config.alternate_networks == networks_) co_return;
  // The name of another organisation's network must not stand while the new ones are checked.
  if (is_other_organization) {
    round_ = {};
    co_await publish(std::nullopt);
  }
  LOG_DEBUG("Registration updated, spawning alternate network checks");
  networks_ = registration->config.alternate_networks;
  if (networks_) warn_of_faults(*networks_);
  // This also runs when the new list is absent: the empty result of that round clears the old
  // name.
  spawn_round(0);
}

void AlternateNetworkActor::on_network_changed(const network_info::NetworkInfoChanged& update) {
  if (networks_ && may_have_moved(update.changes)) {
    LOG_DEBUG("Network changed, spawning alternate network checks");
    spawn_round(0);
  } else if (next_recheck_ != async::never) {
    LOG_DEBUG("Network changed, deferring alternate network recheck");
    // The whole delay starts again, so repeated changes keep pushing the recheck back. During a
    // round there is no deadline, and such a change has no effect.
    next_recheck_ = async::after(policy_.delay);
  }
}

// A recheck that is already scheduled keeps its time; the new count is consulted when it falls
// due, the new delay when the next one is set.
void AlternateNetworkActor::on_settings_changed(const settings_manager::SettingsChanged& update) {
  auto policy = RecheckPolicy::of(*update.configuration);
  if (std::exchange(policy_, policy) == policy) return;
  LOG_DEBUG("Managed network probe settings changed").with("policy", policy);
}

Task<> AlternateNetworkActor::on_round_ended(
    std::expected<NetworkName, async::TaskFailure> outcome) {
  round_ = {};
  // A failed round publishes nothing and schedules no recheck. The last name stands until another
  // event starts a round.
  if (!outcome) {
    LOG_WARN("spawned alternate network task encountered error").with("err", outcome.error());
    co_return;
  }
  SPAN_INFO(span, "handle_round_result").with("network", record::to_debug(*outcome));
  // With a count of 1, the fresh round (0 run) schedules a recheck, and that recheck (1 run)
  // schedules none: two rounds in all. A round without a list is not repeated.
  if (!*outcome && networks_ && policy_.allows_another(rechecks_run_)) {
    LOG_DEBUG("No alternate network detected, scheduling a recheck")
        .with("delay", policy_.delay)
        .with("rechecks_run", rechecks_run_)
        .with("count", policy_.count);
    next_recheck_ = async::after(policy_.delay);
  }
  co_await publish(std::move(*outcome));
}

// The policy is asked a second time because the settings may have changed since the deadline was
// set.
void AlternateNetworkActor::on_recheck_due() {
  if (policy_.allows_another(rechecks_run_)) {
    LOG_INFO("Re-running alternate network checks after an empty check round");
    spawn_round(rechecks_run_ + 1);
  } else {
    LOG_INFO("Dropping pending alternate network recheck, the probe count was lowered");
    // The deadline has passed; left in place, it would fire again on each pass of the loop.
    next_recheck_ = async::never;
  }
}

// `rechecks_run` counts the round that starts here, unless it is a fresh one, which passes 0.
void AlternateNetworkActor::spawn_round(std::uint32_t rechecks_run) {
  next_recheck_ = async::never;
  rechecks_run_ = rechecks_run;
  round_ = async::spawn("alternate network checks", run_network_checks(detector_, networks_));
}

Task<> AlternateNetworkActor::publish(NetworkName name) {
  // Set before the message goes out, so whoever asks on receiving it gets the new name.
  current_ = name;
  co_await bus::send_update(managed_networks::AlternateNetworkChanged{std::move(name)});
}

}  // namespace actor_alternate_network
