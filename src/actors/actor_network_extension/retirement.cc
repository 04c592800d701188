/*
 * Runs the app to stop and disarm the tunnel, and keeps track of whether that is done, running or
 * still owed. retire() and resume() start a sweep as a separate task, the owner passes its end to
 * finish_sweep(), and that records success, starts again or sets a time for a rerun. supersede()
 * undoes all of it when a new cycle begins.
 */
#include "actor_network_extension/retirement.h"

#include "backoff/backoff.h"
#include "events/log.h"

namespace actor_network_extension {

namespace {

using namespace std::chrono_literals;
using async::Task;
using SweepEnd = Retirement::SweepEnd;

constexpr auto rerun_in = 300s;

Task<SweepEnd> sweep(PacketTunnelLifecycle lifecycle) {
  // Five retries after the first run, with pauses of 1, 2, 4, 8 and 16 s, so a sweep pauses 31 s
  // in all besides the app's own time.
  backoff::Delays retries(backoff::Exponential{.max_delay = 30s, .max_times = 5});
  while (true) {
    LifecycleResult result = co_await lifecycle({LifecycleOperation::stopAndDisarmOnDemand});
    if (result == Outcome::completed) {
      LOG_INFO("Retired the packet tunnel");
      co_return SweepEnd::Retired;
    }
    // Somebody has deleted the app, and the system its VPN configuration with it. An installation
    // that brings the app back also starts the daemon anew.
    if (!result && result.error().kind == HeadlessLifecycleError::NotInstalled) {
      LOG_WARN("The app is not installed, so there is no packet tunnel to retire");
      co_return SweepEnd::NotInstalled;
    }
    // The same arguments would be rejected again, so the remaining retries are skipped.
    bool is_hopeless = !result && result.error().kind == HeadlessLifecycleError::ArgumentsRejected;
    auto delay = is_hopeless ? std::nullopt : retries.next();
    if (!delay) {
      LOG_ERROR("Failed to retire the packet tunnel within the retry budget")
          .with("unsuccessful", describe(result));
      co_return SweepEnd::Exhausted;
    }
    LOG_WARN("Failed to retire the packet tunnel")
        .with("unsuccessful", describe(result))
        .with("delay", *delay);
    co_await async::sleep(*delay);
  }
}

}  // namespace

Task<> Retirement::retire() {
  if (sweep_) {
    again_ = true;
  } else if (retry_at_ == async::never && co_await record_.is_retired()) {
    LOG_INFO("Packet tunnel already retired");
  } else {
    start();
  }
}

Task<> Retirement::resume() {
  if (co_await record_.is_retired()) co_return;
  LOG_INFO("Resuming the packet tunnel retirement");
  start();
}

Task<> Retirement::supersede() {
  if (sweep_ || retry_at_ != async::never)
    LOG_INFO("A new connect cycle supersedes the packet tunnel retirement");
  // The handle goes before the record is cleared, so the old sweep's end cannot reach
  // finish_sweep() and mark the tunnel retired.
  sweep_ = {};
  again_ = false;
  waiters_.clear();
  retry_at_ = async::never;
  co_await record_.clear();
}

void Retirement::add_waiter(Waiter waiter) {
  if (sweep_) {
    waiters_.push_back(std::move(waiter));
  } else {
    waiter.send({});
  }
}

void Retirement::start() {
  retry_at_ = async::never;
  sweep_ = async::spawn("packet tunnel retirement", sweep(lifecycle_));
}

Task<> Retirement::finish_sweep(std::expected<SweepEnd, async::TaskFailure> end) {
  sweep_ = {};
  if (!end) LOG_ERROR("Packet tunnel retirement task failed").with("error", end.error());
  // Returns before the waiters are answered; they wait for the repeated sweep.
  if (std::exchange(again_, false)) co_return start();
  if (end == SweepEnd::Retired) {
    co_await record_.record_retired();
  } else if (end != SweepEnd::NotInstalled) {
    LOG_WARN("Packet tunnel retirement is still owed").with("rerun_in", rerun_in);
    retry_at_ = async::after(rerun_in);
  }
  for (Waiter& waiter : std::exchange(waiters_, {})) waiter.send({});
}

}  // namespace actor_network_extension
