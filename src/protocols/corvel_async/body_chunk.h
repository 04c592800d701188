#pragma once

#include <memory>

#include "octets/octets.h"

namespace corvel_async {

// A piece of a body, which owns its bytes. The memory of large ones is used again: the allocator
// would give it back to the system after each burst, and every page would fault anew.
class BodyChunk {
 public:
  static constexpr std::size_t max_size = 65536;

  BodyChunk() = default;
  explicit BodyChunk(std::size_t size);  // of bytes still to be written

  octets::WritableBytes bytes() const { return {memory_.get(), size_}; }
  std::size_t size() const { return size_; }
  void truncate(std::size_t size) { size_ = size; }

 private:
  struct Release {
    void operator()(std::uint8_t* memory) const;
    bool is_large;
  };

  std::unique_ptr<std::uint8_t, Release> memory_{nullptr, Release{false}};
  std::size_t size_ = 0;
};

}  // namespace corvel_async
