#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace text {

// Two lower-case digits a byte, no separators.
std::string to_hex(std::span<const std::uint8_t> bytes);

// Takes digits of either case. The error names what is wrong and where.
std::expected<std::vector<std::uint8_t>, std::string> from_hex(std::string_view digits);

}  // namespace text
