/*
 * Turns bytes into hexadecimal digits and back, high half first; reading stops at the first bad
 * digit and yields an error instead of bytes.
 */
#include "text/hex.h"

namespace text {
namespace {

int value_of(char digit) {
  if (digit >= '0' && digit <= '9') return digit - '0';
  if (digit >= 'a' && digit <= 'f') return digit - 'a' + 10;
  if (digit >= 'A' && digit <= 'F') return digit - 'A' + 10;
  return -1;
}

}  // namespace

std::string to_hex(std::span<const std::uint8_t> bytes) {
  constexpr char digits[] = "0123456789abcdef";
  std::string text;
  text.reserve(bytes.size() * 2);
  for (std::uint8_t byte : bytes) {
    text += digits[byte >> 4];
    text += digits[byte & 15];
  }
  return text;
}

std::expected<std::vector<std::uint8_t>, std::string> from_hex(std::string_view digits) {
  // Checked first, since three digits would make one byte and the third would index past it.
  if (digits.size() % 2 != 0) return std::unexpected("Odd number of digits");
  std::vector<std::uint8_t> bytes(digits.size() / 2);
  for (std::size_t i = 0; i < digits.size(); ++i) {
    int value = value_of(digits[i]);
    if (value < 0) {
      return std::unexpected("Invalid character '" + std::string(1, digits[i]) + "' at position " +
                             std::to_string(i));
    }
    // Each byte starts at zero and takes two digits: for "a7" it is 0x0a, then 0x0a << 4 | 7 =
    // 0xa7.
    bytes[i / 2] = static_cast<std::uint8_t>(bytes[i / 2] << 4 | value);
  }
  return bytes;
}

}  // namespace text
