#pragma once

#include "actor_connection/connection.h"
#include "async/spawn.h"
#include "async/time.h"
#include "backoff/backoff.h"

namespace actor_connection {

// After a failure, checks whether the network works before the next attempt. The check runs in a
// task of its own, beside the run loop.
//
//   idle --arm--> armed --due, spawn--> running --finished, finish--> idle, or armed by repeat()
//
// A check that fails puts the next attempt off, but cannot prevent it: the hosts that it asks may
// be out of reach on a network where the edge is not. attempt_due() tells when to try all the same.
//
// For the run loop only.
class ConnectivityRecheck {
 public:
  // Checks after `delay`.
  void arm(async::Duration delay);
  // The same after an attempt that has failed. The pauses between such attempts grow to a minute.
  void arm_after_failure(async::Duration delay);
  // Repeats the check, and does not change the time of the next attempt.
  void repeat() { deadline_ = async::after(between_checks()); }
  // Has the next attempt begin now, without a check.
  void attempt_now() { attempt_at_ = async::now(); }
  // Checks after `delay`, and makes no attempt before the check succeeds.
  void arm_check_only(async::Duration delay);
  void disarm() { deadline_ = attempt_at_ = async::never; }
  bool is_pending() const { return deadline_ != async::never || task_; }  // armed or running

  // Has the pauses begin anew, as on another network.
  void begin_anew();
  // Whether the last check has found no fault with the network. False before the first.
  bool network_works() const { return network_works_; }

  // Never while a check runs.
  async::Sleep due() const { return async::sleep_until(task_ ? async::never : deadline_); }
  async::Sleep attempt_due() const { return async::sleep_until(attempt_at_); }
  // With `firewall`, the check opens it for the detection of portals as long as it runs.
  void spawn(std::shared_ptr<ConnectionHost> host, network_info::NetworkInfo network,
             std::optional<firewall::FirewallCommander> firewall);

  using Result = captive_portal::CaptivePortalConnectivityResult;
  using Outcome = std::expected<Result, async::TaskFailure>;
  auto finished() { return task_.wait(); }
  // Returns whether an attempt is worth it now.
  bool finish(const Outcome& outcome);

  // Aborts a running check and keeps the deadline.
  async::Task<> cancel();

 private:
  // The check before the next attempt takes ten seconds more at most, which makes it a minute.
  static constexpr backoff::Exponential after_failures{
      .min_delay = std::chrono::seconds(5), .factor = 1.5, .max_delay = std::chrono::seconds(50)};

  async::Duration between_checks() const;

  async::Instant deadline_ = async::never;    // when the next check begins
  async::Instant attempt_at_ = async::never;  // when the next attempt begins, whatever checks say
  backoff::Delays pauses_{after_failures};
  async::Instant often_until_ = async::never;  // never before the first failure
  bool network_works_ = false;
  async::TaskHandle<Result> task_;
};

}  // namespace actor_connection
