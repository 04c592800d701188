#pragma once

#include <memory>

#include "async/cancellation.h"
#include "firewall/transaction.h"
#include "split_tunnel/cache.h"
#include "split_tunnel/route_manager.h"

namespace split_tunnel {

using Completion = std::shared_ptr<async::WatchSender<bool>>;

// The work that remains before a DNS answer may be returned to the client. Each address has a flag
// that becomes true when its route and its firewall rule are active. If the flag's sender is
// dropped before that, the update has failed, and the next answer with the address tries again.
struct PendingSplitUpdate {
  RouteUpdateBarrier barrier;
  firewall::FirewallTransactionBuilder firewall;
  DynamicSplitTunnelCache cache;
  std::vector<ip::Address> addresses;             // first seen in this answer
  std::vector<Completion> completions;            // their flags
  std::vector<async::WatchReceiver<bool>> waits;  // the flags of those seen before
};

// Carries out updates, each as a task of its own that goes on when nobody waits for it. For any
// task. Dropping it closes it.
class SplitUpdateCoordinator {
 public:
  explicit SplitUpdateCoordinator(firewall::FirewallCommander firewall);
  SplitUpdateCoordinator(const SplitUpdateCoordinator&) = delete;
  ~SplitUpdateCoordinator() { close(); }

  // Begins at once. The result completes when the update has ended; a failure is only logged.
  async::Task<> submit(PendingSplitUpdate update) const;

  // Running updates give up at their next wait; later ones are dropped.
  void close() const { cancel_.cancel(); }
  // Completes when no update runs.
  async::Task<> drained() const;

 private:
  firewall::FirewallCommander firewall_;
  async::CancellationToken cancel_;
  std::shared_ptr<async::WatchSender<std::size_t>> running_;
};

}  // namespace split_tunnel
