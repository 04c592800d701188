#pragma once

#include <string>
#include <string_view>

namespace paths {

// A library of the app bundle in which the program of this process stands.
std::string bundled_library(std::string_view name);

}  // namespace paths
