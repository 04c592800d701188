/*
 * Makes the app start the VPN configuration for one connect cycle and reports Starting, Started or
 * Failed through the cycle's senders. Each HeadlessStart runs one task at a time;
 * run_headless_start optionally stops a hanging extension, then retries passing failures. restart
 * begins a new task when the app succeeded but no usable session followed. Retries inside a task
 * and restarts of the whole start have separate budgets.
 */
#include "actor_network_extension/headless_start.h"

#include "events/log.h"

namespace actor_network_extension {

namespace {

using namespace std::chrono_literals;
using connection_errors::PacketTunnelStartFailure;
using extension_commands::NeConnectSenders;
using extension_commands::VpnConfiguration;
using Status = extension_commands::PacketTunnelStartStatus;

// Retries come on top of the first try, so a task runs the app's start up to four times.
constexpr std::uint64_t max_retries = 3;
constexpr std::uint64_t max_restarts = 5;

// `Failed` is what may pass by itself.
PacketTunnelStartFailure failure_of(const LifecycleResult& result) {
  using Setup = daemon_status::PacketTunnelSetup;
  // A run without an outcome, such as one that timed out, counts as Failed and is therefore
  // retried.
  switch (result.value_or(Outcome::failed)) {
    case Outcome::systemExtensionActivationRequired:
      return {PacketTunnelStartFailure::SetupRequired, Setup::SystemExtensionApproval};
    case Outcome::vpnConfigurationApprovalRequired:
      return {PacketTunnelStartFailure::SetupRequired, Setup::VpnConfigurationApproval};
    case Outcome::blockedBySystemPolicy:
      return {PacketTunnelStartFailure::SetupRequired, Setup::BlockedBySystemPolicy};
    case Outcome::willCompleteAfterReboot:
      return {PacketTunnelStartFailure::AwaitingSystem};
    default:
      return {PacketTunnelStartFailure::Failed};
  }
}

// Takes its arguments by value, so the coroutine owns what it uses across its waits.
async::Task<> run_headless_start(async::Duration delay, StopFirst stop,
                                 PacketTunnelLifecycle lifecycle, VpnConfiguration configuration,
                                 NeConnectSenders senders) {
  // The stop's result is only logged: the start is tried even if the stop failed.
  if (stop == StopFirst::yes) {
    LifecycleResult stopped = co_await lifecycle({LifecycleOperation::stopAndDisarmOnDemand});
    LOG_WARN("Stopped a packet tunnel extension that does not answer")
        .with("connect_cycle_id", senders.connect_cycle_id())
        .with("result", describe(stopped));
  }
  LifecycleOperation operation{configuration.on_demand ? LifecycleOperation::startAndArmOnDemand
                                                       : LifecycleOperation::startAndDisarmOnDemand,
                               configuration.enforce_routes};
  backoff::Delays retries(backoff::Exponential{.max_delay = 10s, .max_times = max_retries});
  while (true) {
    // In the first round this is the delay of the restart, zero for a new cycle; later it is the
    // pause before the retry.
    co_await async::sleep(delay);
    LifecycleResult result = co_await lifecycle(operation);
    // An error never equals an outcome, so only a run that the app itself reported as completed
    // gets out here.
    if (result == Outcome::completed) break;

    PacketTunnelStartFailure failure = failure_of(result);
    bool is_transient = failure.kind == PacketTunnelStartFailure::Failed;
    std::string refusal = is_transient ? "Transient(" + describe(result) + ")" : failure.to_debug();
    // A failure that waits for the user or a reboot gets no pause and is reported at once. A
    // transient one gets three pauses; the fourth failure finds none left and ends the task.
    auto pause = is_transient ? retries.next() : std::nullopt;
    if (!pause) {
      LOG_WARN("The packet tunnel cannot start")
          .with("connect_cycle_id", senders.connect_cycle_id())
          .with("refusal", refusal);
      senders.report_start_status({Status::Failed, failure});
      co_return;
    }
    delay = *pause;
    LOG_WARN("Failed to start the packet tunnel; will retry")
        .with("refusal", refusal)
        .with("delay", delay);
  }
  LOG_INFO("Started the packet tunnel")
      .with("connect_cycle_id", senders.connect_cycle_id())
      .with("configuration", configuration);
  senders.report_start_status({Status::Started});
}

}  // namespace

HeadlessStart::HeadlessStart(PacketTunnelLifecycle lifecycle, VpnConfiguration configuration,
                             NeConnectSenders senders, StopFirst stop)
    : lifecycle_(std::move(lifecycle)),
      configuration_(configuration),
      senders_(std::move(senders)),
      restarts_(backoff::Exponential{.max_delay = 10s, .max_times = max_restarts}) {
  // Called in the body because the task copies members that must be initialised by then.
  start_after(0s, stop);
}

void HeadlessStart::start_after(async::Duration delay, StopFirst stop) {
  // Reported before the task exists, so it can't overwrite a status that the task reports.
  senders_.report_start_status({Status::Starting});
  task_ = async::spawn("packet tunnel start",
                       run_headless_start(delay, stop, lifecycle_, configuration_, senders_));
}

void HeadlessStart::restart(StopFirst stop) {
  // Several signs of the same trouble may arrive while a start runs, and only one may count.
  // Failed is final for the cycle.
  if (!task_.ended() || senders_.subscribe_start_status().value()->kind == Status::Failed) return;
  // The first five calls that get here yield a delay; the sixth yields none and fails the cycle.
  if (auto delay = restarts_.next()) {
    LOG_INFO("The packet tunnel session does not serve this connect cycle; starting it again")
        .with("connect_cycle_id", senders_.connect_cycle_id())
        .with("delay", *delay);
    start_after(*delay, stop);
  } else {
    LOG_WARN("No packet tunnel session came up for this connect cycle")
        .with("connect_cycle_id", senders_.connect_cycle_id())
        .with("restarts", max_restarts);
    senders_.report_start_status({Status::Failed, {PacketTunnelStartFailure::Failed}});
  }
}

}  // namespace actor_network_extension
