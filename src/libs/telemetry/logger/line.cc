/*
 * Turns an event into a line of text or of JSON. TextLine puts the time, the level and the rest
 * one after the other and remembers where the first two stop, so that a reader can leave out the
 * level. SpanEvent makes an event of a moment in a span's life, which can then be written like any
 * other. Both forms end with a line feed, added last.
 */
#include "logger/line.h"

#include <array>

#include "events/text_line.h"
#include "json/writer.h"
#include "text/enum_table.h"
#include "timing/date_time.h"
#include "timing/duration.h"

namespace logger {

namespace {

constexpr std::string_view dim = "\x1b[2m";
constexpr std::string_view plain = "\x1b[0m";

std::string_view colour_of(events::Level level) {
  constexpr text::EnumTable<events::Level> magenta_to_red{
      {"\x1b[35m", "\x1b[34m", "\x1b[32m", "\x1b[33m", "\x1b[31m"}};
  return magenta_to_red[level];
}

// In five characters.
std::string_view padded(events::Level level) {
  constexpr text::EnumTable<events::Level> texts{{"TRACE", "DEBUG", " INFO", " WARN", "ERROR"}};
  return texts[level];
}

// Exactly as long as "2025-03-07T14:05:09.042Z", with no null at the end, so callers pass the size
// along.
std::array<char, 24> log_time(const events::Event& event) {
  std::array<char, 24> time;
  timing::write_log_time(event.time, time);
  return time;
}

void write_members(json::Writer& writer, const events::Fields& fields) {
  for (const auto& field : fields) {
    writer.key(field.name);
    // A field keeps its type in JSON. A value of a type with no branch here would leave its key
    // without a value.
    field.value.visit([&](auto value) {
      using T = decltype(value);
      if constexpr (std::same_as<T, bool>) writer.boolean(value);
      if constexpr (std::same_as<T, std::int64_t>) writer.integer(value);
      if constexpr (std::same_as<T, std::uint64_t>) writer.natural(value);
      if constexpr (std::same_as<T, double>) writer.real(value);
      if constexpr (std::same_as<T, std::string_view>) writer.string(value);
    });
  }
}

void write_span(json::Writer& writer, const events::OpenSpan& span) {
  writer.begin_object();
  write_members(writer, span.fields);
  writer.key("name");
  writer.string(span.site.span_name);
  writer.end_object();
}

void write_spans(json::Writer& writer, const events::OpenSpan& innermost) {
  // Recursing before writing puts the outermost span first; the stack grows with the nesting.
  if (auto* outer = innermost.parent()) write_spans(writer, *outer);
  write_span(writer, innermost);
}

}  // namespace

TextLine::TextLine(const events::Event& event, Colour colour) {
  bool coloured = colour == Colour::yes;
  events::Style style;
  if (coloured) style = {.span = "\x1b[1m", .target = dim, .end = plain};
  auto time = log_time(event);
  text_ += style.target;
  text_ += std::string_view(time.data(), time.size());
  text_ += style.end;
  text_ += ' ';
  // The space is part of the time, so time() followed by after_level() reads as a line without its
  // level.
  time_end_ = text_.size();
  if (coloured) text_ += colour_of(event.site.level);
  text_ += padded(event.site.level);
  text_ += style.end;
  text_ += ' ';
  level_end_ = text_.size();
  events::append_line(text_, event, style);
  cut();
  text_ += '\n';
}

void TextLine::cut() {
  // Only what follows the level is limited. Without colours the level ends at 31, so a text of
  // 20031 bytes is cut at 16415 and gets "... (3616 more bytes)". In UTF-8 the cut moves back to
  // the start of a character, so that none is split.
  if (text_.size() <= level_end_ + longest) return;
  std::size_t end = level_end_ + longest;
  while ((text_.view()[end] & 0xc0) == 0x80) --end;  // inside a character
  const std::string rest = "... (" + std::to_string(text_.size() - end) + " more bytes)";
  text_.truncate(end);
  text_ += rest;
}

// event_ takes fields_ as it is built, so fields_ has to stay declared before it.
SpanEvent::SpanEvent(std::string_view what, const events::OpenSpan& span)
    : event_{span.site, what, fields_, &span, async::wall_now()} {
  if (what != "close") return;
  auto [busy, idle] = span.times();
  fields_.add("time.busy", std::string_view(timing::duration_text(busy)));
  fields_.add("time.idle", std::string_view(timing::duration_text(idle)));
}

std::string json_line(const events::Event& event, bool shows_level) {
  std::string line;
  json::Writer writer(line);
  writer.begin_object();
  writer.key("timestamp");
  auto time = log_time(event);
  writer.string({time.data(), time.size()});
  if (shows_level) {
    writer.key("level");
    writer.string(events::to_text(event.site.level));
  }
  writer.key("fields");
  writer.begin_object();
  // "fields" is written even when there is neither a message nor a field.
  if (!event.message.empty()) {
    writer.key("message");
    writer.string(event.message);
  }
  write_members(writer, event.fields);
  writer.end_object();
  writer.key("target");
  writer.string(event.site.target());
  if (event.span) {
    writer.key("span");
    write_span(writer, *event.span);
    writer.key("spans");
    writer.begin_array();
    write_spans(writer, *event.span);
    writer.end_array();
  }
  writer.end_object();
  line += '\n';
  return line;
}

}  // namespace logger
