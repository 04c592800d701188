#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <vector>

namespace stats {

// Exact totals of numbers, of which only some may have been kept.
struct Totals {
  std::uint64_t count = 0;
  double sum = 0;
  double min = std::numeric_limits<double>::infinity();
  double max = -std::numeric_limits<double>::infinity();
};

// Numbers that any thread adds without a lock. The totals are those of all numbers. The numbers
// themselves are kept up to a limit; from then on, what is kept is a random choice of all, in which
// each had the same chance to be.
class Samples {
 public:
  static constexpr std::size_t most_kept = 65520;

  Samples() = default;
  Samples(const Samples&) = delete;
  ~Samples();

  void add(double value);
  Totals totals() const;
  // Without those that are being added at this moment.
  std::vector<double> values() const;
  // Keeps the memory for the next samples, since threads may be writing to it. One that was being
  // added meanwhile may be counted in part, and take the place of a later one.
  void clear();

 private:
  // Samples stay where they are: each block is twice as long as the one before.
  static constexpr std::size_t first_block_size = 16;
  static constexpr std::size_t most_blocks = 12;
  static_assert(most_kept == first_block_size * ((1 << most_blocks) - 1));
  struct Place {
    explicit Place(std::size_t index);
    std::size_t block;
    std::size_t offset;
  };

  std::uint64_t* block(std::size_t number);
  std::size_t places_taken() const;

  std::atomic<std::uint64_t> count_ = 0;
  std::atomic<double> sum_ = 0;
  std::atomic<double> min_ = Totals().min;
  std::atomic<double> max_ = Totals().max;
  std::array<std::atomic<std::uint64_t*>, most_blocks> blocks_{};
};

}  // namespace stats
