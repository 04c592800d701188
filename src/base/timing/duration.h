#pragma once

#include <chrono>
#include <cstdint>
#include <string>

namespace timing {

// A duration as logs show it, in the largest unit that makes it 1 or more: 1.5s, 300ms, 45µs, 0ns.
std::string duration_text(std::chrono::nanoseconds duration);

// So many units, for numbers from settings and from other processes. What is too long to be counted
// is the longest duration, where the conversions of std::chrono would overflow.
//
//   timing::duration_of<std::chrono::seconds>(*settings->auto_connect)
template <class Unit>
constexpr std::chrono::nanoseconds duration_of(std::uint64_t count) {
  using std::chrono::nanoseconds;
  constexpr Unit longest = std::chrono::floor<Unit>(nanoseconds::max());
  if (count > std::uint64_t{longest.count()}) return nanoseconds::max();
  return Unit(static_cast<typename Unit::rep>(count));
}

}  // namespace timing
