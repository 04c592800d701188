#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "corvel_wire/connection_id.h"
#include "ring/queue.h"

namespace corvel_streams {

using corvel_wire::Bytes;
using corvel_wire::WritableBytes;

// The memory that the streams of one connection pass among themselves, so that a transfer in full
// swing does not allocate. It outlives them.
class BlockPool {
 public:
  static constexpr std::size_t block_size = 16 << 10;
  using Block = std::array<std::uint8_t, block_size>;

  std::unique_ptr<Block> take();
  void give_back(std::unique_ptr<Block> block);

 private:
  std::vector<std::unique_ptr<Block>> spare_;  // the warmest last
};

// The bytes of a stream between an offset that only rises and whatever has been written, by their
// offsets. It does not know which of them have been written. Holes take no memory.
class ByteWindow {
 public:
  explicit ByteWindow(BlockPool& pool) : pool_(&pool) {}

  void write(std::uint64_t offset, Bytes data);
  void read(std::uint64_t offset, WritableBytes out) const;

  // Lets go of what lies below `begin`, and of everything unless something is held below `end`.
  void keep(std::uint64_t begin, std::uint64_t end);

 private:
  BlockPool* pool_;
  ring::Queue<std::unique_ptr<BlockPool::Block>> blocks_;  // null in holes
  std::uint64_t first_block_ = 0;
};

}  // namespace corvel_streams
