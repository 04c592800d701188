#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace hpke {

// The hashes of FIPS 202. First everything is added, then as much is taken as is needed:
//
//   Keccak::sha3_256().add(message).take(digest);
//
// The time of hashing depends on sizes alone, and the destructor wipes the state.
class Keccak {
 public:
  static Keccak sha3_256() { return Keccak(136, sha3_suffix); }
  static Keccak sha3_512() { return Keccak(72, sha3_suffix); }
  static Keccak shake128() { return Keccak(168, shake_suffix); }
  static Keccak shake256() { return Keccak(136, shake_suffix); }
  ~Keccak();

  Keccak& add(std::span<const std::uint8_t> bytes);
  // A further call goes on where the last one has ended.
  void take(std::span<std::uint8_t> out);

 private:
  static constexpr std::uint8_t sha3_suffix = 0x06;
  static constexpr std::uint8_t shake_suffix = 0x1f;

  Keccak(std::size_t rate, std::uint8_t suffix) : rate_(rate), suffix_(suffix) {}
  void mix(std::size_t at, std::uint8_t byte) {
    lanes_[at / 8] ^= std::uint64_t{byte} << (at % 8 * 8);
  }
  void advance();

  std::array<std::uint64_t, 25> lanes_{};
  std::size_t rate_;  // in bytes
  std::size_t position_ = 0;
  std::uint8_t suffix_;
  bool taking_ = false;
};

}  // namespace hpke
