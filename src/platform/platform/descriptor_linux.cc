#include "platform/descriptor.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

namespace platform {

Descriptor::~Descriptor() {
  if (descriptor_ >= 0) close(descriptor_);
}

Result<Pipe> open_pipe() {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return last_error();
  return Pipe{Descriptor(ends[0]), Descriptor(ends[1])};
}

void replace_closed_standard_streams() {
  for (int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) {
    if (fcntl(stream, F_GETFD) < 0 && open("/dev/null", O_RDWR) != stream) {
      throw std::system_error(errno, std::system_category(), "no standard streams");
    }
  }
}

}  // namespace platform
