#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <vector>

namespace corvel_wire {

// From `start` up to, and without, `end`.
struct Range {
  std::uint64_t start = 0;
  std::uint64_t end = 0;

  std::uint64_t size() const { return end - start; }
  bool contains(std::uint64_t value) const { return start <= value && value < end; }
  bool operator==(const Range&) const = default;
};

// Packet numbers or stream offsets, as ascending ranges that do not touch. Adding at the upper end,
// which is the usual thing, takes constant time.
class RangeSet {
 public:
  RangeSet() = default;
  // Forgets its lowest range when a new one would exceed `capacity`.
  explicit RangeSet(std::size_t capacity) : capacity_(capacity) {}

  // The next two return how many values they have added or removed.
  std::uint64_t insert(Range range);
  std::uint64_t erase(Range range);
  void clear() { ranges_.clear(); }

  bool empty() const { return ranges_.empty(); }
  std::span<const Range> ranges() const { return ranges_; }
  // The ranges that end above `value`.
  std::span<const Range> ranges_above(std::uint64_t value) const;
  bool contains(std::uint64_t value) const;
  // The lowest value that is missing.
  std::uint64_t prefix_end() const { return empty() || ranges_[0].start > 0 ? 0 : ranges_[0].end; }

 private:
  std::vector<Range> ranges_;
  std::size_t capacity_ = std::numeric_limits<std::size_t>::max();
};

}  // namespace corvel_wire
