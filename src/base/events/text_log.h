// Log lines as text, and the plainest subscriber: one that writes them to a stream.

#pragma once

#include <cstdio>
#include <string>

#include "events/subscriber.h"

namespace events {

// Escape sequences that a terminal shows as styles; none for files.
struct Style {
  std::string_view span;
  std::string_view target;
  std::string_view end;
};

// What follows the level in a line: the spans from the outermost, the target, the message and the
// fields, as in "run_checks{id=7}:connect: network::dial: Connected attempt=2".
void append_line(std::string& line, const Event& event, const Style& style = {});

// Fields as name=value, separated by spaces. Control characters in texts are escaped.
void append_fields(std::string& line, const Fields& fields);

//   events::install(std::make_shared<events::TextLog>(stdout, events::Level::info));
//
// writes lines such as "2025-03-07T14:05:09.042Z  INFO vayl_svc: Started pid=77".
class TextLog final : public Subscriber {
 public:
  // Takes events from `least` on. The stream is never closed.
  TextLog(std::FILE* stream, Level least) : stream_(stream), least_(least) {}

  Interest interest(const CallSite& site) override;
  void on_event(const Event& event) override;

 private:
  std::FILE* const stream_;
  const Level least_;
};

}  // namespace events
