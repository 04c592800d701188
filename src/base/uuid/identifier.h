#pragma once

// Not named uuid.h: headers of the Mac include their own <uuid/uuid.h> and would find this one.

#include <array>
#include <compare>
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

namespace uuid {

enum class SyntaxError : std::uint8_t { not_a_uuid };
std::string_view to_text(SyntaxError error);

struct Uuid {
  std::array<std::uint8_t, 16> bytes{};  // all zero: the nil UUID

  static Uuid random();  // version 4

  std::string to_text() const;         // 8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77
  std::string to_simple_text() const;  // the same without hyphens
  // Takes either case, with or without hyphens; with them also in braces or after "urn:uuid:".
  static std::expected<Uuid, SyntaxError> from_text(std::string_view text);
  static constexpr std::string_view expectation = "a formatted UUID string";  // for readers

  constexpr auto operator<=>(const Uuid&) const = default;
};

}  // namespace uuid

template <>
struct std::hash<uuid::Uuid> {
  std::size_t operator()(const uuid::Uuid& uuid) const noexcept;
};
