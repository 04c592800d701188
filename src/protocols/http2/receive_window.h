#pragma once

#include <cstdint>

namespace http2 {

// Counts the bytes that the peer may still send on a stream or on the connection, and those that it
// could be allowed because the application has made room (RFC 9113, section 5.2).
class ReceiveWindow {
 public:
  explicit ReceiveWindow(std::int64_t size = 0) : window_(size) {}

  // False if the peer had no right to send this much.
  bool consume(std::size_t size) {
    if (size > 0 && static_cast<std::int64_t>(size) > window_) return false;
    window_ -= static_cast<std::int64_t>(size);
    return true;
  }
  void release(std::size_t size) { unclaimed_ += static_cast<std::int64_t>(size); }
  // A new initial size moves the window without a WINDOW_UPDATE, even below zero.
  void change_initial_size(std::int64_t change) { window_ += change; }
  // The peer learns of this change by the increments that follow.
  void retarget(std::int64_t change) { unclaimed_ += change; }

  // An update is worth its frame once it adds half of what is left.
  bool owes_update() const { return unclaimed_ > 0 && unclaimed_ >= window_ / 2; }
  std::uint32_t take_increment() {
    const auto increment = static_cast<std::uint32_t>(unclaimed_);
    window_ += increment;
    unclaimed_ = 0;
    return increment;
  }

 private:
  std::int64_t window_;
  std::int64_t unclaimed_ = 0;
};

}  // namespace http2
