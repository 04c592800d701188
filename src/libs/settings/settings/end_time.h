#pragma once

#include <chrono>
#include <string>

namespace settings {

// When a timed override ends: a pause, or access to the local network. Written as the time that
// remains.
class EndTime {
 public:
  // An instant of async::now().
  using Instant = std::chrono::time_point<std::chrono::steady_clock, std::chrono::nanoseconds>;

  constexpr EndTime() = default;  // no override is in force
  static constexpr EndTime indefinitely() { return until(Instant::max()); }
  static constexpr EndTime until(Instant end) {
    EndTime time;
    time.end_ = end;
    return time;
  }

  constexpr bool is_none() const { return end_ == Instant::min(); }
  constexpr bool is_indefinite() const { return end_ == Instant::max(); }
  constexpr Instant instant() const { return end_; }  // async::never when indefinite

  bool expired() const;  // also when there is none
  std::chrono::nanoseconds remaining() const;

  std::string to_debug() const;
  std::chrono::nanoseconds to_form() const { return remaining(); }
  static EndTime from_form(std::chrono::nanoseconds remaining);
  constexpr bool operator==(const EndTime&) const = default;

 private:
  Instant end_ = Instant::min();
};

}  // namespace settings
