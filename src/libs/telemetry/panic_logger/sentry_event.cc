/*
 * Builds the JSON objects of crash and log events. Both kinds start from new_event(), which fills
 * in what they share: identity, time, release and system. message_event() then adds the text and
 * fields of a logged event, and panic_event() adds an exception with its stack trace. The smaller
 * functions translate levels, times, fields and stack frames into the forms that these two need.
 */
#include "panic_logger/sentry_event.h"

#include <fmt/format.h>
#include <sys/utsname.h>

#include <ranges>

#include "product/version.h"
#include "text/enum_table.h"
#include "uuid/identifier.h"

namespace panic_logger {

namespace {

json::Object new_event(std::string_view level) {
  // Zeroed first, so that the release and the machine are empty texts if uname() fails without
  // filling them.
  utsname system = {};
  uname(&system);
  return {
      {"event_id", uuid::Uuid::random().to_simple_text()},
      {"level", level},
      {"platform", "native"},
      {"timestamp", seconds_since_1970(async::wall_now())},
      {"release", product::version},
      {"contexts",
       json::Object{{"os", json::Object{{"name", "macOS"}, {"kernel_version", system.release}}},
                    {"device", json::Object{{"arch", system.machine}}}}},
  };
}

json::Value to_json(const platform::StackFrame& frame) {
  // The address is hexadecimal text: 4096 becomes "0x1000".
  json::Object members = {{"instruction_addr", fmt::format("{:#x}", frame.address)},
                          {"in_app", is_ours(frame)}};
  if (!frame.function.empty()) members["function"] = frame.function;
  if (!frame.file.empty()) members["filename"] = frame.file;
  if (frame.line != 0) members["lineno"] = frame.line;
  return members;
}

}  // namespace

json::Object message_event(const events::Event& event) {
  auto message = new_event(sentry_level(event.site.level));
  message["logger"] = event.site.target();
  message["message"] = event.message;
  message["extra"] = to_json(event.fields);
  return message;
}

json::Object panic_event(const std::string& description,
                         const std::vector<platform::StackFrame>& frames) {
  // The frames come with the innermost first, but the format wants the outermost first: at,
  // broken_invariant, main becomes main, broken_invariant, at.
  json::Array outermost_first;
  for (const auto& frame : frames | std::views::reverse) outermost_first.push_back(to_json(frame));
  json::Object exception = {
      {"type", "panic"},
      {"value", description},
      {"mechanism", json::Object{{"type", "panic"}, {"handled", false}}},
      {"stacktrace", json::Object{{"frames", std::move(outermost_first)}}},
  };
  auto event = new_event("fatal");
  event["exception"] = json::Object{{"values", json::Array{std::move(exception)}}};
  return event;
}

json::Object to_json(const events::Fields& fields) {
  json::Object object;
  for (const auto& field : fields) {
    // The lambda is instantiated for each type a value can have, so that a value is assigned with
    // its own type, not as text.
    field.value.visit([&](auto value) { object[field.name] = value; });
  }
  return object;
}

std::string_view sentry_level(events::Level level) {
  // In the order of events::Level, which has to stay in step with this. The two lowest levels
  // share "debug", since Sentry has none below it.
  constexpr text::EnumTable<events::Level> texts{{"debug", "debug", "info", "warning", "error"}};
  return texts[level];
}

double seconds_since_1970(timing::WallTime time) {
  // Keeps the fraction: 1500 ms after the epoch give 1.5.
  return std::chrono::duration<double>(time.time_since_epoch()).count();
}

// The build writes the paths of our files relative to the top of the tree.
bool is_ours(const platform::StackFrame& frame) {
  // An absolute path, as of a system header, does not match, nor does the empty path of a frame
  // whose file is unknown.
  return frame.file.starts_with("src/") || frame.file.starts_with("./src/");
}

}  // namespace panic_logger
