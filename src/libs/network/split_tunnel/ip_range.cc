/*
 * Does set operations on addresses by treating them as 128-bit numbers and binary-searching sorted
 * runs of them. add() and remove() turn a network into its first and last number, find the runs
 * concerned and put the result in their place; networks() cuts the runs into prefixes again. The
 * searches, invert() and the comparison of two sets all rely on runs that ascend with a gap
 * between them.
 */
#include "split_tunnel/ip_range.h"

#include <algorithm>

namespace split_tunnel {

namespace {

using Number = unsigned __int128;

constexpr unsigned width_of(bool v6) { return v6 ? 128 : 32; }
constexpr Number low_bits(unsigned count) {
  // Shifting a 128-bit number by 128 is undefined, so the full width is a case of its own.
  return count == 128 ? ~Number(0) : (Number(1) << count) - 1;
}

ip::Address address_of(Number number, bool v6) {
  std::array<std::uint8_t, 16> bytes;
  // Fills from the last byte backwards, so an IPv4 number ends up in the last four.
  for (auto byte = bytes.rbegin(); byte != bytes.rend(); ++byte, number >>= 8) {
    *byte = static_cast<std::uint8_t>(number);
  }
  std::span<const std::uint8_t, 16> all(bytes);
  return v6 ? ip::Address(all) : ip::Address(all.last<4>());
}

// Whether an address lies between the end of one run and the beginning of another.
constexpr bool gap_between(Number last, Number first) { return last < first && first - last > 1; }

// The host bits of the largest network that begins at `first` and does not go beyond `last`.
unsigned largest_block(Number first, Number last, unsigned width) {
  // A block of this size must begin at a multiple of it and fit. Comparing with the distance to
  // `last` avoids a sum that could overflow at the top of IPv6.
  unsigned bits = 0;
  while (bits < width && !(first >> bits & 1) && low_bits(bits + 1) <= last - first) ++bits;
  return bits;
}

}  // namespace

IpRange::IpRange(std::span<const ip::Network> networks) {
  for (const ip::Network& network : networks) add(network);
}

IpRange::Run IpRange::run_of(const ip::Network& network) {
  Number number = 0;
  for (std::uint8_t byte : network.address().bytes()) number = number << 8 | byte;
  Number host_bits = low_bits(width_of(network.address().is_v6()) - network.prefix());
  return {number & ~host_bits, number | host_bits};
}

bool IpRange::contains(const ip::Network& network) const {
  const auto& runs = families_[network.address().is_v6()];
  Run asked = run_of(network);
  // Runs never touch, so only the first one that ends at or after the asked end can hold all of
  // it.
  auto run = std::ranges::lower_bound(runs, asked.last, {}, &Run::last);
  return run != runs.end() && run->first <= asked.first;
}

bool IpRange::add(const ip::Network& network) {
  if (contains(network)) return false;
  auto& runs = families_[network.address().is_v6()];
  Run added = run_of(network);
  // Runs that merely adjoin the new one count as well, so 0-3 and 4-7 become a single run.
  auto begin = std::ranges::partition_point(
      runs, [&](const Run& run) { return gap_between(run.last, added.first); });
  auto end = std::ranges::partition_point(
      runs, [&](const Run& run) { return !gap_between(added.last, run.first); });
  if (begin != end)
    added = {std::min(added.first, begin->first), std::max(added.last, end[-1].last)};
  runs.insert(runs.erase(begin, end), added);
  return true;
}

bool IpRange::remove(const ip::Network& network) {
  auto& runs = families_[network.address().is_v6()];
  Run removed = run_of(network);
  auto begin = std::ranges::lower_bound(runs, removed.first, {}, &Run::last);
  auto end = std::ranges::upper_bound(runs, removed.last, {}, &Run::first);
  if (begin == end) return false;
  Run touched{begin->first, end[-1].last};
  auto place = runs.erase(begin, end);
  // The upper rest goes in first and the lower one before it: 0-9 without 4-5 leaves 6-9, then
  // 0-3. The comparisons also keep the +1 and -1 from wrapping.
  if (touched.last > removed.last) place = runs.insert(place, {removed.last + 1, touched.last});
  if (touched.first < removed.first) runs.insert(place, {touched.first, removed.first - 1});
  return true;
}

IpRange IpRange::invert() const {
  IpRange inverse;
  for (bool v6 : {false, true}) {
    const auto& runs = families_[v6];
    Number next = 0, highest = low_bits(width_of(v6));
    for (const Run& run : runs) {
      if (run.first != next) inverse.families_[v6].push_back({next, run.first - 1});
      // Wraps to 0 after a run that ends at the last IPv6 address, but then the check below does
      // not use it.
      next = run.last + 1;
    }
    if (runs.empty() || runs.back().last != highest)
      inverse.families_[v6].push_back({next, highest});
  }
  return inverse;
}

std::vector<ip::Network> IpRange::networks() const {
  std::vector<ip::Network> networks;
  for (bool v6 : {false, true}) {
    for (auto [first, last] : families_[v6]) {
      // The run 4-9 gives 4-7, then 8-9. The end is tested before `first` moves on, which would
      // wrap at the last IPv6 address.
      while (true) {
        unsigned bits = largest_block(first, last, width_of(v6));
        networks.emplace_back(address_of(first, v6), width_of(v6) - bits);
        if (first + low_bits(bits) == last) break;
        first += low_bits(bits) + 1;
      }
    }
  }
  return networks;
}

std::string IpRange::to_text() const {
  std::array<std::string, 2> lists;
  for (const ip::Network& network : networks()) {
    std::string& list = lists[network.address().is_v6()];
    list += (list.empty() ? "" : ", ") + network.to_text();
  }
  return "IpRange { ipv4_range: [" + lists[0] + "], ipv6_range: [" + lists[1] + "] }";
}

}  // namespace split_tunnel
