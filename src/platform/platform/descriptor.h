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

// Opens /dev/null for each standard stream that is closed: the next file would take its number, and
// with it what is meant for standard output. To be called before anything is opened.
void open_standard_streams();

}  // namespace platform
