/*
 * Reads, writes, classifies and orders IPv4 and IPv6 addresses. from_text() tries parse_v4() and
 * then parse_v6(), which itself calls parse_v4() for a dotted tail; to_text() chooses between
 * append_v4() and append_v6(). Both families share one array of 16 bytes, of which IPv4 fills the
 * first four and leaves the rest zero. Comparison and is_unspecified() go over the whole array and
 * count on those zeros.
 */
#include "ip/address.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <optional>

#include "text/bytes.h"
#include "text/number.h"

namespace ip {
namespace {

std::optional<std::array<std::uint8_t, 4>> parse_v4(std::string_view text) {
  std::array<std::uint8_t, 4> bytes;
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    // The last number takes the whole rest, so 1.2.3.4.5 fails on "4.5" and nothing may follow the
    // address.
    std::string_view digits = i < 3 ? text.substr(0, text.find('.')) : text;
    text.remove_prefix(std::min(digits.size() + 1, text.size()));
    auto number = text::parse_natural(digits);
    bool leading_zero = digits.size() > 1 && digits[0] == '0';
    if (!number || *number > 255 || leading_zero) return std::nullopt;
    bytes[i] = static_cast<std::uint8_t>(*number);
  }
  return bytes;
}

std::optional<std::array<std::uint8_t, 16>> parse_v6(std::string_view text) {
  std::array<std::uint8_t, 16> bytes{};
  std::size_t size = 0;
  std::optional<std::size_t> gap;  // where "::" stands
  if (text.starts_with("::")) {
    gap = 0;
    text.remove_prefix(2);
  }
  while (!text.empty()) {
    // parse_v4() must match all that is left, so a dotted tail ends the text. It needs four free
    // bytes, hence at most 12 taken.
    if (auto tail = parse_v4(text); tail && size <= 12) {
      std::ranges::copy(*tail, bytes.begin() + static_cast<std::ptrdiff_t>(size));
      size += tail->size();
      break;
    }
    std::string_view digits = text.substr(0, text.find(':'));
    auto group = text::parse_natural(digits, 16);
    // Four digits at most keep a group within 16 bits, and a ninth group is refused before it is
    // written past the array.
    if (!group || digits.size() > 4 || size == bytes.size()) return std::nullopt;
    bytes[size++] = static_cast<std::uint8_t>(*group >> 8);
    bytes[size++] = static_cast<std::uint8_t>(*group);
    text.remove_prefix(digits.size());
    if (text.empty()) break;
    text.remove_prefix(1);
    // A single colon needs a group after it; a second colon marks the gap, which may occur once.
    if (text.empty()) return std::nullopt;
    if (text[0] != ':') continue;
    if (gap) return std::nullopt;
    gap = size;
    text.remove_prefix(1);
  }
  // "::" stands for one group of zeros at least.
  if (gap.has_value() == (size == bytes.size())) return std::nullopt;
  // The groups after the gap move to the end, and zeros take their place: 1::2 is read as 00 01 00
  // 02 with the gap at 2 and a size of 4, and the rotation brings 00 02 into the last two bytes.
  if (gap) {
    auto after_gap = bytes.begin() + static_cast<std::ptrdiff_t>(*gap);
    std::rotate(after_gap, bytes.begin() + static_cast<std::ptrdiff_t>(size), bytes.end());
  }
  return bytes;
}

void append_v4(std::string& out, std::span<const std::uint8_t> bytes) {
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    if (i > 0) out += '.';
    out += std::to_string(bytes[i]);
  }
}

// As RFC 5952 has it: lower case, no leading zeros, "::" for the first of the longest runs of two
// or more groups of zeros.
void append_v6(std::string& out, std::span<const std::uint8_t> bytes) {
  std::array<unsigned, 8> groups;
  for (std::size_t i = 0; i < 8; ++i) groups[i] = bytes[2 * i] << 8 | bytes[2 * i + 1];

  // A gap of 8 means none. Runs must be longer than the best so far, which starts at 1: in
  // 2001:0:0:1:0:0:0:1 the run of 2 at group 1 gives way to the run of 3 at group 4.
  std::size_t gap = 8;
  std::size_t gap_size = 1;
  for (std::size_t i = 0; i < 8; ++i) {
    std::size_t end = i;
    while (end < 8 && groups[end] == 0) ++end;
    if (end - i > gap_size) {
      gap = i;
      gap_size = end - i;
    }
  }

  for (std::size_t i = 0; i < 8; ++i) {
    if (i == gap) {
      out += "::";
      i += gap_size - 1;
      continue;
    }
    // The "::" already ends in a colon, so the group right after it gets none.
    if (i > 0 && i != gap + gap_size) out += ':';
    char digits[4];
    out.append(digits, std::to_chars(digits, std::end(digits), groups[i], 16).ptr);
  }
}

}  // namespace

std::string_view to_text(SyntaxError error) {
  switch (error) {
    case SyntaxError::address:
      return "invalid IP address syntax";
    case SyntaxError::network:
      return "invalid IP network syntax";
    case SyntaxError::socket_address:
      return "invalid socket address syntax";
  }
  return "";
}

Address::Address(std::span<const std::uint8_t, 4> bytes) {
  std::ranges::copy(bytes, bytes_.begin());
}

Address::Address(std::span<const std::uint8_t, 16> bytes) : is_v6_(true) {
  std::ranges::copy(bytes, bytes_.begin());
}

// The span points into this address and must not outlive it.
std::span<const std::uint8_t> Address::bytes() const {
  return std::span(bytes_).first(is_v6_ ? 16 : 4);
}

bool Address::is_unspecified() const {
  return std::ranges::all_of(bytes_, [](std::uint8_t byte) { return byte == 0; });
}

bool Address::is_loopback() const {
  return is_v6_ ? *this == Address(0, 0, 0, 0, 0, 0, 0, 1) : bytes_[0] == 127;
}

bool Address::is_private() const {
  if (is_v6_) return (bytes_[0] & 0xfe) == 0xfc;
  return bytes_[0] == 10 || (bytes_[0] == 172 && (bytes_[1] & 0xf0) == 16) ||
         (bytes_[0] == 192 && bytes_[1] == 168);
}

bool Address::is_link_local() const {
  if (is_v6_) return bytes_[0] == 0xfe && (bytes_[1] & 0xc0) == 0x80;
  return bytes_[0] == 169 && bytes_[1] == 254;
}

bool Address::is_multicast() const { return is_v6_ ? bytes_[0] == 0xff : bytes_[0] >> 4 == 14; }

// false sorts before true, which puts IPv4 first; within a family, bytes in network order compare
// as the whole number would.
std::strong_ordering Address::operator<=>(const Address& other) const {
  if (is_v6_ != other.is_v6_) return is_v6_ <=> other.is_v6_;
  return std::memcmp(bytes_.data(), other.bytes_.data(), bytes_.size()) <=> 0;
}

std::string Address::to_text() const {
  std::string text;
  // An IPv6 address that begins with these bytes is written with a dotted tail, and from_text()
  // reads that back as IPv6.
  constexpr std::array<std::uint8_t, 12> mapped = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff};
  if (!is_v6_) {
    append_v4(text, bytes());
  } else if (std::ranges::equal(bytes().first(12), mapped)) {
    text = "::ffff:";
    append_v4(text, bytes().last(4));
  } else {
    append_v6(text, bytes());
  }
  return text;
}

std::expected<Address, SyntaxError> Address::from_text(std::string_view text) {
  if (auto bytes = parse_v4(text)) return Address(*bytes);
  if (auto bytes = parse_v6(text)) return Address(*bytes);
  return std::unexpected(SyntaxError::address);
}

}  // namespace ip

// Equal addresses have equal bytes and so hash alike; for IPv4 just the four bytes in use count.
std::size_t std::hash<ip::Address>::operator()(const ip::Address& address) const noexcept {
  auto bytes = address.bytes();
  return std::hash<std::string_view>()(text::characters_of(bytes));
}
