#pragma once

#include <functional>
#include <string_view>

#include "terminal/ansi.h"

namespace terminal {

// Where a program writes for its user: the standard streams, or what a test puts in their place.
struct Console {
  // A text goes out at once and in one piece, from any thread. False when it could not be written.
  using Stream = std::function<bool(std::string_view text)>;

  Stream output;
  Stream error;
  AnsiConfig ansi;

  static Console current_process();
};

}  // namespace terminal
