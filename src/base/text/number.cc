/*
 * Turns real numbers into text, and text into natural numbers. Both real forms first deal with NaN
 * and the infinities, then let `Decimal` split the output of std::to_chars into digits and the
 * position of the point, and lay these out themselves. They share `append_plain`; only
 * `append_real` can switch to an exponent.
 */
#include "text/number.h"

#include <charconv>
#include <cmath>

namespace text {
namespace {

// The value is 0.DIGITS * 10^point, with as few digits as tell it from every other value.
struct Decimal {
  // `value` must be finite, and stays a float if it is one, so that its digits are the shortest
  // for that type. 12.345 is printed as 1.2345e+01, which gives the digits 12345 and, after the
  // final increment, point 2.
  explicit Decimal(auto value) {
    char text[32];
    char* end = std::to_chars(text, std::end(text), value, std::chars_format::scientific).ptr;
    for (const char* at = text; at < end; ++at) {
      if (*at == '-') negative = true;
      if (*at >= '0' && *at <= '9') digits[count++] = *at;
      if (*at != 'e') continue;
      // std::from_chars takes a minus but no plus, so a plus is stepped over.
      std::from_chars(at + (at[1] == '+' ? 2 : 1), end, point);
      break;
    }
    ++point;
  }

  std::string_view all() const { return {digits, static_cast<std::size_t>(count)}; }

  char digits[20];
  int count = 0;
  int point = 0;
  bool negative = false;
};

// Without a fraction when there is none.
void append_plain(std::string& out, const Decimal& number) {
  // The digits 12345 with point 2 give 12.345; the digit 1 gives 0.00001 with point -4 and 100
  // with point 3.
  std::string_view digits = number.all();
  if (number.point <= 0) {
    out += "0.";
    out.append(static_cast<std::size_t>(-number.point), '0');
    out += digits;
  } else if (number.point >= number.count) {
    out += digits;
    out.append(static_cast<std::size_t>(number.point - number.count), '0');
  } else {
    auto whole = static_cast<std::size_t>(number.point);
    out += digits.substr(0, whole);
    out += '.';
    out += digits.substr(whole);
  }
}

bool append_special(std::string& out, double value) {
  if (std::isfinite(value)) return false;
  out += std::isnan(value) ? "NaN" : value < 0 ? "-inf" : "inf";
  return true;
}

void append(std::string& out, auto value) {
  constexpr int most_leading_zeros = 4;
  constexpr int most_whole_digits = 16;
  if (append_special(out, value)) return;
  Decimal number(value);
  if (number.negative) out += '-';
  if (number.point >= -most_leading_zeros && number.point <= most_whole_digits) {
    append_plain(out, number);
    if (number.point >= number.count) out += ".0";
    return;
  }
  // For 0.0000012 the digits are 12 and the point is -5, below the limit: 1, then .2, then the
  // exponent -5 - 1 = -6.
  out += number.digits[0];
  if (number.count > 1) {
    out += '.';
    out += number.all().substr(1);
  }
  out += 'e';
  out += std::to_string(number.point - 1);
}

}  // namespace

std::optional<std::uint64_t> parse_natural(std::string_view digits, int base) {
  std::uint64_t number = 0;
  auto [rest, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number, base);
  // An overflow sets `error`; a leftover such as the blank in "1 " keeps `rest` short of the end.
  if (error != std::errc() || rest != digits.data() + digits.size()) return std::nullopt;
  return number;
}

void append_real(std::string& out, double value) { append(out, value); }
void append_real(std::string& out, float value) { append(out, value); }

std::string plain_number(double value) {
  std::string text;
  if (append_special(text, value)) return text;
  Decimal number(value);
  if (number.negative) text += '-';
  append_plain(text, number);
  return text;
}

}  // namespace text
