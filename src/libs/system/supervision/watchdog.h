#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

namespace supervision {

// A thread that acts when it has not been fed for a while. It needs nothing of the runtime, which
// may be what hangs. Time in which the system sleeps does not count.
class Watchdog {
 public:
  // `on_starved` is called once at most, on the watchdog's thread.
  Watchdog(std::chrono::nanoseconds limit, std::function<void()> on_starved);
  Watchdog(const Watchdog&) = delete;
  ~Watchdog();

  void feed();  // from any thread

 private:
  void watch(const std::function<void()>& on_starved);

  const std::chrono::nanoseconds limit_;
  std::mutex mutex_;  // guards the two below
  std::chrono::steady_clock::time_point deadline_;
  bool is_dismissed_ = false;
  std::condition_variable dismissed_;
  std::thread thread_;
};

// Ends a process that hangs: logs the reason, then what `dump` tells of the process, and aborts.
// Also when one of these hangs on a lock that the hung thread holds.
[[noreturn]] void abort_with_dump(std::string_view reason,
                                  const std::function<std::string()>& dump);

}  // namespace supervision
