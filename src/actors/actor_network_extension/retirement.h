#pragma once

#include <vector>

#include "actor_network_extension/headless_lifecycle.h"
#include "actor_network_extension/retirement_record.h"
#include "async/spawn.h"
#include "async/time.h"
#include "extension_commands/retirement.h"

namespace actor_network_extension {

// Stops the VPN configuration and disarms it, so that the system does not bring back a tunnel that
// nobody wants. A sweep does this by running the app, up to six times.
//
//   state           on                                         becomes
//   none            retire, unless it is recorded              sweeping
//   sweeping        the sweep's end, if retire came meanwhile  sweeping
//                   the sweep's success                        none, and recorded
//                   the sweep's failure                        retry pending
//                   the app is not installed                   none
//   retry pending   retire, or five minutes                    sweeping
//   any             supersede                                  none, and no longer recorded
//
// For the actor's task. The record outlives it.
class Retirement {
 public:
  enum class SweepEnd { Retired, Exhausted, NotInstalled };
  using Waiter = async::OneshotSender<extension_commands::Retired>;

  Retirement(PacketTunnelLifecycle lifecycle, RetirementRecord& record)
      : lifecycle_(std::move(lifecycle)), record_(record) {}

  async::Task<> retire();
  async::Task<> resume();     // finishes a retirement that an earlier run loop began
  async::Task<> supersede();  // the extension is needed again; waiters get no answer
  // Replies when no sweep is running, whether or not the last one succeeded.
  void add_waiter(Waiter waiter);

  // ---- What the owner waits for, and what it calls then ----

  auto next_sweep_end() { return sweep_.wait(); }
  async::Task<> finish_sweep(std::expected<SweepEnd, async::TaskFailure> end);

  async::Instant retry_at() const { return retry_at_; }
  void start();

 private:
  const PacketTunnelLifecycle lifecycle_;
  RetirementRecord& record_;
  async::Instant retry_at_ = async::never;
  // While it is sweeping.
  std::vector<Waiter> waiters_;
  bool again_ = false;  // retire() came meanwhile
  async::TaskHandle<SweepEnd> sweep_;
};

}  // namespace actor_network_extension
