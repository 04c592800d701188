// Unions with too many variants for a std::variant, which would cost seconds in every file that
// touches one: a number, and a value behind a pointer. vocabulary.h reads and writes them.

#pragma once

#include <cstdint>
#include <memory>

namespace vayl_ipc {

// In a table: a variant that carries no value.
struct Nothing {};

namespace detail {

// Copies share the value, which never changes.
struct Tagged {
  std::uint8_t index = 0;
  std::shared_ptr<const void> value;  // null for Nothing
};

}  // namespace detail
}  // namespace vayl_ipc
