/*
 * Converts P-256 points and ECDSA signatures between raw bytes and the DER forms that the rest of
 * the library passes around. Input is checked for form and size before it is copied into a fixed
 * array or kept as a Signature, so later code can rely on both.
 */
#include "tpm/p256.h"

#include <openssl/bytestring.h>
#include <openssl/sha.h>

#include <algorithm>

namespace tpm {

namespace {

using enum TpmError::Kind;

constexpr std::size_t field_size = 32;
constexpr std::uint8_t uncompressed = 0x04;

// Accepts each SEC1 form at its proper length, so that the caller can tell a well-formed point of
// the wrong kind from garbage.
bool is_sec1_point(std::span<const std::uint8_t> bytes) {
  if (bytes.empty()) return false;
  switch (bytes[0]) {
    case 0x00:  // the identity
      return bytes.size() == 1;
    case 0x02:  // compressed
    case 0x03:
    case 0x05:  // compact
      return bytes.size() == 1 + field_size;
    case uncompressed:
      return bytes.size() == 1 + 2 * field_size;
    default:
      return false;
  }
}

// Takes a canonical INTEGER that is not negative, and tells its size without the sign byte.
std::optional<std::size_t> take_natural(CBS& input) {
  CBS number;
  if (!CBS_get_asn1(&input, &number, CBS_ASN1_INTEGER) || !CBS_is_unsigned_asn1_integer(&number)) {
    return std::nullopt;
  }
  // The check above has refused empty numbers, so the first byte exists. A leading zero is just
  // the sign byte: 00 followed by 32 bytes of ff counts as 32.
  return CBS_len(&number) - (CBS_data(&number)[0] == 0 ? 1 : 0);
}

}  // namespace

Digest sha256(std::span<const std::uint8_t> message) {
  Digest digest = {};
  SHA256(message.data(), message.size(), digest.data());
  return digest;
}

Result<UncompressedPoint> point_from_sec1_uncompressed(std::span<const std::uint8_t> bytes) {
  if (!is_sec1_point(bytes)) return fail(EncodingFailure, "invalid SEC1 P-256 point encoding");
  if (bytes[0] != uncompressed) {
    return fail(EncodingFailure, "P-256 SEC1 public key must be uncompressed");
  }
  UncompressedPoint point = {};
  // Fits exactly, because an uncompressed point has passed as 1 + 2 * 32 = 65 bytes.
  std::ranges::copy(bytes, point.begin());
  return point;
}

std::vector<std::uint8_t> p256_spki_from_sec1_uncompressed(const UncompressedPoint& point) {
  // The lengths are constants because the point always has 65 bytes: 0x42 is 66, the point and its
  // unused-bits byte, and 0x59 is 89, all that follows the first two bytes.
  std::vector<std::uint8_t> der = {
      0x30, 0x59, 0x30, 0x13,                                      // the whole, the algorithm:
      0x06, 0x07, 0x2a, 0x86, 0x48, 0xce, 0x3d, 0x02, 0x01,        // id-ecPublicKey
      0x06, 0x08, 0x2a, 0x86, 0x48, 0xce, 0x3d, 0x03, 0x01, 0x07,  // prime256v1
      0x03, 0x42, 0x00,                                            // the point as a BIT STRING
  };
  der.insert(der.end(), point.begin(), point.end());
  return der;
}

Result<Signature> Signature::from_der(std::span<const std::uint8_t> der) {
  auto malformed = [](const std::string& fault) {
    return fail(EncodingFailure, "DER signature parse failed: " + fault);
  };
  CBS input, numbers;
  CBS_init(&input, der.data(), der.size());
  if (!CBS_get_asn1(&input, &numbers, CBS_ASN1_SEQUENCE)) return malformed("not a SEQUENCE");
  // Both calls advance `numbers`, and the declarators run from left to right, so r is read before
  // s.
  auto r = take_natural(numbers), s = take_natural(numbers);
  if (!r || !s) return malformed("not two unsigned INTEGERs");
  // Looks for leftovers both inside the SEQUENCE and after it.
  if (CBS_len(&numbers) != 0 || CBS_len(&input) != 0) return malformed("trailing data");
  if (std::max(*r, *s) > field_size) {
    return fail(EncodingFailure, "DER integer does not fit ES256 width");
  }
  return Signature(der);
}

}  // namespace tpm
