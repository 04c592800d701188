#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "secret/secret.h"

// Binary content as text between a line that begins it and one that ends it (RFC 7468).
namespace cert_utils {

std::string der_to_pem(std::string_view label, std::span<const std::uint8_t> der);

struct PemSection {
  std::string_view label;   // CERTIFICATE, PRIVATE KEY
  std::string_view base64;  // the lines between the two

  std::expected<secret::Bytes, std::string> decode() const;
};

// The sections of a text one after the other, whatever stands between them. The text stays the
// caller's.
class PemReader {
 public:
  explicit PemReader(std::string_view text) : rest_(text) {}

  // Nothing when there are no more. After a section without an end, reading can go on.
  std::optional<std::expected<PemSection, std::string>> next();

 private:
  std::string_view rest_;
};

}  // namespace cert_utils
