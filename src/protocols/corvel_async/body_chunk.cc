#include "corvel_async/body_chunk.h"

#include <mutex>

namespace corvel_async {
namespace {

constexpr std::size_t least_large_size = BodyChunk::max_size / 8;

// Memory for chunks of the largest size. Constant from the start and never destroyed, since chunks
// may go at any time.
struct Spares {
  std::mutex mutex;
  std::size_t count = 0;
  std::uint8_t* blocks[32] = {};
};
[[clang::no_destroy]] constinit Spares spares;

std::uint8_t* large_block() {
  std::lock_guard lock(spares.mutex);
  return spares.count > 0 ? spares.blocks[--spares.count] : new std::uint8_t[BodyChunk::max_size];
}

}  // namespace

BodyChunk::BodyChunk(std::size_t size) : size_(size) {
  bool is_large = size >= least_large_size;
  memory_ = {is_large ? large_block() : new std::uint8_t[size], Release{is_large}};
}

void BodyChunk::Release::operator()(std::uint8_t* memory) const {
  if (is_large) {
    std::lock_guard lock(spares.mutex);
    if (spares.count < std::size(spares.blocks)) {
      spares.blocks[spares.count++] = memory;
      return;
    }
  }
  delete[] memory;
}

}  // namespace corvel_async
