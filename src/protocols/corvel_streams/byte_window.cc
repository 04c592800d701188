/*
 * Keeps stream bytes in blocks of 16 KiB that are recycled through a pool. An absolute offset
 * splits into a block number, counted from first_block_, and a place within the block. write()
 * puts blocks into holes on demand, read() needs them to be there, and keep() gives back those
 * that are done with.
 */
#include "corvel_streams/byte_window.h"

#include <algorithm>
#include <cstring>

namespace corvel_streams {
namespace {

constexpr std::size_t block_size = BlockPool::block_size;
constexpr std::size_t max_spare_blocks = 128;

}  // namespace

std::unique_ptr<BlockPool::Block> BlockPool::take() {
  if (spare_.empty()) return std::make_unique_for_overwrite<Block>();
  auto block = std::move(spare_.back());
  spare_.pop_back();
  return block;
}

void BlockPool::give_back(std::unique_ptr<Block> block) {
  if (block && spare_.size() < max_spare_blocks) spare_.push_back(std::move(block));
}

void ByteWindow::write(std::uint64_t offset, Bytes data) {
  while (!data.empty()) {
    // An offset below the first kept block would wrap around here, so writes must not go below it.
    const std::size_t index = offset / block_size - first_block_;
    while (blocks_.size() <= index) blocks_.push_back(nullptr);
    auto& block = blocks_[index];
    if (!block) block = pool_->take();

    const std::size_t within = offset % block_size;
    const std::size_t size = std::min(data.size(), block_size - within);
    std::memcpy(block->data() + within, data.data(), size);
    data = data.subspan(size);
    offset += size;
  }
}

void ByteWindow::read(std::uint64_t offset, WritableBytes out) const {
  while (!out.empty()) {
    const auto& block = blocks_[offset / block_size - first_block_];
    const std::size_t within = offset % block_size;
    const std::size_t size = std::min(out.size(), block_size - within);
    std::memcpy(out.data(), block->data() + within, size);
    out = out.subspan(size);
    offset += size;
  }
}

void ByteWindow::keep(std::uint64_t begin, std::uint64_t end) {
  const std::uint64_t first_kept = begin / block_size;
  for (; !blocks_.empty() && (first_block_ < first_kept || begin >= end); ++first_block_) {
    pool_->give_back(blocks_.pop_front());
  }
  // The loop stops short of this when the queue runs empty, and can go past it when begin >= end
  // drops the block of `begin` too.
  first_block_ = first_kept;
}

}  // namespace corvel_streams
