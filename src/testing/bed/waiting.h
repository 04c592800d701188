#pragma once

#include <chrono>
#include <functional>
#include <string_view>

namespace bed {

// Long enough for an overloaded machine; only a test that fails takes it.
inline constexpr std::chrono::seconds patience{90};

// Asks until the condition holds. When the limit comes first, throws "waited in vain for <what>",
// which fails the test.
void wait_until(std::string_view what, const std::function<bool()>& holds,
                std::chrono::seconds limit = patience);

}  // namespace bed
