/*
 * Keeps half-open ranges in a vector, sorted and with a gap between neighbours, so that starts and
 * ends both ascend. Each change or lookup can therefore find its place by a binary search on the
 * ends. Inserting joins whatever overlaps or touches, while erasing trims, splits or drops ranges.
 */
#include "corvel_wire/range_set.h"

#include <algorithm>

namespace corvel_wire {

std::uint64_t RangeSet::insert(Range range) {
  if (range.start >= range.end) return 0;
  if (!ranges_.empty() && ranges_.back().end == range.start) [[likely]] {
    ranges_.back().end = range.end;
    return range.size();
  }

  // Finds the first range that ends at or after the new start, so one that ends exactly there is
  // joined: {3, 5} put into {1, 3}, {8, 9} gives {1, 5}, {8, 9}.
  const auto first = std::ranges::lower_bound(ranges_, range.start, {}, &Range::end);
  auto last = first;
  std::uint64_t had = 0;
  for (; last != ranges_.end() && last->start <= range.end; ++last) {
    had += last->size();
    range = {std::min(range.start, last->start), std::max(range.end, last->end)};
  }
  if (first != last) {
    *first = range;
    ranges_.erase(first + 1, last);
    return range.size() - had;
  }

  auto position = first - ranges_.begin();
  if (ranges_.size() >= capacity_) {
    // The lowest range goes even when the new one is lower still, and the index found before must
    // then move down by one.
    ranges_.erase(ranges_.begin());
    if (position > 0) --position;
  }
  ranges_.insert(ranges_.begin() + position, range);
  return range.size();
}

std::uint64_t RangeSet::erase(Range range) {
  if (range.start >= range.end) return 0;
  auto first = std::ranges::upper_bound(ranges_, range.start, {}, &Range::end);
  if (first == ranges_.end()) return 0;
  // A hole within one range: erasing {4, 6} from {1, 9} leaves {1, 4} and {6, 9}.
  if (first->start < range.start && range.end < first->end) {
    const Range above{range.end, first->end};
    first->end = range.start;
    ranges_.insert(first + 1, above);
    return range.size();
  }

  std::uint64_t removed = 0;
  if (first->start < range.start) {
    removed += first->end - range.start;
    (first++)->end = range.start;
  }
  auto last = first;
  for (; last != ranges_.end() && last->end <= range.end; ++last) removed += last->size();
  if (last != ranges_.end() && last->start < range.end) {
    removed += range.end - last->start;
    last->start = range.end;
  }
  ranges_.erase(first, last);
  return removed;
}

std::span<const Range> RangeSet::ranges_above(std::uint64_t value) const {
  return {std::ranges::upper_bound(ranges_, value, {}, &Range::end), ranges_.end()};
}

bool RangeSet::contains(std::uint64_t value) const {
  const auto above = ranges_above(value);
  return !above.empty() && above.front().start <= value;
}

}  // namespace corvel_wire
