#pragma once

#include <cstddef>
#include <cstring>
#include <memory>
#include <string_view>

namespace qlog {

// Text that grows at its end and keeps its memory when it is cleared. Unlike with a std::string,
// appending is a comparison and a store.
class TextOut {
 public:
  std::string_view view() const { return {data_.get(), size_}; }
  std::size_t size() const { return size_; }
  void truncate(std::size_t size) { size_ = size; }

  // Room for `most` bytes, of which the caller then keeps those before `end`.
  char* reserve(std::size_t most) {
    if (capacity_ - size_ < most) grow(most);
    return data_.get() + size_;
  }
  void keep(const char* end) { size_ = static_cast<std::size_t>(end - data_.get()); }

  void append(std::string_view text) {
    if (text.empty()) return;
    std::memcpy(reserve(text.size()), text.data(), text.size());
    size_ += text.size();
  }
  void append(char c) {
    *reserve(1) = c;
    ++size_;
  }

 private:
  void grow(std::size_t more);

  std::unique_ptr<char[]> data_;
  std::size_t size_ = 0;
  std::size_t capacity_ = 0;
};

}  // namespace qlog
