/*
 * Turns each submitted update into a detached task that waits for the routes, commits the firewall
 * rules and then raises the flags of its addresses. The tasks depend on one another through these
 * flags: an update also waits for addresses that an earlier one has in hand. A shared count of
 * living updates serves drained(), and one cancellation token ends them all.
 */
#include "split_tunnel/update_coordinator.h"

#include "async/select.h"
#include "async/spawn.h"
#include "error/try.h"
#include "events/log.h"

namespace split_tunnel {

namespace {

using async::Task;
using Count = async::WatchSender<std::size_t>;

// Counts one update for as long as it lives.
class Running {
 public:
  explicit Running(std::shared_ptr<Count> count) : count_(std::move(count)) {
    count_->modify([](std::size_t& running) { ++running; });
  }
  Running(Running&&) noexcept = default;
  // A moved-from object has a null pointer and counts nothing, so each update is subtracted once
  // however often its guard is moved.
  ~Running() {
    if (count_) count_->modify([](std::size_t& running) { --running; });
  }

 private:
  std::shared_ptr<Count> count_;
};

// Takes both arguments by value, since the task may outlive the coordinator. An early return
// destroys `update` and with it the unsent flags, which tells waiting updates that this one
// failed.
Task<error::Result<>> commit(PendingSplitUpdate update, firewall::FirewallCommander firewall) {
  CO_TRY(co_await std::move(update.barrier));
  CO_TRY(co_await update.firewall.commit(firewall));
  // First, because other updates may wait for these addresses while this one waits for theirs.
  for (auto& completion : update.completions) completion->send(true);
  update.cache.retain_addresses(update.addresses);
  for (auto& earlier : update.waits) {
    if (!co_await earlier.wait_for(std::identity())) {
      co_return std::unexpected("split firewall update cancelled");
    }
  }
  co_return {};
}

// The unnamed Running is held by the coroutine itself, so the count falls when the task ends,
// whichever way that is.
Task<> run_update(Task<error::Result<>> committing, async::CancellationToken cancel, Running,
                  async::OneshotSender<std::monostate> ended) {
  auto outcome = co_await select(
      on(cancel.cancelled(),
         []() -> error::Result<> { return std::unexpected("split update canceled"); }),
      on(std::move(committing), [](error::Result<> committed) { return committed; }));
  if (!outcome) LOG_WARN("Failure in split tunnel").with("error", outcome.error());
  ended.send({});
}

Task<> wait_for_end(async::OneshotReceiver<std::monostate> ended) { co_await ended.receive(); }

Task<> wait_for_none(async::WatchReceiver<std::size_t> running) {
  co_await running.wait_for([](std::size_t count) { return count == 0; });
}

}  // namespace

SplitUpdateCoordinator::SplitUpdateCoordinator(firewall::FirewallCommander firewall)
    : firewall_(std::move(firewall)), running_(std::make_shared<Count>(0)) {}

// Not a coroutine itself: the update is spawned during the call, even if the caller drops the
// returned task.
Task<> SplitUpdateCoordinator::submit(PendingSplitUpdate update) const {
  auto [ended, end] = async::oneshot<std::monostate>();
  Running running(running_);  // before the look at the token, or drained() could miss it
  if (!cancel_.is_cancelled()) {
    async::spawn("split update", run_update(commit(std::move(update), firewall_), cancel_,
                                            std::move(running), std::move(ended)))
        .detach();
  }
  return wait_for_end(std::move(end));
}

Task<> SplitUpdateCoordinator::drained() const { return wait_for_none(running_->subscribe()); }

}  // namespace split_tunnel
