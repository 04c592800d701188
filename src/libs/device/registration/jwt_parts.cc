/*
 * Splits a token at its last two dots and decodes the parts before them from base64url into JSON.
 * The text after the last dot is left undecoded, and the first part that fails gives the error.
 */
#include "registration/jwt_parts.h"

#include "error/try.h"
#include "text/base64.h"
#include "text/bytes.h"

namespace registration {
namespace {

std::expected<json::Value, std::string> decode_part(std::string_view text) {
  auto bytes = text::from_base64(text, text::Base64::url);
  if (!bytes) return std::unexpected(std::string(text::to_text(bytes.error())));
  auto value = json::Value::parse(text::characters_of(*bytes));
  if (!value) return std::unexpected(value.error().to_text());
  return *std::move(value);
}

}  // namespace

// The parts stand between the last two dots and around them.
std::expected<JwtParts, std::string> JwtParts::of(std::string_view token) {
  std::size_t signature = token.rfind('.');
  // For "a.b.c" signature is 3 and payload is 1, so the header is "a" and the claims are the 3 - 1
  // - 1 = 1 character from position 2. Without any dot both are npos.
  std::size_t payload = token.substr(0, signature).rfind('.');
  if (signature == token.npos || payload == token.npos)
    return std::unexpected("the token does not have three parts");
  auto header = TRY(decode_part(token.substr(0, payload)));
  auto claims = TRY(decode_part(token.substr(payload + 1, signature - payload - 1)));
  return JwtParts{std::move(header), std::move(claims)};
}

}  // namespace registration
