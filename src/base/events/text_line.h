// Events as text, the same in every log.

#pragma once

#include <string_view>

#include "events/subscriber.h"
#include "text/buffer.h"

namespace events {

// Escape sequences that a terminal shows as styles; none for files.
struct Style {
  std::string_view span;
  std::string_view target;
  std::string_view end;
};

// Appends all that follows the level in a line: the spans from the outermost, the target, the
// message and the fields, as in "run_checks{id=7}:connect: network::dial: Connected attempt=2".
void append_line(text::Buffer& line, const Event& event, const Style& style = {});

// Fields as name=value, separated by spaces. Control characters in texts are escaped.
void append_fields(text::Buffer& line, const Fields& fields);

}  // namespace events
