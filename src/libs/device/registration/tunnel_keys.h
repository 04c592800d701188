#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cert_utils/error.h"
#include "record/record.h"
#include "secret/base64_string.h"
#include "settings/tunnel.h"

// The device's keys for the tunnel.
namespace registration {

// The keys are kept as the Base64 text that they came as: with or without its padding.
class TunnelClientPublicKey {
 public:
  TunnelClientPublicKey() = default;
  explicit TunnelClientPublicKey(secret::Base64String text) : text_(std::move(text)) {}
  static std::expected<TunnelClientPublicKey, secret::Base64ConversionError> from_text(
      std::string_view text);

  const std::string& to_text() const { return text_.to_text(); }
  std::string to_debug() const;

  std::vector<std::uint8_t> as_bytes() const { return text_.as_bytes(); }
  std::string as_hex() const { return text_.as_hex(); }
  // WireGuard takes the 32 bytes of an X25519 key, MASQUE the longer ones in DER.
  bool key_length_matches_protocol(settings::VaylTunnelProtocol protocol) const;

  bool operator==(const TunnelClientPublicKey&) const = default;

 private:
  secret::Base64String text_;
};

class TunnelClientSecretKey {
 public:
  TunnelClientSecretKey() = default;
  explicit TunnelClientSecretKey(secret::SecretBase64String text) : text_(std::move(text)) {}
  static std::expected<TunnelClientSecretKey, secret::Base64ConversionError> from_text(
      std::string_view text);

  std::string_view reveal() const { return text_.reveal(); }
  std::string to_debug() const { return R"(TunnelClientSecretKey("<REDACTED>"))"; }

  secret::Bytes as_bytes() const { return text_.as_bytes(); }

  bool operator==(const TunnelClientSecretKey&) const = default;

 private:
  secret::SecretBase64String text_;
};

struct TunnelClientKeys {
  TunnelClientPublicKey public_key;
  TunnelClientSecretKey secret_key;
  RECORD(TunnelClientKeys);
};

// Written as an optional list, which is not set if there are none.
struct TunnelClientKeyList : std::vector<TunnelClientKeys> {
  using Form = std::optional<std::vector<TunnelClientKeys>>;
  using vector::vector;

  Form to_form() const { return empty() ? Form() : Form(*this); }
  static TunnelClientKeyList from_form(const Form& form) {
    TunnelClientKeyList keys;
    if (form) keys.assign(form->begin(), form->end());
    return keys;
  }
};

enum class TunnelKeyType : std::uint8_t { Curve25519, NistP256 };
ENUMERATION(TunnelKeyType);

// The tunnel protocol for which a registration was made.
struct RegistrationTunnelKeys {
  TunnelKeyType key_type = TunnelKeyType::NistP256;
  settings::VaylTunnelProtocol tunnel_type = settings::VaylTunnelProtocol::Masque;
  RECORD(RegistrationTunnelKeys);

  // The type of keys that the settings' tunnel protocol needs.
  static RegistrationTunnelKeys for_protocol(settings::VaylTunnelProtocol protocol);

  // Generates new keys of a type.
  std::expected<TunnelClientKeys, cert_utils::BoringCertError> generate_keypair() const;
};

}  // namespace registration
