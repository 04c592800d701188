/*
 * Checks that each tunnel protocol gets keys of its own type and length, that keys keep the exact
 * text they were read from, and that a stored pair of key type and tunnel type must be complete.
 * Real key pairs are generated, so the sizes come from the generators and not from samples.
 */
#include "registration/tunnel_keys.h"

#include <gtest/gtest.h>

#include "record/describe.h"
#include "record/outcome.h"

namespace registration {
namespace {

using settings::VaylTunnelProtocol;

TEST(RegistrationTunnelKeys, GeneratesKeysForItsTunnel) {
  auto x25519 =
      RegistrationTunnelKeys::for_protocol(VaylTunnelProtocol::Wireguard).generate_keypair();
  ASSERT_TRUE(x25519);
  // 32 bytes make eleven groups of three, the last one padded, and each group takes four
  // characters: 11 * 4 = 44.
  EXPECT_EQ(x25519->public_key.to_text().size(), 44u);
  EXPECT_EQ(x25519->secret_key.as_bytes().reveal().size(), 32u);
  EXPECT_TRUE(x25519->public_key.key_length_matches_protocol(VaylTunnelProtocol::Wireguard));
  EXPECT_FALSE(x25519->public_key.key_length_matches_protocol(VaylTunnelProtocol::Masque));

  auto p256 = RegistrationTunnelKeys::for_protocol(VaylTunnelProtocol::Masque).generate_keypair();
  // The tunnel type is left at its default, MASQUE. A second pair of the same type shows that keys
  // are not repeated.
  auto other = RegistrationTunnelKeys{TunnelKeyType::NistP256}.generate_keypair();
  ASSERT_TRUE(p256 && other);
  // An uncompressed P-256 point has 65 bytes, and its DER wrapping adds 26.
  EXPECT_EQ(p256->public_key.as_bytes().size(), 91u);
  EXPECT_FALSE(p256->public_key.key_length_matches_protocol(VaylTunnelProtocol::Wireguard));
  EXPECT_TRUE(p256->public_key.key_length_matches_protocol(VaylTunnelProtocol::Masque));
  EXPECT_NE(p256->public_key, other->public_key);
  EXPECT_NE(p256->secret_key, other->secret_key);
}

TEST(TunnelClientKeys, KeepTheirText) {
  auto key = TunnelClientPublicKey::from_text("YWI");  // without its padding
  ASSERT_TRUE(key);
  EXPECT_EQ(key->as_hex(), "6162");
  EXPECT_EQ(record::to_json(*key), R"("YWI")");
  EXPECT_EQ(key->to_debug(), R"(TunnelClientPublicKey(Base64String("YWI")))");
  EXPECT_EQ(TunnelClientSecretKey::from_text("YWI")->to_debug(),
            R"(TunnelClientSecretKey("<REDACTED>"))");
  // `-` and `_` belong to the URL-safe alphabet, which is refused. The lone `Y` below carries six
  // bits, too few for a byte.
  EXPECT_FALSE(TunnelClientPublicKey::from_text("-_=="));
  EXPECT_FALSE(TunnelClientSecretKey::from_text("Y"));
}

TEST(RegistrationTunnelKeys, NeedBothMembers) {
  using record::rewritten;
  std::string_view text = R"({"key_type":"curve25519","tunnel_type":"wireguard"})";
  EXPECT_EQ(rewritten<RegistrationTunnelKeys>(text), text);
  // The column is that of the closing brace, where the missing field becomes certain. For the
  // unknown variant below it is the end of the value.
  EXPECT_EQ(rewritten<RegistrationTunnelKeys>("{}"), "missing field `key_type` at line 1 column 2");
  EXPECT_EQ(rewritten<RegistrationTunnelKeys>(R"({"key_type":"curve25519"})"),
            "missing field `tunnel_type` at line 1 column 25");
  EXPECT_EQ(rewritten<RegistrationTunnelKeys>(R"({"key_type":"ed25519","tunnel_type":"masque"})"),
            "unknown variant `ed25519`, expected `curve25519` or `secp256r1` at line 1 column 21");
}

}  // namespace
}  // namespace registration
