/*
 * Builds the part of a log line that follows the level, by appending to the caller's buffer.
 * append_line() writes the spans, the target, the message and the fields in turn. Texts pass
 * through one escaping routine whose template argument says which characters to replace: messages
 * keep line breaks and tabs, field texts do not.
 */
#include "events/text_line.h"

#include <fmt/format.h>

#include <algorithm>

namespace events {

namespace {

void append_spans(text::Buffer& line, const OpenSpan& span, const Style& style) {
  // Recursion to the outermost span first, as parents are only linked from the inside out.
  if (auto* outer = span.parent()) append_spans(line, *outer, style);
  line += style.span;
  line += span.site.span_name;
  line += style.end;
  if (!span.fields.empty()) {
    line += '{';
    append_fields(line, span.fields);
    line += '}';
  }
  line += ':';
}

// Without the cast, the bytes of UTF-8 letters would be negative where char is signed, and count
// as control characters.
bool is_control(char c) { return static_cast<unsigned char>(c) < ' '; }

// Messages may be listings of several lines.
bool is_control_in_message(char c) { return is_control(c) && c != '\n' && c != '\t'; }

// Names that users choose must not send commands to the terminal of whoever reads the log.
template <bool (*must_be_escaped)(char)>
void append_escaped(text::Buffer& line, std::string_view text) {
  while (true) {
    auto control = std::ranges::find_if(text, [](char c) { return must_be_escaped(c); });
    line += std::string_view(text.begin(), control);
    if (control == text.end()) return;
    if (*control == '\n') {
      line += "\\n";
    } else {
      line += fmt::format("\\x{:02x}", *control);
    }
    // Goes on after the replaced character. If that was the last one, the rest is empty and the
    // next round returns.
    text = {control + 1, text.end()};
  }
}

}  // namespace

void append_fields(text::Buffer& line, const Fields& fields) {
  for (const char* separator = ""; const Field& field : fields) {
    line += separator;
    line += field.name;
    line += '=';
    if (auto* text = field.value.as_text()) {
      append_escaped<is_control>(line, *text);
    } else {
      field.value.append_to(line);
    }
    separator = " ";
  }
}

void append_line(text::Buffer& line, const Event& event, const Style& style) {
  if (event.span) {
    append_spans(line, *event.span, style);
    line += ' ';
  }
  line += style.target;
  line += event.site.target();
  line += style.end;
  line += ": ";
  append_escaped<is_control_in_message>(line, event.message);
  // Without a message, the fields follow the colon directly, as in "network::dial: attempt=2".
  if (!event.message.empty() && !event.fields.empty()) line += ' ';
  append_fields(line, event.fields);
}

}  // namespace events
