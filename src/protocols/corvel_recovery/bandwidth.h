/*
 * Holds a rate and converts between bytes, time and bits per second. Products are formed in 128
 * bits and cut to 64 by fitted(), and negative durations count as zero.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <compare>
#include <cstdint>
#include <limits>

#include "corvel_recovery/settings.h"

namespace corvel_recovery {

// Bits per second. All arithmetic saturates, at a value that means "infinite".
class Bandwidth {
 public:
  constexpr Bandwidth() = default;
  constexpr explicit Bandwidth(std::uint64_t bits_per_second) : bits_(bits_per_second) {}
  static constexpr Bandwidth infinite() { return Bandwidth(most); }
  static Bandwidth of_bytes_per_second(std::uint64_t bytes) {
    return Bandwidth(fitted(Wide{bytes} * 8));
  }
  // Never 0 for any bytes at all.
  static Bandwidth of(std::uint64_t bytes, Duration time) {
    if (bytes == 0) return {};
    // 1500 bytes in 1 ms give 1500 * 8'000'000'000 / 1'000'000 = 12'000'000 bits per second. A
    // time of zero counts as one nanosecond, which avoids a division by zero.
    const std::uint64_t bits =
        fitted(bytes * bit_nanoseconds / std::max<Wide>(nanoseconds(time), 1));
    return Bandwidth(std::max<std::uint64_t>(bits, 1));
  }

  std::uint64_t bits_per_second() const { return bits_; }
  std::uint64_t bytes_per_second() const { return bits_ / 8; }
  std::size_t bytes_in(Duration time) const {
    // Without this case an infinite rate would give a finite number of bytes over a short time.
    if (bits_ == most && time > Duration::zero()) return most;
    return fitted(bits_ * nanoseconds(time) / bit_nanoseconds);
  }
  // No time at no rate: nothing is known that would justify a wait.
  Duration time_for(std::size_t bytes) const {
    return Duration(bits_ == 0 ? 0 : static_cast<Duration::rep>(bytes * bit_nanoseconds / bits_));
  }

  Bandwidth operator*(double gain) const {
    const double product = std::round(static_cast<double>(bits_) * gain);
    // Written as a negation so that NaN also ends up as zero, along with negative products.
    if (!(product > 0)) return {};
    // Converting a double of 2^64 or more to 64 bits is undefined, so it is caught first.
    return Bandwidth(product >= 0x1p64 ? most : static_cast<std::uint64_t>(product));
  }
  Bandwidth operator-(Bandwidth other) const {
    // Stops at zero, where the unsigned difference would wrap around.
    return Bandwidth(bits_ - std::min(bits_, other.bits_));
  }
  auto operator<=>(const Bandwidth&) const = default;

 private:
  using Wide = __uint128_t;
  static constexpr std::uint64_t most = std::numeric_limits<std::uint64_t>::max();
  static constexpr Wide bit_nanoseconds = 8'000'000'000;

  static std::uint64_t fitted(Wide value) {
    return static_cast<std::uint64_t>(std::min<Wide>(value, most));
  }
  static Wide nanoseconds(Duration time) { return std::max<Duration::rep>(time.count(), 0); }

  std::uint64_t bits_ = 0;
};

}  // namespace corvel_recovery
