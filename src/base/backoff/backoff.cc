#include "backoff/backoff.h"

#include <algorithm>

#include "platform/random.h"

namespace backoff {
namespace {

// Takes `delay` if it is less, also when that is too much for a Duration.
Duration at_most(Duration limit, double delay) {
  return delay < static_cast<double>(limit.count()) ? Duration(static_cast<std::int64_t>(delay))
                                                    : limit;
}

// The generator SplitMix64, as a fraction from 0 to 1.
double next_fraction(std::uint64_t& state) {
  std::uint64_t value = state += 0x9e3779b97f4a7c15;
  value = (value ^ value >> 30) * 0xbf58476d1ce4e5b9;
  value = (value ^ value >> 27) * 0x94d049bb133111eb;
  return static_cast<double>((value ^ value >> 31) >> 11) * 0x1p-53;
}

std::uint64_t random_seed() {
  std::uint64_t seed = 0;
  platform::fill_random({reinterpret_cast<std::uint8_t*>(&seed), sizeof seed});
  return seed;
}

}  // namespace

Duration random_between(Duration least, Duration most) {
  std::uint64_t state = random_seed();
  return least +
         at_most(most - least, static_cast<double>((most - least).count()) * next_fraction(state));
}

Delays::Delays(const Constant& policy)
    : Delays(Exponential{.min_delay = policy.delay,
                         .max_delay = policy.delay,
                         .max_times = policy.max_times,
                         .jitter = policy.jitter,
                         .seed = policy.seed}) {}

Delays::Delays(const Exponential& policy) : policy_(policy), delay_(policy.min_delay) {
  if (policy.seed) {
    random_ = *policy.seed;
  } else if (policy.jitter) {
    random_ = random_seed();
  }
}

std::optional<Duration> Delays::next() {
  if (policy_.max_times && times_ >= *policy_.max_times) return std::nullopt;
  const Duration delay = policy_.jitter ? jitter(delay_) : delay_;
  if (policy_.total_delay && delay > *policy_.total_delay - given_) return std::nullopt;
  ++times_;
  if (policy_.total_delay) given_ += delay;
  if (delay_ < policy_.max_delay) {
    delay_ = at_most(policy_.max_delay, static_cast<double>(delay_.count()) * policy_.factor);
  } else {
    delay_ = policy_.max_delay;
  }
  return delay;
}

Duration Delays::jitter(Duration delay) {
  const double part = static_cast<double>(delay.count()) * next_fraction(random_);
  return delay + at_most(Duration::max() - delay, part);
}

Delays BackoffPolicy::build() const {
  return std::visit([](const auto& policy) { return Delays(policy); }, *this);
}

}  // namespace backoff
