#include "events/text_log.h"

#include <fmt/format.h>

#include <array>
#include <iterator>

#include "timing/date_time.h"

namespace events {

namespace {

void append_spans(std::string& line, const OpenSpan& span) {
  if (auto* outer = span.parent()) append_spans(line, *outer);
  line += span.site.span_name;
  if (!span.fields.empty()) {
    line += '{';
    append_fields(line, span.fields);
    line += '}';
  }
  line += ':';
}

void append_escaped(std::string& line, std::string_view text) {
  for (char c : text) {
    if (static_cast<unsigned char>(c) >= ' ') {
      line += c;
    } else if (c == '\n') {
      line += "\\n";
    } else {
      fmt::format_to(std::back_inserter(line), "\\x{:02x}", c);
    }
  }
}

}  // namespace

void append_fields(std::string& line, const Fields& fields) {
  for (const char* separator = ""; const Field& field : fields) {
    line += separator;
    line += field.name;
    line += '=';
    if (auto* text = field.value.as_text()) {
      append_escaped(line, *text);
    } else {
      line += field.value.to_text();
    }
    separator = " ";
  }
}

void append_line(std::string& line, const Event& event) {
  if (event.span) {
    append_spans(line, *event.span);
    line += ' ';
  }
  line += event.site.target();
  line += ": ";
  line += event.message;
  if (!event.message.empty() && !event.fields.empty()) line += ' ';
  append_fields(line, event.fields);
}

Interest TextLog::interest(const CallSite& site) {
  return site.level >= least_ ? Interest::always : Interest::never;
}

void TextLog::on_event(const Event& event) {
  std::array<char, 24> time;
  timing::write_log_time(async::wall_now(), time);
  std::string line(time.data(), time.size());
  fmt::format_to(std::back_inserter(line), " {:>5} ", to_text(event.site.level));
  append_line(line, event);
  line += '\n';
  std::fwrite(line.data(), 1, line.size(), stream_);
}

}  // namespace events
