/*
 * Copies the numbers of an EC key out of BoringSSL's structures into buffers of fixed size. Both
 * public forms go through point_of(), which checks kind and curve before it writes the point;
 * p256_raw_xy() then drops the leading format byte. The private number has a path of its own.
 */
#include "cert_utils/raw_keys.h"

#include <openssl/bn.h>
#include <openssl/ec_key.h>
#include <openssl/nid.h>

#include <algorithm>

#include "error/try.h"

namespace cert_utils {

namespace {

using enum BoringCertError::Kind;

std::expected<std::array<std::uint8_t, 65>, BoringCertError> point_of(const EVP_PKEY* key) {
  const EC_KEY* curve_key = EVP_PKEY_get0_EC_KEY(key);
  // The pointer is null for a key of another kind, such as RSA. It is borrowed from `key`, like
  // the group below, and must not be freed.
  if (!curve_key) return std::unexpected(InvalidKeyType);
  const EC_GROUP* curve = EC_KEY_get0_group(curve_key);
  if (EC_GROUP_get_curve_name(curve) != NID_X9_62_prime256v1) {
    return std::unexpected(InvalidCurveInDER);
  }
  std::array<std::uint8_t, 65> point = {};
  std::size_t size =
      EC_POINT_point2oct(curve, EC_KEY_get0_public_key(curve_key), POINT_CONVERSION_UNCOMPRESSED,
                         point.data(), point.size(), nullptr);
  // A size of 0 means that the conversion itself failed.
  if (size != point.size()) return std::unexpected(size == 0 ? Export : InvalidUncompressedPoint);
  return point;
}

}  // namespace

std::expected<secret::Bytes, BoringCertError> private_key_raw(const KeyPair& key) {
  const EC_KEY* curve_key = EVP_PKEY_get0_EC_KEY(key.to_boring());
  if (!curve_key) return std::unexpected(InvalidKeyType);
  secret::Bytes scalar(32);
  auto room = scalar.reveal();
  // Padding puts zeros in front, so a number of 31 bytes still fills all 32. One that does not fit
  // makes the call fail.
  if (!BN_bn2bin_padded(room.data(), room.size(), EC_KEY_get0_private_key(curve_key))) {
    return std::unexpected(Export);
  }
  return scalar;
}

std::expected<std::array<std::uint8_t, 65>, BoringCertError> public_key_raw_uncompressed(
    const KeyPair& key) {
  return point_of(key.to_boring());
}

std::expected<std::array<std::uint8_t, 64>, BoringCertError> p256_raw_xy(const PublicKey& key) {
  auto parsed = key.to_boring();
  if (!parsed) return std::unexpected(Export);
  // `parsed` owns the key that point_of() borrows; the point is a copy.
  auto point = TRY(point_of(parsed->get()));
  std::array<std::uint8_t, 64> coordinates = {};
  std::copy(point.begin() + 1, point.end(), coordinates.begin());
  return coordinates;
}

}  // namespace cert_utils
