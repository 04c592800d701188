#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace stats {

// A growing list of numbers to which any thread adds without a lock.
class Samples {
 public:
  Samples() = default;
  Samples(const Samples&) = delete;
  ~Samples();

  void add(double value);
  // Without those that are being added at this moment.
  std::vector<double> values() const;
  // Keeps the memory for the next samples, since threads may be writing to it. One that was being
  // added meanwhile may take the place of a later one.
  void clear();

 private:
  // Samples stay where they are: each block is twice as long as the one before.
  static constexpr std::size_t first_block_size = 16;
  struct Place {
    explicit Place(std::size_t index);
    std::size_t block;
    std::size_t offset;
  };

  std::uint64_t* block(std::size_t number);

  std::atomic<std::size_t> size_ = 0;
  std::array<std::atomic<std::uint64_t*>, 40> blocks_{};
};

}  // namespace stats
