/*
 * Holds the lock for one access to the engine, then releases it before waking the driver and the
 * tasks collected meanwhile.
 */
#include "http2/shared_engine.h"

namespace http2 {

SharedEngine::Access::Access(SharedEngine& shared, bool wakes_driver)
    : shared_(shared), wakes_driver_(wakes_driver) {
  shared_.mutex_.lock();
}

SharedEngine::Access::~Access() {
  const Engine& engine = shared_.engine_;
  // Work and tasks are read before the unlock, as others may change them afterwards.
  const bool has_work = wakes_driver_ && (engine.wants_to_send() || engine.outcome());
  const auto tasks = std::exchange(shared_.to_wake_, {});
  shared_.mutex_.unlock();
  if (has_work) shared_.work.notify_one();
  for (const auto& task : tasks) task.wake();
}

void SharedEngine::wake_locked(async::WaitList& list) {
  while (!list.empty()) to_wake_.push_back(list.pop());
}

}  // namespace http2
