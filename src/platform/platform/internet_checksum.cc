/*
 * Adds up bytes in the processor's own order and folds the carries only when asked for the sum.
 * add() and add_word() gather into one 64-bit total. sum() leaves that total as it is, so more can
 * be added afterwards.
 */
#include "platform/internet_checksum.h"

#include <arpa/inet.h>

#include <cstring>

namespace platform {

namespace {

// Halves of 64-bit words are summed apart, so that nothing carries and the loop becomes vectors.
#if defined(__x86_64__) && defined(__linux__) && !__has_feature(thread_sanitizer)
[[gnu::target_clones("avx2", "default")]]
#endif
std::uint64_t sum_of(const std::uint8_t* bytes, std::size_t size) {
  std::uint64_t low = 0, high = 0;
  std::size_t words = size / 8;
  for (std::size_t i = 0; i < words; ++i) {
    std::uint64_t word;
    std::memcpy(&word, bytes + 8 * i, 8);
    low += word & 0xffffffff;
    high += word >> 32;
  }
  std::uint64_t rest = 0;
  // The last 1 to 7 bytes count as if zeros followed: a lone 0x45 becomes the word 0x4500.
  if (size % 8) std::memcpy(&rest, bytes + 8 * words, size % 8);
  return low + high + (rest & 0xffffffff) + (rest >> 32);
}

}  // namespace

InternetChecksum& InternetChecksum::add(std::span<const std::uint8_t> bytes) {
  total_ += sum_of(bytes.data(), bytes.size());
  return *this;
}

InternetChecksum& InternetChecksum::add_word(std::uint16_t word) {
  total_ += htons(word);
  return *this;
}

std::uint16_t InternetChecksum::sum() const {
  // For example 0x2fffe folds to 0xfffe + 2 = 0x10000, which takes a second round to become 1.
  std::uint64_t folded = total_;
  while (folded >> 16) folded = (folded & 0xffff) + (folded >> 16);
  return ntohs(std::uint16_t(folded));
}

}  // namespace platform
