// The lines that a person at a terminal reads while the client is being removed.

#pragma once

#include <string>

#include "async/spawn.h"

namespace vayl_updater {

void tell(const std::string& line);

// Tells what this waits for, unless the handle is dropped within some seconds.
[[nodiscard]] async::TaskHandle<> tell_if_slow(std::string line);

}  // namespace vayl_updater
