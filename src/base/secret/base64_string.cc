/*
 * Checks a text once, by decoding it and dropping the bytes, then keeps the text and decodes it
 * again whenever bytes or hex are wanted.
 */
#include "secret/base64_string.h"

#include "secret/base64.h"
#include "text/hex.h"
#include "text/quote.h"

namespace secret {
namespace {

// Shared by the checks and by as_bytes, which calls value() on the result: a stricter form there
// would throw for texts already accepted.
constexpr auto form = text::Base64::optional_padding;

}  // namespace

std::string Base64ConversionError::to_text() const {
  return "Failed to decode the base64 string: " + std::string(text::to_text(cause));
}

std::expected<Base64String, Base64ConversionError> Base64String::from_text(std::string_view text) {
  if (auto bytes = text::from_base64(text, form); !bytes)
    return std::unexpected(Base64ConversionError{bytes.error()});
  Base64String checked;
  checked.text_ = text;
  return checked;
}

std::string Base64String::to_debug() const { return "Base64String(" + text::quoted(text_) + ")"; }
std::vector<std::uint8_t> Base64String::as_bytes() const {
  // A default Base64String holds the empty text, which decodes to no bytes.
  return text::from_base64(text_, form).value();
}
std::string Base64String::as_hex() const { return text::to_hex(as_bytes()); }

std::expected<SecretBase64String, Base64ConversionError> SecretBase64String::from_text(
    std::string_view text) {
  SecretBase64String checked;
  // Stored before it is checked, because secret::from_base64 takes a Text; on failure it goes away
  // with `checked`.
  checked.text_ = secret::Text(text);
  if (auto bytes = secret::from_base64(checked.text_, form); !bytes)
    return std::unexpected(Base64ConversionError{bytes.error()});
  return checked;
}

secret::Bytes SecretBase64String::as_bytes() const {
  return secret::from_base64(text_, form).value();
}

secret::Text SecretBase64String::as_hex() const {
  std::string hex = text::to_hex(as_bytes().reveal());
  return secret::Text::take(hex);
}

}  // namespace secret
