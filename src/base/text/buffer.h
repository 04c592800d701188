#pragma once

#include <cstddef>
#include <cstring>
#include <string_view>

namespace text {

// A text in the making that needs no memory while it is short: for what is built all the time and
// gone at once.
class Buffer {
 public:
  Buffer() = default;
  Buffer(const Buffer&) = delete;
  ~Buffer() {
    if (data_ != near_) delete[] data_;
  }

  Buffer& operator+=(std::string_view text) {
    if (text.size() > capacity_ - size_) [[unlikely]]
      grow(text.size());
    if (!text.empty()) std::memcpy(data_ + size_, text.data(), text.size());
    size_ += text.size();
    return *this;
  }
  Buffer& operator+=(char c) { return *this += std::string_view(&c, 1); }

  // Forgets what is beyond.
  void truncate(std::size_t size) { size_ = size < size_ ? size : size_; }

  std::size_t size() const { return size_; }
  std::string_view view() const { return {data_, size_}; }

 private:
  void grow(std::size_t more);

  char* data_ = near_;
  std::size_t size_ = 0;
  std::size_t capacity_ = sizeof(near_);
  char near_[488];
};

}  // namespace text
