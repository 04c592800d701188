#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <optional>

namespace corvel_streams {

using Duration = std::chrono::nanoseconds;
using Instant = std::chrono::time_point<std::chrono::steady_clock, Duration>;

// The credit that a receiver grants for one stream or for all (RFC 9000 section 4.1).
//
// For all streams, `unread` is what has arrived and waits for the application. The window goes on
// top of it, however much that is: otherwise the streams that nobody reads would use up the credit
// of the others. The credit of each stream limits what the receiver has to hold.
class FlowControl {
 public:
  FlowControl(std::uint64_t max_data, std::uint64_t max_window)
      : max_data_(max_data), window_(std::min(max_data, max_window)), max_window_(max_window) {}

  std::uint64_t consumed() const { return consumed_; }
  std::uint64_t max_data() const { return max_data_; }
  std::uint64_t window() const { return window_; }

  void consume(std::uint64_t size) { consumed_ += size; }

  bool should_update(std::uint64_t unread = 0) const {
    return max_data_ - consumed_ - unread < window_ / 2 && max_data_next(unread) > max_data_;
  }
  // Credit is never taken back, although the first may have been more than the window.
  std::uint64_t max_data_next(std::uint64_t unread = 0) const {
    return std::max(max_data_, consumed_ + unread + window_);
  }
  void on_update_sent(Instant now, std::uint64_t unread = 0) {
    max_data_ = max_data_next(unread);
    last_update_ = now;
  }

  // A window that is used up within two round trips is what limits the sender.
  void autotune_window(Instant now, Duration rtt) {
    if (last_update_ && now - *last_update_ < 2 * rtt) ensure_window_lower_bound(2 * window_);
  }
  void ensure_window_lower_bound(std::uint64_t size) {
    window_ = std::max(window_, std::min(size, max_window_));
  }

 private:
  std::uint64_t consumed_ = 0;
  std::uint64_t max_data_;
  std::uint64_t window_;
  std::uint64_t max_window_;
  std::optional<Instant> last_update_;
};

}  // namespace corvel_streams
