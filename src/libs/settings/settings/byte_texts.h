#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "ip/socket_address.h"
#include "record/record.h"

// Short texts as clients send them and old settings files hold them: bytes in a buffer of fixed
// size. Bytes that are no UTF-8 are replaced when they become a text.
namespace settings {

struct GatewayID {
  static constexpr std::size_t capacity = 64;
  std::string bytes;

  static std::expected<GatewayID, std::string> of(std::string_view id);
  std::optional<std::string> id() const;  // none when it is empty, which clears the setting

  static const record::Type& record_type();
  bool operator==(const GatewayID&) const = default;
};

struct CustomEndpoint {
  static constexpr std::size_t capacity = 54;
  std::string bytes;

  static CustomEndpoint of(const ip::SocketAddress& endpoint);
  std::optional<ip::SocketAddress> as_sockaddr() const;  // none when the text is no address

  static const record::Type& record_type();
  bool operator==(const CustomEndpoint&) const = default;
};

struct TrustedSSID {
  std::uint8_t len = 0;
  std::array<std::uint8_t, 32> ssid = {};  // the name and zeros
  RECORD(TrustedSSID);

  static std::expected<TrustedSSID, std::string> of(std::string_view name);
  std::expected<std::string, std::string> name() const;
};

}  // namespace settings
