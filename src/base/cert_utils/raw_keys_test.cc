/*
 * Compares the raw numbers with the bytes at their places in the DER encodings of the same key.
 */
#include "cert_utils/raw_keys.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace cert_utils {
namespace {

TEST(RawKeys, AreTheNumbersInsideTheEncodings) {
  auto key = KeyPair::generate().value();
  auto public_key = key.public_key().value();
  std::span der = public_key.as_der();
  // SubjectPublicKeyInfo ends with the point, so its last 65 bytes are 0x04, X and Y.
  EXPECT_TRUE(std::ranges::equal(public_key_raw_uncompressed(key).value(), der.last(65)));
  EXPECT_TRUE(std::ranges::equal(p256_raw_xy(public_key).value(), der.last(64)));
  auto pkcs8 = key.private_key_contents().value();
  auto scalar = private_key_raw(key).value();
  // The search gives an empty range unless the whole scalar occurs.
  EXPECT_EQ(std::ranges::search(pkcs8.reveal(), scalar.reveal()).size(), 32);
  EXPECT_EQ(p256_raw_xy(PublicKey()).error().kind(), BoringCertError::Kind::Export);
}

}  // namespace
}  // namespace cert_utils
