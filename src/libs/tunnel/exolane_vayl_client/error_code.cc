/*
 * Reads the reason for which the edge refuses or ends a tunnel, from a header's value or from a
 * QUIC error code. Both readers give the same ErrorCode, or a ParseError that keeps what was not
 * understood for its text.
 */
#include "exolane_vayl_client/error_code.h"

#include <algorithm>
#include <charconv>

namespace exolane_vayl_client {

std::string_view to_text(ErrorCode) { return "vnet-rejected"; }

std::string ParseError::to_text() const {
  if (kind == NotText) return "VAYL error header is not valid text";
  if (kind == UnknownToken) return "unknown VAYL error token: " + token;
  // 16 hexadecimal digits hold any 64-bit code. to_chars() writes no terminating zero, hence the
  // string is made from two pointers.
  char digits[16];
  char* end = std::to_chars(digits, std::end(digits), code, 16).ptr;
  return "unknown VAYL transport error code: 0x" + std::string(digits, end);
}

std::expected<ErrorCode, ParseError> error_code_from_header_value(std::string_view bytes) {
  // An empty value passes here and ends as an UnknownToken.
  if (!std::ranges::all_of(bytes, [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); }))
    return std::unexpected(ParseError{ParseError::NotText});
  if (bytes == to_text(ErrorCode::VnetRejected)) return ErrorCode::VnetRejected;
  return std::unexpected(ParseError{ParseError::UnknownToken, std::string(bytes)});
}

std::expected<ErrorCode, ParseError> error_code_from_transport_code(std::uint64_t code) {
  if (code == 0x56594c01) return ErrorCode::VnetRejected;
  return std::unexpected(ParseError{.kind = ParseError::UnknownTransportCode, .code = code});
}

}  // namespace exolane_vayl_client
