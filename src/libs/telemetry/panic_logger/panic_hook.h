// Reports the failures that end a task or this process: exceptions that nobody catches,
// std::terminate() and abort(). Each is logged and becomes a crash event; then it takes its course.

#pragma once

#include <exception>
#include <optional>
#include <string>

namespace panic_logger {

// Works from the first call on. The earlier handler of std::terminate() is called afterwards.
void install_panic_hook();

// Returns the message of an exception that is a std::exception or a text.
std::optional<std::string> get_panic_message(const std::exception_ptr& payload);

}  // namespace panic_logger
