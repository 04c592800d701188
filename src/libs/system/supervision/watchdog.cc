/*
 * Runs a thread that waits for a deadline which feed() keeps moving. Feeding does not wake the
 * thread: when its old wait ends, it reads the new deadline and waits on.
 */
#include "supervision/watchdog.h"

#include <cstdlib>

#include "events/log.h"
#include "platform/awake_clock.h"

namespace supervision {

using namespace std::chrono_literals;

// The thread starts last, when the members it uses exist.
Watchdog::Watchdog(std::chrono::nanoseconds limit, std::function<void()> on_starved)
    : limit_(limit),
      deadline_(platform::awake_now() + limit),
      thread_(&Watchdog::watch, this, std::move(on_starved)) {}

Watchdog::~Watchdog() {
  {
    std::lock_guard lock(mutex_);
    // Set under the mutex, so that the thread cannot miss the notification between its check and
    // its wait.
    is_dismissed_ = true;
  }
  dismissed_.notify_one();
  thread_.join();
}

void Watchdog::feed() {
  std::lock_guard lock(mutex_);
  deadline_ = platform::awake_now() + limit_;
}

void Watchdog::watch(const std::function<void()>& on_starved) {
  std::unique_lock lock(mutex_);
  // A wait may count the system's sleep, and so end too early.
  for (auto now = platform::awake_now(); now < deadline_; now = platform::awake_now()) {
    if (dismissed_.wait_for(lock, deadline_ - now, [this] { return is_dismissed_; })) return;
  }
  // Otherwise feed() would block for as long as the callback runs.
  lock.unlock();
  on_starved();
}

void abort_with_dump(std::string_view reason, const std::function<std::string()>& dump) {
  Watchdog in_case_this_hangs_too(2s, [] { std::abort(); });
  LOG_ERROR("{}", reason);
  LOG_ERROR_TO("task-dump", "{}", dump());
  std::this_thread::sleep_for(1s);  // the logs are written by threads of their own
  std::abort();
}

}  // namespace supervision
