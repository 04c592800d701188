#pragma once

#include <memory>

#include "events/subscriber.h"
#include "terminal/console.h"

namespace vayl_cli {

// Log lines on the standard output: errors, and with each -v one level more.
std::shared_ptr<events::Subscriber> diagnostic_log(terminal::Console console, std::size_t verbose);

}  // namespace vayl_cli
