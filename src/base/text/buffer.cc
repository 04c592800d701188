/*
 * Moves a Buffer to a heap block of at least twice the capacity, so that many small appends cause
 * few copies.
 */
#include "text/buffer.h"

#include <algorithm>

namespace text {

void Buffer::grow(std::size_t more) {
  auto capacity = std::max(2 * capacity_, size_ + more);
  auto* data = new char[capacity];
  std::memcpy(data, data_, size_);
  // near_ is part of the object itself and must not go to delete[].
  if (data_ != near_) delete[] data_;
  data_ = data;
  capacity_ = capacity;
}

}  // namespace text
