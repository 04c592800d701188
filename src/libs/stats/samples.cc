#include "stats/samples.h"

#include <bit>
#include <cstdlib>
#include <new>

namespace stats {

namespace {

// Memory that is all zeros holds no samples: their bits are kept inverted where this value, a NaN
// that no computation gives, has a one.
constexpr std::uint64_t absent = 0x7ff8'dead'dead'dead;

std::uint64_t stored(double value) { return std::bit_cast<std::uint64_t>(value) ^ absent; }
double value_of(std::uint64_t stored) { return std::bit_cast<double>(stored ^ absent); }

}  // namespace

Samples::Place::Place(std::size_t index)
    : block(std::bit_width(index / first_block_size + 1) - 1),
      offset(index - first_block_size * ((std::size_t{1} << block) - 1)) {}

Samples::~Samples() {
  for (auto& block : blocks_) std::free(block.load(std::memory_order_relaxed));
}

void Samples::add(double value) {
  Place place(size_.fetch_add(1, std::memory_order_relaxed));
  std::atomic_ref(block(place.block)[place.offset]).store(stored(value), std::memory_order_relaxed);
}

std::uint64_t* Samples::block(std::size_t number) {
  auto& block = blocks_[number];
  if (auto* memory = block.load(std::memory_order_acquire)) return memory;
  // Large blocks of zeros take no memory until they are written to.
  auto* memory =
      static_cast<std::uint64_t*>(std::calloc(first_block_size << number, sizeof(std::uint64_t)));
  if (!memory) throw std::bad_alloc();
  std::uint64_t* others = nullptr;
  if (block.compare_exchange_strong(others, memory, std::memory_order_acq_rel)) return memory;
  std::free(memory);
  return others;
}

std::vector<double> Samples::values() const {
  auto size = size_.load(std::memory_order_relaxed);
  std::vector<double> values;
  values.reserve(size);
  for (std::size_t index = 0; index < size; ++index) {
    Place place(index);
    auto* block = blocks_[place.block].load(std::memory_order_acquire);
    if (!block) continue;
    auto sample = std::atomic_ref(block[place.offset]).load(std::memory_order_relaxed);
    if (sample != 0) values.push_back(value_of(sample));
  }
  return values;
}

void Samples::clear() {
  auto size = size_.load(std::memory_order_relaxed);
  for (std::size_t index = 0; index < size; ++index) {
    Place place(index);
    if (auto* block = blocks_[place.block].load(std::memory_order_acquire))
      std::atomic_ref(block[place.offset]).store(0, std::memory_order_relaxed);
  }
  size_.store(0, std::memory_order_relaxed);
}

}  // namespace stats
