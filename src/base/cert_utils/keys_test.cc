/*
 * Checks keys against each other rather than against stored samples, since each run generates new
 * ones. A key goes through DER, PEM and secret bytes and must come back equal; foreign keys and
 * junk must fail with the right kind of error. For the tunnel generators, the public half is
 * derived again from the private one and compared.
 */
#include "cert_utils/keys.h"

#include <gtest/gtest.h>
#include <openssl/bn.h>
#include <openssl/curve25519.h>
#include <openssl/ec_key.h>
#include <openssl/mem.h>
#include <openssl/nid.h>
#include <openssl/rsa.h>

#include "cert_utils/pem.h"
#include "cert_utils/tunnel_keygen.h"

using namespace cert_utils;
using Kind = BoringCertError::Kind;

TEST(Keys, GoThroughTheirWrittenForms) {
  KeyPair pair = *KeyPair::generate();
  PublicKey key = *pair.public_key();
  secret::Bytes der = *pair.private_key_contents();
  EXPECT_EQ(*PrivateKey(der).public_key(), key);
  EXPECT_EQ(*KeyPair::from_der(der.reveal())->public_key(), key);
  EXPECT_EQ(*PublicKey::from_der(key.as_der()), key);
  EXPECT_EQ(*PublicKey::from_pem(key.to_text()), key);
  // A second key must differ, or the equalities above would also hold for a generator that returns
  // one fixed key.
  EXPECT_NE(*KeyPair::generate()->public_key(), key);
}

TEST(Keys, OfOtherKindsAreNoTunnelKeys) {
  auto der_of = [](bssl::UniquePtr<EVP_PKEY> key) {
    std::uint8_t* der = nullptr;
    // Given a null pointer, i2d_PrivateKey allocates the buffer itself. `owned` frees it on
    // return, after the vector has copied the bytes.
    int size = i2d_PrivateKey(key.get(), &der);
    bssl::UniquePtr<std::uint8_t> owned(der);
    return std::vector(der, der + size);
  };
  bssl::UniquePtr<EVP_PKEY> p384(EVP_PKEY_new()), rsa(EVP_PKEY_new());
  bssl::UniquePtr<EC_KEY> ec(EC_KEY_new_by_curve_name(NID_secp384r1));
  ASSERT_TRUE(EC_KEY_generate_key(ec.get()) && EVP_PKEY_set1_EC_KEY(p384.get(), ec.get()));
  bssl::UniquePtr<RSA> modulus(RSA_new());
  bssl::UniquePtr<BIGNUM> exponent(BN_new());
  ASSERT_TRUE(BN_set_word(exponent.get(), RSA_F4) &&
              RSA_generate_key_ex(modulus.get(), 2048, exponent.get(), nullptr) &&
              EVP_PKEY_set1_RSA(rsa.get(), modulus.get()));

  auto rsa_der = der_of(std::move(rsa));
  // Deriving a public key works for RSA as well; it is KeyPair that insists on the kind and the
  // curve.
  EXPECT_TRUE(PrivateKey(secret::Bytes(rsa_der)).public_key());
  EXPECT_EQ(KeyPair::from_der(rsa_der).error().kind(), Kind::InvalidKeyType);
  // An EC key passes the check of the kind and fails at that of the curve.
  EXPECT_EQ(KeyPair::from_der(der_of(std::move(p384))).error().kind(), Kind::InvalidCurveInDER);
}

TEST(Keys, SayWhyTheyDoNotRead) {
  std::vector<std::uint8_t> junk(10, 7);
  EXPECT_EQ(KeyPair::from_der(junk).error().kind(), Kind::InvalidDER);
  EXPECT_EQ(PublicKey::from_pem("none").error().kind(), Kind::InvalidPEM);
  EXPECT_EQ(PrivateKey(secret::Bytes(junk)).public_key().error().kind(), Kind::Export);

  // The PEM around the junk is well formed, so reading gets as far as the DER.
  auto error = PublicKey::from_pem(der_to_pem("PUBLIC KEY", junk)).error();
  EXPECT_EQ(error.to_text(), "DER contents were invalid");
  EXPECT_TRUE(error.to_debug().starts_with("InvalidDER(error:")) << error.to_debug();
}

TEST(TunnelKeys, AreAPair) {
  auto masque = generate_nistp256_keypair();
  EXPECT_EQ(PrivateKey(masque->private_key).public_key()->as_der(), masque->public_key);

  // The base point of X25519 is 9 in little-endian, hence a first byte of 9 and 31 zeros.
  // Multiplying it by the private key gives the public key.
  constexpr std::uint8_t base_point[32] = {9};
  TunnelKeyPair wireguard = generate_curve25519_keypair();
  ASSERT_EQ(wireguard.private_key.reveal().size(), 32);
  std::vector<std::uint8_t> expected(32);
  ASSERT_TRUE(X25519(expected.data(), wireguard.private_key.reveal().data(), base_point));
  EXPECT_EQ(wireguard.public_key, expected);
  EXPECT_NE(generate_curve25519_keypair().public_key, expected);
}
