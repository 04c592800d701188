// Keys of the curve P-256 as bare numbers, big-endian, as protocols and hardware want them.

#pragma once

#include <array>

#include "cert_utils/keys.h"

namespace cert_utils {

std::expected<secret::Bytes, BoringCertError> private_key_raw(const KeyPair& key);  // 32 bytes

// 0x04, X and Y.
std::expected<std::array<std::uint8_t, 65>, BoringCertError> public_key_raw_uncompressed(
    const KeyPair& key);

// X and Y. Fails for keys of other kinds and curves.
std::expected<std::array<std::uint8_t, 64>, BoringCertError> p256_raw_xy(const PublicKey& key);

}  // namespace cert_utils
