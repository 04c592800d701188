// Whether somebody uses the computer. Nothing where the system does not tell.

#pragma once

#include <chrono>
#include <optional>

namespace platform {

std::optional<bool> is_screen_locked();
std::optional<std::chrono::seconds> idle_time();  // since the last key, click or movement

}  // namespace platform
