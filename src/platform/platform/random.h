// Random bytes fit for keys.

#pragma once

#include <cstdint>
#include <span>

namespace platform {

void fill_random(std::span<std::uint8_t> bytes);

}  // namespace platform
