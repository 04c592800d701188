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

}  // namespace platform
