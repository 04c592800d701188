#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <utility>

// Keys, tokens and passwords. Their memory is wiped before it is released, and no copy stays behind
// when one is moved or assigned. They never grow: make one of the full size. They have no text
// form: formatting one does not compile, and logs show REDACTED. reveal() is the only way in.
namespace secret {

class Bytes {
 public:
  Bytes() = default;
  explicit Bytes(std::size_t size);                     // zeros, to be filled through reveal()
  explicit Bytes(std::span<const std::uint8_t> plain);  // a copy; `plain` is the caller's to wipe

  Bytes(const Bytes& other);
  Bytes(Bytes&& other) noexcept
      : data_(std::exchange(other.data_, nullptr)), size_(std::exchange(other.size_, 0)) {}
  Bytes& operator=(Bytes other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    return *this;
  }
  ~Bytes();

  std::span<const std::uint8_t> reveal() const;
  std::span<std::uint8_t> reveal();

  bool operator==(const Bytes& other) const;  // takes as long for equal as for different ones
  std::string to_debug() const;

 private:
  std::uint8_t* data_ = nullptr;
  std::size_t size_ = 0;
};

// Wipes a text that held a secret, and empties it.
void wipe(std::string& plain);

class Text {
 public:
  Text() = default;
  explicit Text(std::string_view plain);  // a copy; `plain` is the caller's to wipe
  explicit Text(Bytes characters) : characters_(std::move(characters)) {}
  // Takes the text out of `plain` and leaves that empty and wiped.
  static Text take(std::string& plain);
  static Text join(std::initializer_list<std::string_view> parts);

  std::string_view reveal() const;

  bool operator==(const Text&) const = default;
  std::string to_debug() const { return characters_.to_debug(); }

 private:
  Bytes characters_;
};

}  // namespace secret
