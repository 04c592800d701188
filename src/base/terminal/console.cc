/*
 * Builds a console on stdout and stderr that flushes after each text, so that a failure to write
 * buffered characters is reported too.
 */
#include "terminal/console.h"

#include <cstdio>

namespace terminal {
namespace {

Console::Stream stream_of(std::FILE* file) {
  return [file](std::string_view text) {
    return std::fwrite(text.data(), 1, text.size(), file) == text.size() && std::fflush(file) == 0;
  };
}

}  // namespace

Console Console::current_process() {
  return {stream_of(stdout), stream_of(stderr), AnsiConfig::current_process()};
}

}  // namespace terminal
