#pragma once

#include <string>

namespace text {

// Appends the shortest text that reads back as the same value and shows that it is no integer: 1.0,
// 0.1, 1e16, 1.5e300. Finite values are JSON numbers; the others become NaN, inf and -inf.
void append_real(std::string& out, double value);
void append_real(std::string& out, float value);

// The shortest text for people, without an exponent or a needless fraction: 1, 0.1, NaN.
std::string plain_number(double value);

}  // namespace text
