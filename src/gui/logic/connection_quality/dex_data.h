#pragma once

#include <expected>
#include <string_view>

#include "connection_quality/dex_tests.h"

namespace connection_quality {

// The tests that are switched on, from what the daemon answers to request::GetDexData.
std::expected<std::vector<DexTest>, std::string> read_dex_tests(std::string_view json);

}  // namespace connection_quality
