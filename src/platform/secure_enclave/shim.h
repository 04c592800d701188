// P-256 signing keys that never leave the Secure Enclave. What a program gets is a blob, from which
// only this computer can make the key again; nothing else is kept of it.
//
// A result above 0 is the number of bytes written to `out`; otherwise nothing was written. The
// functions block; any thread may call them.

#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace secure_enclave {

inline constexpr std::ptrdiff_t out_too_small = -1;
inline constexpr std::ptrdiff_t operation_failed = -2;
inline constexpr std::ptrdiff_t wrong_digest_size = -3;
inline constexpr std::ptrdiff_t unusable_blob = -4;  // damaged, or of another computer
inline constexpr std::ptrdiff_t unavailable = -5;    // only of vayl_se_generate

bool vayl_se_supported();

// Writes the blob of a new key.
std::ptrdiff_t vayl_se_generate(std::span<std::uint8_t> out);
// Writes the public point: 0x04, X, Y.
std::ptrdiff_t vayl_se_public_key(std::span<const std::uint8_t> blob, std::span<std::uint8_t> out);
// Signs a SHA-256 digest as it is, and writes the signature in DER.
std::ptrdiff_t vayl_se_sign_digest(std::span<const std::uint8_t> blob,
                                   std::span<const std::uint8_t> digest,
                                   std::span<std::uint8_t> out);

}  // namespace secure_enclave
