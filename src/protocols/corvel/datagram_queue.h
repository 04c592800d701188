#pragma once

#include <cstdint>
#include <vector>

#include "corvel/vocabulary.h"
#include "ring/queue.h"

namespace corvel {

// Payloads of DATAGRAM frames. Their buffers are used again, the warmest first.
class DatagramQueue {
 public:
  explicit DatagramQueue(std::size_t capacity) : capacity_(capacity) {}

  bool empty() const { return queue_.empty(); }
  bool is_full() const { return queue_.size() >= capacity_; }
  std::size_t size() const { return queue_.size(); }
  std::size_t byte_size() const { return byte_size_; }
  std::size_t front_size() const { return queue_.front().size(); }

  // The queue must not be full.
  void push(Bytes head, Bytes tail) {
    Buffer& buffer = queue_.push_back({});
    if (!spare_.empty()) {
      buffer = std::move(spare_.back());
      spare_.pop_back();
    }
    buffer.assign(head.begin(), head.end());
    buffer.insert(buffer.end(), tail.begin(), tail.end());
    byte_size_ += buffer.size();
  }

  // The returned bytes are valid until the next push or pop.
  WritableBytes pop() {
    if (spare_.size() == max_spare) spare_.pop_back();
    Buffer& buffer = spare_.emplace_back(queue_.pop_front());
    byte_size_ -= buffer.size();
    return buffer;
  }

 private:
  using Buffer = std::vector<std::uint8_t>;
  static constexpr std::size_t max_spare = 1024;

  std::size_t capacity_;
  ring::Queue<Buffer> queue_;
  std::vector<Buffer> spare_;
  std::size_t byte_size_ = 0;
};

}  // namespace corvel
