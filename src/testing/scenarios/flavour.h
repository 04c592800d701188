// The flavour in which a story runs, and the numbers that ./test has given it.

#pragma once

#include <cstdlib>
#include <string>

namespace scenarios {

// The programs take several times as long then, and more memory.
inline constexpr bool is_sanitized =
    __has_feature(address_sanitizer) || __has_feature(thread_sanitizer);

// The number that `./test` has been given for this run.
inline unsigned from_environment(const char* name, unsigned otherwise) {
  const char* value = std::getenv(name);
  return value ? static_cast<unsigned>(std::stoul(value)) : otherwise;
}

}  // namespace scenarios
