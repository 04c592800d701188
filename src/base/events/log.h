// Log lines.
//
//   LOG_INFO("Connected to {}", host).with("attempt", attempt).with("rtt", rtt);
//   LOG_DEBUG_TO("dns_log", "Query answered").with("name", name);
//
// Each {} takes the next argument; value.h says what can be logged. Nothing in a line is evaluated
// unless somebody listens.

#pragma once

#include <array>
#include <cstddef>
#include <initializer_list>

#include "events/draft.h"
#include "events/fields.h"

#define LOG_TRACE(...) LOG_TRACE_TO(nullptr, __VA_ARGS__)
#define LOG_DEBUG(...) LOG_DEBUG_TO(nullptr, __VA_ARGS__)
#define LOG_INFO(...) LOG_INFO_TO(nullptr, __VA_ARGS__)
#define LOG_WARN(...) LOG_WARN_TO(nullptr, __VA_ARGS__)
#define LOG_ERROR(...) LOG_ERROR_TO(nullptr, __VA_ARGS__)

// With a target of its own in place of the module's path.
#define LOG_TRACE_TO(target, ...) EVENTS_LOG(trace, target, __VA_ARGS__)
#define LOG_DEBUG_TO(target, ...) EVENTS_LOG(debug, target, __VA_ARGS__)
#define LOG_INFO_TO(target, ...) EVENTS_LOG(info, target, __VA_ARGS__)
#define LOG_WARN_TO(target, ...) EVENTS_LOG(warn, target, __VA_ARGS__)
#define LOG_ERROR_TO(target, ...) EVENTS_LOG(error, target, __VA_ARGS__)

// The switch keeps an `else` that follows the line from belonging to the `if` inside.
#define EVENTS_LOG(level, target, ...)                                                           \
  switch (0)                                                                                     \
  case 0:                                                                                        \
  default:                                                                                       \
    if (static constinit ::events::CallSite events_site(::events::Level::level, target, nullptr, \
                                                        __FILE__, __LINE__);                     \
        !events_site.enabled()) {                                                                \
    } else                                                                                       \
      ::events::detail::EventDraft(events_site, __VA_ARGS__)

namespace events::detail {

// An event while its line is evaluated. The end of the statement hands it to the subscriber.
class EventDraft : public WithFields {
 public:
  EventDraft(const CallSite& site, Text<0> message) : site_(site), message_(message.text) {}

  template <Loggable... Arguments>
  [[gnu::noinline]] EventDraft(const CallSite& site, Text<sizeof...(Arguments)> message,
                               const Arguments&... arguments)
      : site_(site) {
    format(message.text, {Value(logged(arguments))...});
  }

  EventDraft(const EventDraft&) = delete;
  ~EventDraft();

 private:
  friend WithFields;
  void add(std::string_view name, Value value);
  void format(std::string_view message, std::initializer_list<Value> arguments);

  Fields& fields();

  const CallSite& site_;
  std::string_view message_;
  // Made for the first thing that needs memory, in place.
  Fields* fields_ = nullptr;
  alignas(Fields) std::array<std::byte, sizeof(Fields)> room_for_fields_;
};

}  // namespace events::detail
