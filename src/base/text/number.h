#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace text {

// The number that `digits` and nothing else spell: no sign, no blanks, no base prefix.
std::optional<std::uint64_t> parse_natural(std::string_view digits, int base = 10);

// Appends the shortest text that reads back as the same value and shows that it is no integer: 1.0,
// 0.1, 1e16, 1.5e300. Finite values are JSON numbers; the others become NaN, inf and -inf.
void append_real(std::string& out, double value);
void append_real(std::string& out, float value);

// The shortest text for people, without an exponent or a needless fraction: 1, 0.1, NaN.
std::string plain_number(double value);

}  // namespace text
