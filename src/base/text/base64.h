#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace text {

enum class Base64 : std::uint8_t {
  standard,          // "+" and "/", padded with "="
  optional_padding,  // the same; reads texts without their padding too
  url,               // "-" and "_", never padded
};

enum class Base64Error : std::uint8_t { invalid_character, invalid_padding, truncated, stray_bits };
std::string_view to_text(Base64Error error);

std::string to_base64(std::span<const std::uint8_t> bytes, Base64 form = Base64::standard);
std::expected<std::vector<std::uint8_t>, Base64Error> from_base64(std::string_view text,
                                                                  Base64 form = Base64::standard);

// The same into memory of the caller, for keys that may leave no copy behind. Both return how much
// they wrote: at most the size that the functions below give.
std::size_t encode_base64(std::span<const std::uint8_t> bytes, Base64 form, std::span<char> out);
std::expected<std::size_t, Base64Error> decode_base64(std::string_view text, Base64 form,
                                                      std::span<std::uint8_t> out);
constexpr std::size_t encoded_size(std::size_t bytes) { return (bytes + 2) / 3 * 4; }
constexpr std::size_t decoded_size(std::size_t characters) { return (characters + 3) / 4 * 3; }

}  // namespace text
