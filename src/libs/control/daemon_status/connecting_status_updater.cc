/*
 * Forwards the progress of a connection attempt to a channel and times its stages. All copies of
 * an updater share one Current, so a stage entered through one copy ends the stage entered through
 * another. The lock covers only the swap of entries, not the sending or logging.
 */
#include "daemon_status/connecting_status_updater.h"

#include <chrono>
#include <mutex>
#include <utility>

#include "async/time.h"
#include "events/log.h"

namespace daemon_status {
namespace {

constexpr std::chrono::milliseconds slow_stage(500);

struct Entered {
  ConnectionStage stage;
  async::Instant at;
};

}  // namespace

struct ConnectingStatusUpdater::Current {
  std::mutex mutex;
  std::optional<Entered> entered;  // guarded by mutex; empty before the first stage
};

ConnectingStatusUpdater::ConnectingStatusUpdater(async::UnboundedSender<ConnectionStatus> sender)
    : sender_(std::move(sender)), current_(std::make_shared<Current>()) {}

void ConnectingStatusUpdater::advance_stage(ConnectionStage stage) const {
  send(Connecting{stage});
  LOG_DEBUG("Advancing to next connection stage: '{}'", stage);

  const async::Instant now = async::now();
  // Holds the new entry until the swap, and afterwards the stage that just ended, or nothing at
  // the first stage.
  std::optional<Entered> previous = Entered{.stage = stage, .at = now};
  {
    std::lock_guard lock(current_->mutex);
    std::swap(current_->entered, previous);
  }
  // A stage of exactly 500 ms is already reported; one of 499 ms is not.
  if (!previous || now - previous->at < slow_stage) return;
  auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(now - previous->at);
  LOG_DEBUG("Connection stage '{}' took {}ms which is longer than threshold of {}ms",
            previous->stage, elapsed.count(), slow_stage.count());
}

void ConnectingStatusUpdater::connected(std::optional<ip::Address> local_address) const {
  // Leaves `entered` alone, so the last stage keeps running until another one begins.
  send(ConnectionEstablished{local_address});
}

void ConnectingStatusUpdater::send(ConnectionStatus status) const {
  if (!sender_.send(status)) {
    LOG_DEBUG("Connection status receiver dropped").with("error", "channel closed");
  }
}

}  // namespace daemon_status
