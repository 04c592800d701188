#include "uuid/identifier.h"

#include "platform/random.h"
#include "text/bytes.h"
#include "text/number.h"

namespace uuid {
namespace {

constexpr std::string_view hyphenated = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx";
constexpr std::string_view simple = "xxxxxxxxxxxxxxxxxxxxxxxxxxxxxxxx";

// Puts the digits of the bytes in the places of the x.
std::string write(const Uuid& uuid, std::string_view layout) {
  constexpr std::string_view digits = "0123456789abcdef";
  std::string text(layout);
  std::size_t at = 0;
  for (std::uint8_t byte : uuid.bytes) {
    if (text[at] == '-') ++at;
    text[at++] = digits[byte >> 4];
    text[at++] = digits[byte & 15];
  }
  return text;
}

// Takes off what may stand around the hyphenated form.
std::string_view unwrap(std::string_view text) {
  constexpr std::string_view urn = "urn:uuid:";
  if (text.size() == hyphenated.size() + urn.size() && text.starts_with(urn)) {
    return text.substr(urn.size());
  }
  if (text.size() == hyphenated.size() + 2 && text.starts_with('{') && text.ends_with('}')) {
    return text.substr(1, hyphenated.size());
  }
  return text;
}

}  // namespace

std::string_view to_text(SyntaxError) { return "invalid UUID syntax"; }

Uuid Uuid::random() {
  Uuid uuid;
  platform::fill_random(uuid.bytes);
  uuid.bytes[6] = static_cast<std::uint8_t>((uuid.bytes[6] & 0x0f) | 0x40);
  uuid.bytes[8] = static_cast<std::uint8_t>((uuid.bytes[8] & 0x3f) | 0x80);
  return uuid;
}

std::string Uuid::to_text() const { return write(*this, hyphenated); }
std::string Uuid::to_simple_text() const { return write(*this, simple); }

std::expected<Uuid, SyntaxError> Uuid::from_text(std::string_view text) {
  auto failure = std::unexpected(SyntaxError::not_a_uuid);
  std::string_view digits = unwrap(text);
  bool has_hyphens = digits.size() == hyphenated.size();
  if (!has_hyphens && digits.size() != simple.size()) return failure;

  Uuid uuid;
  std::size_t at = 0;
  for (std::uint8_t& byte : uuid.bytes) {
    if (has_hyphens && hyphenated[at] == '-') {
      if (digits[at] != '-') return failure;
      ++at;
    }
    auto value = text::parse_natural(digits.substr(at, 2), 16);
    if (!value) return failure;
    byte = static_cast<std::uint8_t>(*value);
    at += 2;
  }
  return uuid;
}

}  // namespace uuid

std::size_t std::hash<uuid::Uuid>::operator()(const uuid::Uuid& uuid) const noexcept {
  return std::hash<std::string_view>()(text::characters_of(uuid.bytes));
}
