#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <string_view>

#include "hpke/x_wing.h"
#include "secret/secret.h"

namespace hpke {

enum class Error : std::uint8_t { EncapsulatedKeySize, OpenError };
std::string_view to_text(Error error);

struct Sealed {
  std::span<const std::uint8_t> encapsulated_key;
  std::span<const std::uint8_t> cipher_text;  // with its tag
  std::span<const std::uint8_t> aad;
};

// Opens the one message that somebody has sealed for this key with HPKE (RFC 9180) in its Base
// mode: X-Wing, HKDF-SHA256 and AES-256-GCM. `info` is what both have agreed on.
std::expected<secret::Bytes, Error> open(const XWingKey& key, std::string_view info,
                                         const Sealed& sealed);

}  // namespace hpke
