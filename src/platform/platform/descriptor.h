// Owning file descriptors.

#pragma once

#include <utility>

#include "platform/result.h"

namespace platform {

// Closes its descriptor when it goes; -1 is none.
class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int descriptor) : descriptor_(descriptor) {}
  Descriptor(Descriptor&& other) noexcept : descriptor_(other.release()) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    Descriptor old(std::exchange(descriptor_, other.release()));
    return *this;
  }
  ~Descriptor();

  int get() const { return descriptor_; }
  int release() { return std::exchange(descriptor_, -1); }
  explicit operator bool() const { return descriptor_ >= 0; }

 private:
  int descriptor_ = -1;
};

struct Pipe {
  Descriptor reader;
  Descriptor writer;
};

// Both ends are closed in every program that this process starts.
Result<Pipe> open_pipe();

// For the start of a program. Whoever started it may have closed standard input, output or error:
// the next file or socket would take its number and receive what is printed.
void replace_closed_standard_streams();

}  // namespace platform
