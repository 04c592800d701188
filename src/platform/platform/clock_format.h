#pragma once

#include <optional>

namespace platform {

// Whether the user has chosen a clock of 24 hours, or of 12. Nothing when the language decides.
std::optional<bool> has_24_hour_clock();

}  // namespace platform
