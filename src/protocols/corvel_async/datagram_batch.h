#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "octets/octets.h"

namespace corvel_async {

// Payloads of datagrams, back to back in memory that is used again and again: once a batch has
// grown, nothing is allocated. Batches travel between tasks by being swapped.
//
//   batch.add(read_packet(batch.room(mtu)));
//   for (std::size_t i = 0; i < batch.size(); ++i) write_packet(batch[i]);
class DatagramBatch {
 public:
  std::size_t size() const { return places_.size(); }
  bool empty() const { return places_.empty(); }
  octets::WritableBytes operator[](std::size_t index) const {
    return {memory_.get() + places_[index].offset, places_[index].size};
  }

  // Where the next payload is to be written. Views of earlier ones end here.
  octets::WritableBytes room(std::size_t size) {
    if (capacity_ - used_ < size) grow(size);
    return {memory_.get() + used_, size};
  }
  void add(std::size_t size) {  // this much of the room was written
    places_.push_back({used_, size});
    used_ += size;
  }
  void append(octets::Bytes payload) {
    std::ranges::copy(payload, room(payload.size()).begin());
    add(payload.size());
  }

  void remove_prefix(std::size_t index, std::size_t size) {
    places_[index].offset += size;
    places_[index].size -= size;
  }
  void erase(std::size_t index) {
    places_.erase(places_.begin() + static_cast<std::ptrdiff_t>(index));
  }
  void clear() {
    places_.clear();
    used_ = 0;
  }

 private:
  struct Place {
    std::size_t offset;
    std::size_t size;
  };

  void grow(std::size_t more) {
    capacity_ = std::max(2 * capacity_, used_ + more);
    auto larger = std::make_unique_for_overwrite<std::uint8_t[]>(capacity_);
    std::copy_n(memory_.get(), used_, larger.get());
    memory_ = std::move(larger);
  }

  std::unique_ptr<std::uint8_t[]> memory_;
  std::size_t capacity_ = 0;
  std::size_t used_ = 0;
  std::vector<Place> places_;
};

}  // namespace corvel_async
