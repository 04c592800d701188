// Why the edge has refused or ended a tunnel.

#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

namespace exolane_vayl_client {

inline constexpr std::string_view error_header = "qz-vayl-error";

enum class ErrorCode : std::uint8_t { VnetRejected };
std::string_view to_text(ErrorCode code);

struct ParseError {
  enum Kind : std::uint8_t { NotText, UnknownToken, UnknownTransportCode } kind;
  std::string token = {};
  std::uint64_t code = 0;

  std::string to_text() const;
};

std::expected<ErrorCode, ParseError> error_code_from_header_value(std::string_view bytes);
// From the application error code with which the edge closes a QUIC connection.
std::expected<ErrorCode, ParseError> error_code_from_transport_code(std::uint64_t code);

}  // namespace exolane_vayl_client
