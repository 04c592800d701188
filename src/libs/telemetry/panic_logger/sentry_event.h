// Events in the Sentry event format.

#pragma once

#include <string>
#include <vector>

#include "events/subscriber.h"
#include "json/value.h"
#include "platform/backtrace.h"
#include "timing/date_time.h"

namespace panic_logger {

// The service's form of an event that was logged for it.
json::Object message_event(const events::Event& event);

json::Object panic_event(const std::string& description,
                         const std::vector<platform::StackFrame>& frames);

json::Object to_json(const events::Fields& fields);
std::string_view sentry_level(events::Level level);
double seconds_since_1970(timing::WallTime time);

// Whether a frame is in this system's code, not in a library's.
bool is_ours(const platform::StackFrame& frame);

}  // namespace panic_logger
