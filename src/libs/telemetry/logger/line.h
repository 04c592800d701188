// The forms in which logs write an event.

#pragma once

#include <string>
#include <string_view>

#include "events/subscriber.h"
#include "text/buffer.h"

namespace logger {

enum class Colour : bool { no, yes };

// "2025-03-07T14:05:09.042Z  INFO connect{id=7}: network::dial: Connected attempt=2" and a line
// feed. It is cut where it is too long: lines quote what others have sent, who must not be able to
// fill the log with a few of them.
class TextLine {
 public:
  static constexpr std::size_t longest = 16 << 10;  // after the level

  explicit TextLine(const events::Event& event, Colour colour = Colour::no);

  std::string_view text() const { return text_.view(); }
  // Without the level there are two parts.
  std::string_view time() const { return text().substr(0, time_end_); }
  std::string_view after_level() const { return text().substr(level_end_); }

 private:
  void cut();

  text::Buffer text_;
  std::size_t time_end_;
  std::size_t level_end_;
};

// An event of a span's life: "new", "enter", "exit", or "close" with its times.
class SpanEvent {
 public:
  SpanEvent(std::string_view what, const events::OpenSpan& span);
  const events::Event& event() const { return event_; }

 private:
  events::Fields fields_;
  events::Event event_;
};

// One JSON object: "timestamp", "level" if it is shown, "fields" with the "message", "target", and
// within spans "span", the innermost, and "spans", from the outermost.
std::string json_line(const events::Event& event, bool shows_level);

}  // namespace logger
