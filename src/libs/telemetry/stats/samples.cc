#include "stats/samples.h"

#include <algorithm>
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

// The bits of a number, mixed until they look random: enough for a choice that must only have
// nothing to do with the samples, and no state for threads to share.
std::uint64_t mixed(std::uint64_t number) {
  number += 0x9e37'79b9'7f4a'7c15;
  number = (number ^ number >> 30) * 0xbf58'476d'1ce4'e5b9;
  number = (number ^ number >> 27) * 0x94d0'49bb'1331'11eb;
  return number ^ number >> 31;
}

void replace_if(auto better, std::atomic<double>& known, double value) {
  double before = known.load(std::memory_order_relaxed);
  while (better(value, before) &&
         !known.compare_exchange_weak(before, value, std::memory_order_relaxed)) {
  }
}

}  // namespace

Samples::Place::Place(std::size_t index)
    : block(std::bit_width(index / first_block_size + 1) - 1),
      offset(index - first_block_size * ((std::size_t{1} << block) - 1)) {}

Samples::~Samples() {
  for (auto& block : blocks_) std::free(block.load(std::memory_order_relaxed));
}

void Samples::add(double value) {
  auto before = count_.fetch_add(1, std::memory_order_relaxed);
  sum_.fetch_add(value, std::memory_order_relaxed);
  replace_if(std::less(), min_, value);
  replace_if(std::greater(), max_, value);

  // The n-th sample is kept with a chance of most_kept / n, in the place of any other.
  auto index = before < most_kept ? before : mixed(before) % (before + 1);
  if (index >= most_kept) return;
  Place place(index);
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

Totals Samples::totals() const {
  return {.count = count_.load(std::memory_order_relaxed),
          .sum = sum_.load(std::memory_order_relaxed),
          .min = min_.load(std::memory_order_relaxed),
          .max = max_.load(std::memory_order_relaxed)};
}

std::size_t Samples::places_taken() const {
  return std::min<std::uint64_t>(count_.load(std::memory_order_relaxed), most_kept);
}

std::vector<double> Samples::values() const {
  auto size = places_taken();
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
  auto size = places_taken();
  for (std::size_t index = 0; index < size; ++index) {
    Place place(index);
    if (auto* block = blocks_[place.block].load(std::memory_order_acquire))
      std::atomic_ref(block[place.offset]).store(0, std::memory_order_relaxed);
  }
  const Totals none;
  min_.store(none.min, std::memory_order_relaxed);
  max_.store(none.max, std::memory_order_relaxed);
  sum_.store(none.sum, std::memory_order_relaxed);
  count_.store(none.count, std::memory_order_relaxed);
}

}  // namespace stats
