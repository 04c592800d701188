/*
 * Adds up the terminal columns of a line's characters as utf8proc gives them.
 */
#include "text/width.h"

#include <utf8proc.h>

#include "text/utf8.h"

namespace text {

std::size_t display_width(std::string_view line) {
  // Repaired first, so that `character_size` is never 0 and the loop advances.
  const std::string valid = lossy_utf8(line);
  std::size_t width = 0;
  for (std::string_view rest = valid; !rest.empty();) {
    std::string_view character = rest.substr(0, character_size(rest));
    rest.remove_prefix(character.size());
    width += utf8proc_charwidth(static_cast<utf8proc_int32_t>(code_point(character)));
  }
  return width;
}

}  // namespace text
