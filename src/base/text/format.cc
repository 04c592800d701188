/*
 * Passes text on to fmt's own string formatter, which applies the width and alignment it holds.
 */
#include "text/format.h"

#include <fmt/format.h>

namespace text {

fmt::format_context::iterator write(std::string_view text, const Format& format,
                                    fmt::format_context& context) {
  return format.format(text, context);
}

}  // namespace text
