#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "ip/socket_address.h"
#include "record/record.h"

// Networks that an organisation manages. The device recognises one by a TLS server that only
// answers there.
namespace managed_networks {

// The SHA-256 digest of a certificate, as administrators entered it: one of another length than 32
// bytes matches no certificate.
struct Fingerprint {
  std::vector<std::uint8_t> bytes;

  std::string to_text() const;  // lower-case hexadecimal
  static std::expected<Fingerprint, std::string> from_text(std::string_view text);
  std::string to_debug() const;
  bool operator==(const Fingerprint&) const = default;
};

struct Tls {
  std::string tls_sockaddr;  // address and port of the server
  // Without a fingerprint, the system must trust the server's certificate.
  std::optional<Fingerprint> sha256;
  RECORD(Tls);
};
struct Unknown {};  // a check that this client does not know or cannot read

struct AlternateNetworkCheck : std::variant<Tls, Unknown> {
  using variant::variant;

  // Empty when the check has no server, or when the server is given by name.
  std::optional<ip::SocketAddress> get_ip_socket() const;
  // Why the check can never succeed, if it was entered wrongly.
  std::optional<std::string_view> fault() const;

  UNION(AlternateNetworkCheck);
};

struct AlternateNetwork {
  std::string name;
  AlternateNetworkCheck check = Unknown();
  RECORD(AlternateNetwork);
};

}  // namespace managed_networks
