/*
 * Appends numbers and strings as text to a string of the caller. Both real overloads share one
 * template, so a float gets the shortest digits that identify a float, not those of the double it
 * would convert to. The standard library supplies digits and exponent, and the code here places
 * the point.
 */
#include "json/text.h"

#include <charconv>
#include <cmath>

#include "json/utf8.h"

namespace json {
namespace {

template <class Real>
void append_shortest(std::string& out, Real value) {
  if (std::isnan(value)) {
    out += "NaN";
    return;
  }
  // signbit also sees the sign of -0.0, which a comparison with zero would miss.
  if (std::signbit(value)) out += '-';
  value = std::abs(value);
  if (std::isinf(value)) {
    out += "inf";
    return;
  }

  // "d.ddde-XX": the digits, and the power of ten of the first.
  char buffer[32];
  auto [end, error] =
      std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::scientific);
  std::string_view text(buffer, static_cast<std::size_t>(end - buffer));
  std::size_t e = text.find('e');
  int power = 0;
  // from_chars refuses a leading plus, so it is skipped; a minus is read along.
  std::from_chars(buffer + e + (text[e + 1] == '+' ? 2 : 1), end, power);
  std::string digits(1, text[0]);
  if (e > 1) digits += text.substr(2, e - 2);

  int count = static_cast<int>(digits.size());
  if (power >= 16 || power < -5) {
    if (count > 1) digits.insert(1, ".");
    out += digits + "e" + std::to_string(power);
  } else if (power < 0) {
    out += "0.";
    // 1.5e-3 has the digits 15 and the power -3: two zeros follow the point, which gives 0.0015.
    out.append(static_cast<std::size_t>(-power) - 1, '0') += digits;
  } else if (count <= power + 1) {
    // 1e2 has one digit and is filled up to 100. The added .0 makes it read back as a real, not an
    // integer.
    digits.resize(static_cast<std::size_t>(power) + 1, '0');
    out += digits + ".0";
  } else {
    // 12.5 has the digits 125 and the power 1, so the point goes in at index 2.
    out += digits.insert(static_cast<std::size_t>(power) + 1, ".");
  }
}

void append_escaped(std::string& out, char c) {
  switch (c) {
    case '"':
      out += "\\\"";
      return;
    case '\\':
      out += "\\\\";
      return;
    case '\b':
      out += "\\b";
      return;
    case '\f':
      out += "\\f";
      return;
    case '\n':
      out += "\\n";
      return;
    case '\r':
      out += "\\r";
      return;
    case '\t':
      out += "\\t";
      return;
    default:
      break;
  }
  constexpr std::string_view hex = "0123456789abcdef";
  auto code = static_cast<unsigned char>(c);
  out += "\\u00";
  out += hex[code >> 4];
  out += hex[code & 15];
}

}  // namespace

void append_real(std::string& out, double value) { append_shortest(out, value); }
void append_real(std::string& out, float value) { append_shortest(out, value); }

void append_quoted(std::string& out, std::string_view text) {
  out += '"';
  const char* end = text.data() + text.size();
  const char* written = text.data();  // everything before it is in `out`
  for (const char* at = written; at != end;) {
    auto c = static_cast<unsigned char>(*at);
    if (c >= 0x20 && c < 0x80 && c != '"' && c != '\\') {
      ++at;
    } else if (std::size_t length = c < 0x80 ? 0 : utf8_length(at, end)) {
      at += length;
    } else {
      // Copies the stretch of unchanged bytes before this one in a single step.
      out.append(written, at);
      if (c < 0x80) {
        append_escaped(out, *at);
      } else {
        out += "\uFFFD";
      }
      // Skips just one byte, so a valid character right after a broken one is still found.
      written = ++at;
    }
  }
  out.append(written, end);
  out += '"';
}

}  // namespace json
