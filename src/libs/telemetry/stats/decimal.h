#pragma once

#include <string>

namespace stats {

// 1000.50, or NaN, inf, -inf
std::string fixed(double value, int decimals);
// 1.500e-4
std::string scientific(double value, int decimals);

}  // namespace stats
