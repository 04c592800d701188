// The encodings of P-256 keys and signatures. All failures are EncodingFailure.

#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "tpm/tpm_error.h"

namespace tpm {

using Digest = std::array<std::uint8_t, 32>;
using UncompressedPoint = std::array<std::uint8_t, 65>;  // 0x04, X, Y

Digest sha256(std::span<const std::uint8_t> message);

// Checks the form, not that the point lies on the curve.
Result<UncompressedPoint> point_from_sec1_uncompressed(std::span<const std::uint8_t> bytes);

// The SubjectPublicKeyInfo in DER (RFC 5480).
std::vector<std::uint8_t> p256_spki_from_sec1_uncompressed(const UncompressedPoint& point);

// An ECDSA-Sig-Value (RFC 3279) in DER, whose two numbers fit the curve.
class Signature {
 public:
  static Result<Signature> from_der(std::span<const std::uint8_t> der);
  const std::vector<std::uint8_t>& as_der() const { return der_; }

 private:
  explicit Signature(std::span<const std::uint8_t> der) : der_(der.begin(), der.end()) {}

  std::vector<std::uint8_t> der_;
};

}  // namespace tpm
