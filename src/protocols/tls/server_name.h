#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "ip/address.h"

namespace tls {

struct InvalidServerName {
  std::string_view to_text() const { return "neither a host name nor an IP address"; }
};

// Whom a client wants to speak to, as the server's certificate must say.
class ServerName {
 public:
  // A host name, perhaps with a dot at its end, or an address without brackets.
  static std::expected<ServerName, InvalidServerName> from_text(std::string_view text);

  const std::string& to_text() const { return text_; }
  const std::optional<ip::Address>& address() const { return address_; }

  auto operator<=>(const ServerName&) const = default;

 private:
  explicit ServerName(std::string_view text) : text_(text) {}

  std::string text_;
  std::optional<ip::Address> address_;
};

}  // namespace tls
