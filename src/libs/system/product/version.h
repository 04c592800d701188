#pragma once

#include <string_view>

namespace product {

inline constexpr std::string_view version = "2026.9.3927.0";

}  // namespace product
