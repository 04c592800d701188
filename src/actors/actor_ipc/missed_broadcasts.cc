/*
 * Holds at most one frame for each kind: keep() replaces the older one and wakes a waiter on
 * added(), and take() hands frames out in the order of their kinds, not of their arrival.
 */
#include "actor_ipc/missed_broadcasts.h"

#include "vayl_ipc/transient_update.h"

namespace actor_ipc {

using vayl_ipc::ResponseKind;

auto MissedBroadcasts::kind_of(const vayl_ipc::IpcResponse& broadcast) -> Kind {
  const auto* update = broadcast.get_if<vayl_ipc::TransientUpdate>();
  // The index keeps one sort of transient update from displacing another.
  return {broadcast.kind(), update ? update->index() : 0};
}

void MissedBroadcasts::keep(Kind kind, Frame frame) {
  if (kind.first == ResponseKind::DNSLog) return;
  {
    std::lock_guard lock(mutex_);
    frames_[kind] = std::move(frame);
  }
  // Notified after unlocking, so that the woken task does not run into the held lock.
  added_.notify_one();
}

void MissedBroadcasts::forget(Kind kind) {
  std::lock_guard lock(mutex_);
  frames_.erase(kind);
}

auto MissedBroadcasts::take() -> Frame {
  std::lock_guard lock(mutex_);
  if (frames_.empty()) return nullptr;
  return std::move(frames_.extract(frames_.begin()).mapped());
}

}  // namespace actor_ipc
