/*
 * Turns events into lines of text and writes them to a stream. The level is checked only in
 * interest(), whose answer the call sites store, so on_event() takes whatever reaches it. It puts
 * the time and the level in front, has append_line() add the rest, and hands the finished line
 * over in one piece.
 */
#include "events/text_log.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <iterator>

#include "timing/date_time.h"

namespace events {

namespace {

void append_spans(std::string& line, const OpenSpan& span, const Style& style) {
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

bool is_control(char c) { return static_cast<unsigned char>(c) < ' '; }

void append_escaped(std::string& line, std::string_view text) {
  while (true) {
    auto control = std::ranges::find_if(text, is_control);
    line.append(text.begin(), control);
    if (control == text.end()) return;
    if (*control == '\n') {
      // Keeps a field on the line of its event: a value of two lines, "a" and "b", becomes a\nb
      // with a visible backslash.
      line += "\\n";
    } else {
      // Two digits at least, so that a tab becomes \x09 and an escape character \x1b.
      fmt::format_to(std::back_inserter(line), "\\x{:02x}", *control);
    }
    text = {control + 1, text.end()};
  }
}

}  // namespace

void append_fields(std::string& line, const Fields& fields) {
  // Empty for the first field only, so no space leads or trails.
  for (const char* separator = ""; const Field& field : fields) {
    line += separator;
    line += field.name;
    line += '=';
    if (auto* text = field.value.as_text()) {
      append_escaped(line, *text);
    } else {
      field.value.append_to(line);
    }
    separator = " ";
  }
}

void append_line(std::string& line, const Event& event, const Style& style) {
  if (event.span) {
    append_spans(line, *event.span, style);
    line += ' ';
  }
  line += style.target;
  line += event.site.target();
  line += style.end;
  line += ": ";
  line += event.message;
  if (!event.message.empty() && !event.fields.empty()) line += ' ';
  append_fields(line, event.fields);
}

Interest TextLog::interest(const CallSite& site) {
  // Never `ask`, so wants() is not called for this subscriber.
  return site.level >= least_ ? Interest::always : Interest::never;
}

void TextLog::on_event(const Event& event) {
  // Exactly as long as "2025-03-07T14:05:09.042Z". The size is passed on below, so no terminating
  // zero is needed.
  std::array<char, 24> time;
  timing::write_log_time(async::wall_now(), time);
  std::string line(time.data(), time.size());
  // Levels are padded on the left to five characters, so that what follows them lines up.
  fmt::format_to(std::back_inserter(line), " {:>5} ", to_text(event.site.level));
  append_line(line, event);
  line += '\n';
  // One call for the whole line, since several threads may log at once and separate writes could
  // mix their lines.
  std::fwrite(line.data(), 1, line.size(), stream_);
}

}  // namespace events
