#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "secret/secret.h"
#include "text/base64.h"

// Texts that are known to be Base64 of the standard alphabet, with or without their padding. They
// are kept as they came.
namespace secret {

struct Base64ConversionError {
  text::Base64Error cause;

  std::string to_text() const;  // "Failed to decode the base64 string: ..."
  bool operator==(const Base64ConversionError&) const = default;
};

class Base64String {
 public:
  Base64String() = default;
  static std::expected<Base64String, Base64ConversionError> from_text(std::string_view text);

  const std::string& to_text() const { return text_; }
  std::string to_debug() const;

  std::vector<std::uint8_t> as_bytes() const;
  std::string as_hex() const;

  auto operator<=>(const Base64String&) const = default;

 private:
  std::string text_;
};

// The same for keys: wiped when it goes, hidden in logs.
class SecretBase64String {
 public:
  SecretBase64String() = default;
  static std::expected<SecretBase64String, Base64ConversionError> from_text(std::string_view text);

  std::string_view reveal() const { return text_.reveal(); }
  std::string to_debug() const { return text_.to_debug(); }

  secret::Bytes as_bytes() const;
  secret::Text as_hex() const;

  bool operator==(const SecretBase64String&) const = default;

 private:
  secret::Text text_;
};

}  // namespace secret
