/*
 * Passes on what a daemon left in the shared container, once on subscribing and again at each
 * poke. A drain takes the status first and then the updates, and sends both into the
 * subscription's bounded queues, where forwarding tasks take them to the app. Async locks keep
 * overlapping drains from mixing.
 */
#include "app_bridge/transient_subscription.h"

#include "app_bridge/functions.h"
#include "async/blocking.h"

namespace app_bridge {
namespace {

using api_wire::MobileTransientSubscription;
using Subscription = std::shared_ptr<MobileTransientSubscription>;

// Only mobile platforms have such a status.
async::Task<StatusSnapshot> read_snapshot_status(std::string) {
  co_return std::unexpected("status snapshots require a mobile provider");
}

// False when nobody takes statuses any more.
async::Task<bool> drain_status(Subscription subscription) {
  // Held until the status is sent, so overlapping drains cannot send the same change twice.
  auto last = co_await subscription->last_status.lock();
  auto status = co_await subscription->status_source(subscription->shared_container);
  if (!status) {
    LOG_WARN("failed to read live mobile daemon status").with("error", status.error());
    // A failed read does not mean that the app has gone, so the updates still get their turn.
    co_return true;
  }
  // A missing status is not sent, but it is remembered: the sequence A, none, A sends A twice.
  bool is_new = status->has_value() && *status != *last;
  *last = *status;
  co_return !is_new || co_await subscription->statuses.sender.send(**std::move(status));
}

async::Task<> drain_updates(Subscription subscription) {
  // Held over all batches, which keeps the updates of overlapping drains in order.
  auto reader = co_await subscription->reader.lock();
  for (;;) {
    auto batch = co_await async::blocking([reader = *reader] { return reader.drain(); });
    if (!batch) {
      LOG_WARN("failed to drain transient updates").with("err", batch.error());
      co_return;
    }
    for (auto& update : batch->updates) {
      if (co_await subscription->updates.sender.send(std::move(update))) continue;
      LOG_DEBUG("transient forwarder closed; abandoning drain");
      co_return;
    }
    if (!batch->has_more) co_return;
    // Files that cannot be removed stay in the directory. With 300 of them, each round would read
    // the same 256 and send them again without end.
    if (batch->consumed == 0) {
      LOG_WARN(
          "transient drain consumed nothing while a backlog remains; deferring it to the next "
          "signal");
      co_return;
    }
  }
}

}  // namespace

async::Task<> drain(Subscription subscription) {
  if (co_await drain_status(subscription)) co_await drain_updates(std::move(subscription));
}

namespace functions {

async::Task<void> poke_transient_updates(Handle<MobileTransientSubscription> subscription) {
  co_await drain(subscription.record());
}

async::Task<TextResult<Handle<MobileTransientSubscription>>> subscribe_transient_updates(
    std::string shared_container, Callback<daemon_status::DaemonStatus> status_callback,
    Callback<vayl_ipc::TransientUpdate> update_callback) {
  auto reader = co_await async::blocking(
      [shared_container] { return TransientUpdateReader::open(shared_container); });
  if (!reader) co_return std::unexpected(reader.error().to_text());

  auto subscription = std::make_shared<MobileTransientSubscription>(
      std::move(shared_container), read_snapshot_status, *std::move(reader),
      std::move(status_callback), std::move(update_callback));
  // Delivers what was published before subscribing, without waiting for a poke. The forwarding
  // tasks already run, so a backlog longer than the queue can pass through.
  co_await drain(subscription);
  co_return Handle<MobileTransientSubscription>::of(std::move(subscription));
}

}  // namespace functions
}  // namespace app_bridge
