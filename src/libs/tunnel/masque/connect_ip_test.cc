/*
 * Tests the check of registration keys and the reading of the edge's location from response
 * headers, both without a connection.
 */
#include "masque/connect_ip.h"

#include <gtest/gtest.h>

namespace masque {
namespace {

TEST(RegistrationKeys, MustBeMadeForMasque) {
  // Each base64 character carries 6 bits, so 44 of them make 33 bytes and 43 make 32, just too
  // short. Wrong protocol and wrong length give the same error, told apart here only by the
  // number.
  auto verdict = [](std::size_t characters, settings::VaylTunnelProtocol protocol) {
    auto key = registration::TunnelClientPublicKey::from_text(std::string(characters, 'A')).value();
    auto valid =
        validate_registration_keys({.client_public_key = key, .key_tunnel_type = protocol});
    return valid ? "valid" : valid.error().to_debug();
  };
  EXPECT_EQ(verdict(44, settings::VaylTunnelProtocol::Masque), "valid");
  EXPECT_EQ(verdict(43, settings::VaylTunnelProtocol::Masque), "InvalidPublicKeyLength(32)");
  EXPECT_EQ(verdict(44, settings::VaylTunnelProtocol::Wireguard), "InvalidPublicKeyLength(33)");
}

TEST(ConnectResponse, TellsTheLocationOnlyByTwoTexts) {
  http::HeaderMap headers;
  headers.set("qz-vayl-colo", "sjc").value();
  EXPECT_FALSE(metal_info_from_headers(headers));
  headers.set("qz-vayl-metal", "88f123").value();
  EXPECT_TRUE(metal_info_from_headers(headers));
  // The header map accepts the byte 0xE9; it is the reading that refuses the value as text. The
  // other header is still good, so this one alone makes the result empty.
  headers.set("qz-vayl-colo", "sjc\xe9").value();
  EXPECT_FALSE(metal_info_from_headers(headers));
}

}  // namespace
}  // namespace masque
