#pragma once

#include <cstddef>
#include <utility>
#include <vector>

namespace ring {

// A queue in one piece of memory that grows and never shrinks. Unlike std::deque it allocates
// nothing while it is empty, nor while elements pass through. Growing moves the elements.
template <class T>
class Queue {
 public:
  bool empty() const { return size_ == 0; }
  std::size_t size() const { return size_; }

  // Counted from the front.
  T& operator[](std::size_t index) { return slots_[(first_ + index) & mask_]; }
  const T& operator[](std::size_t index) const { return slots_[(first_ + index) & mask_]; }
  T& front() { return (*this)[0]; }
  const T& front() const { return (*this)[0]; }
  T& back() { return (*this)[size_ - 1]; }
  const T& back() const { return (*this)[size_ - 1]; }

  T& push_back(T value) {
    if (size_ == slots_.size()) [[unlikely]]
      grow();
    return (*this)[size_++] = std::move(value);
  }

  T pop_front() {
    T value = std::move(front());
    first_ = (first_ + 1) & mask_;
    --size_;
    return value;
  }

  void clear() {
    while (!empty()) pop_front();
  }

  // The index of the first element that is not `before`; all that are must stand in front.
  template <class Predicate>
  std::size_t partition_point(Predicate before) const {
    if (empty() || !before(front())) return 0;
    std::size_t low = 1, high = size_;
    while (low < high) {
      const std::size_t middle = low + (high - low) / 2;
      if (before((*this)[middle])) {
        low = middle + 1;
      } else {
        high = middle;
      }
    }
    return low;
  }

 private:
  void grow() {
    std::vector<T> larger(slots_.empty() ? 4 : 2 * slots_.size());
    for (std::size_t i = 0; i < size_; ++i) larger[i] = std::move((*this)[i]);
    slots_ = std::move(larger);
    mask_ = slots_.size() - 1;
    first_ = 0;
  }

  std::vector<T> slots_;  // a power of two of them
  std::size_t mask_ = 0;
  std::size_t first_ = 0;
  std::size_t size_ = 0;
};

}  // namespace ring
