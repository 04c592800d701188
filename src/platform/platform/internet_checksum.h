// The sum behind the checksums of IP, TCP and UDP (RFC 1071), as fast as this processor can.

#pragma once

#include <cstdint>
#include <span>

namespace platform {

class InternetChecksum {
 public:
  // Only the last piece may have an odd length.
  InternetChecksum& add(std::span<const std::uint8_t> bytes);
  InternetChecksum& add_word(std::uint16_t word);

  std::uint16_t sum() const;
  std::uint16_t checksum() const {
    return std::uint16_t(~sum());
  }  // zero over bytes that are intact

 private:
  std::uint64_t total_ = 0;  // of words in the processor's byte order, which the sum does not mind
};

}  // namespace platform
