#include "platform/descriptor.h"

#include <fcntl.h>
#include <unistd.h>

namespace platform {

Descriptor::~Descriptor() {
  if (descriptor_ >= 0) close(descriptor_);
}

Result<Pipe> open_pipe() {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return last_error();
  return Pipe{Descriptor(ends[0]), Descriptor(ends[1])};
}

void open_standard_streams() {
  int lowest_free = 0;
  while (lowest_free >= 0 && lowest_free <= STDERR_FILENO) lowest_free = open("/dev/null", O_RDWR);
  Descriptor surplus(lowest_free);
}

}  // namespace platform
