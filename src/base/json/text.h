#pragma once

#include <string>
#include <string_view>

namespace json {

// The shortest decimal text that reads back to the same number: 1.0, 0.1, 1e16, 1e-7, NaN, inf.
void append_real(std::string& out, double value);
void append_real(std::string& out, float value);

// A text in double quotes, with `"`, `\` and control characters escaped.
void append_quoted(std::string& out, std::string_view text);

}  // namespace json
