/*
 * Writes bytes to a descriptor, carrying on after short writes, signals and full pipes, and giving
 * up at other errors.
 */
#include "logger/line_output.h"

#include <poll.h>
#include <unistd.h>

#include <cerrno>

namespace logger {

std::size_t write_fully(int descriptor, std::string_view bytes) {
  std::size_t written = 0;
  while (written < bytes.size()) {
    auto count = ::write(descriptor, bytes.data() + written, bytes.size() - written);
    if (count > 0) {
      written += static_cast<std::size_t>(count);
    } else if (errno == EAGAIN) {  // whoever started us shares a pipe that does not block
      // Sleeps until there is room instead of trying again and again; the wait has no time limit.
      pollfd writable = {.fd = descriptor, .events = POLLOUT, .revents = 0};
      poll(&writable, 1, -1);
    } else if (errno != EINTR) {
      break;
    }
  }
  return written;
}

void StreamOutput::write(const Lines& lines) { write_fully(descriptor_, lines.text); }

}  // namespace logger
