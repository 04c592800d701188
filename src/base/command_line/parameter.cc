/*
 * Reads the numbers behind unsigned parameters and words the error when one does not fit.
 */
#include "command_line/parameter.h"

#include <fmt/format.h>

#include "text/number.h"

namespace command_line {

Read<std::uint64_t> read_number(std::string_view word, std::uint64_t least, std::uint64_t most) {
  if (word.starts_with('+')) word.remove_prefix(1);
  auto number = text::parse_natural(word);
  // Both bounds are included. Unreadable text and numbers out of range share one message.
  if (number && *number >= least && *number <= most) return *number;
  return std::unexpected(fmt::format("expected a number from {} to {}", least, most));
}

}  // namespace command_line
