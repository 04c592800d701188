/*
 * Formats numbers with a given count of decimals, as plain or scientific notation.
 */
#include "stats/decimal.h"

#include <fmt/format.h>

#include <cmath>

namespace stats {

std::string fixed(double value, int decimals) {
  // fmt would write NaN in lower case, and possibly with a sign.
  return std::isnan(value) ? "NaN" : fmt::format("{:.{}f}", value, decimals);
}

std::string scientific(double value, int decimals) {
  // Infinities and NaN have no exponent to shorten.
  if (!std::isfinite(value)) return fixed(value, decimals);
  auto text = fmt::format("{:.{}e}", value, decimals);
  auto exponent = text.find('e') + 1;
  // fmt writes a sign and at least two digits; the way through an integer drops the plus and
  // leading zeros. So 1.500e-04 becomes 1.500e-4, and 1.500e+03 becomes 1.500e3.
  return text.substr(0, exponent) + std::to_string(std::stoi(text.substr(exponent)));
}

}  // namespace stats
