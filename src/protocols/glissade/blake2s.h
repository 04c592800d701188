// BLAKE2s (RFC 7693).

#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace glissade {

class Blake2s {
 public:
  static constexpr std::size_t block_size = 64;

  // The digest and the key have at most 32 bytes.
  explicit Blake2s(std::size_t digest_size, std::span<const std::uint8_t> key = {});
  ~Blake2s();

  Blake2s& add(std::span<const std::uint8_t> bytes);
  void finish(std::span<std::uint8_t> digest);

 private:
  void compress(bool is_last);

  std::array<std::uint32_t, 8> state_;
  std::array<std::uint8_t, block_size> block_{};
  std::size_t filled_ = 0;
  std::uint64_t length_ = 0;
};

}  // namespace glissade
