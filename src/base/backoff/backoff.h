#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <variant>

// Pauses between the attempts at something that may fail.
//
//   backoff::Delays delays = policy.build();
//   while (!co_await attempt()) {
//     auto delay = delays.next();
//     if (!delay) return false;   // enough
//     co_await async::sleep_for(*delay);
//   }
namespace backoff {

using Duration = std::chrono::nanoseconds;

// Jitter adds a random part of each delay to it, so that many devices do not try again at once; a
// seed makes it repeatable.
struct Exponential {
  Duration min_delay = std::chrono::seconds(1);
  double factor = 2;
  Duration max_delay = std::chrono::minutes(1);
  std::optional<Duration> total_delay;  // of all together
  std::optional<std::uint64_t> max_times;
  bool jitter = false;
  std::optional<std::uint64_t> seed;
  bool operator==(const Exponential&) const = default;
};

struct Constant {
  Duration delay = std::chrono::seconds(1);
  std::optional<std::uint64_t> max_times;
  bool jitter = false;
  std::optional<std::uint64_t> seed;
  bool operator==(const Constant&) const = default;
};

class Delays {
 public:
  explicit Delays(const Constant& policy);
  explicit Delays(const Exponential& policy);

  // Nothing when no further attempt shall follow.
  std::optional<Duration> next();

 private:
  Duration jitter(Duration delay);

  Exponential policy_;
  Duration delay_;  // the next one, without its jitter
  Duration given_{};
  std::uint64_t times_ = 0;
  std::uint64_t random_ = 0;
};

// A random duration, so that devices which fail together do not try again together.
Duration random_between(Duration least, Duration most);

struct BackoffPolicy : std::variant<Exponential, Constant> {
  using variant::variant;
  Delays build() const;
};

}  // namespace backoff
