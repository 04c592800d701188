// A body is the kind, the id and a dictionary. A dictionary is a count and its entries by rising
// keys; an entry is a key, the index of its value's type, and the value.

#include "xpc/frame.h"

#include <cstring>

namespace xpc {

namespace {

using Length = std::uint32_t;
constexpr Length largest_body = 16 << 20;
// The outermost dictionary has depth 0, so depths 0 to 8 are read and depth 9 fails. This bounds
// the recursion between value() and dictionary().
constexpr int deepest_nesting = 8;

// Appends each value to `bytes` through the overload of put for its type. Strings and data go out
// as a four-byte length and their bytes, numbers as they lie in memory.
struct Writer {
  void put(std::integral auto number) { append(&number, sizeof number); }
  void put(const Data& data) { put_sized(data); }
  void put(const std::string& text) { put_sized(text); }
  void put(const Dictionary& dictionary) {
    put(static_cast<Length>(dictionary.entries().size()));
    for (const auto& [key, value] : dictionary.entries()) {
      put(key);
      // The index is part of the format: reordering the alternatives of Value changes it, and the
      // cases in Reader::value must follow.
      put(static_cast<std::uint8_t>(value.index()));
      std::visit([this](const auto& held) { put(held); }, value);
    }
  }
  void put_sized(const auto& sequence) {
    put(static_cast<Length>(sequence.size()));
    append(sequence.data(), sequence.size());
  }
  void append(const void* from, std::size_t size) {
    const auto* first = static_cast<const std::uint8_t*>(from);
    bytes.insert(bytes.end(), first, first + size);
  }

  // Data wipes its old memory when it grows, so no partial message stays behind.
  Data bytes;
};

// After a fault it gives empty values.
struct Reader {
  std::span<const std::uint8_t> take(std::size_t size) {
    // A fault sticks: from here on nothing is consumed, so callers may read on and check `failed`
    // once at the end.
    failed |= size > rest.size();
    if (failed) return {};
    // The exchange moves `rest` past the bytes and returns the old span, whose front is the
    // result.
    return std::exchange(rest, rest.subspan(size)).first(size);
  }
  template <class T>
  T number() {
    T value = 0;
    if (auto bytes = take(sizeof value); !failed) std::memcpy(&value, bytes.data(), sizeof value);
    return value;
  }
  template <class T>
  T sized() {
    // The length is checked against the bytes at hand before anything is allocated, so a length of
    // 4 GiB in a short body costs no memory.
    auto bytes = take(number<Length>());
    return T(bytes.begin(), bytes.end());
  }
  Value value(int depth) {
    switch (number<std::uint8_t>()) {
      case 0:
        return number<std::uint8_t>() != 0;
      case 1:
        return number<std::int64_t>();
      case 2:
        return number<std::uint64_t>();
      case 3:
        return sized<Data>();
      case 4:
        return sized<std::string>();
      case 5:
        return dictionary(depth + 1);
      default:
        failed = true;
        return false;
    }
  }
  Dictionary dictionary(int depth) {
    Dictionary read;
    failed |= depth > deepest_nesting;
    // Testing `failed` ends the loop at the first fault, however large the count is. When the
    // depth is the fault, the count already reads as zero.
    for (auto left = number<Length>(); left > 0 && !failed; --left) {
      auto key = sized<std::string>();
      // Keys must rise strictly, so a duplicate is a fault and cannot replace an earlier value.
      failed |= !read.entries().empty() && key <= read.entries().back().key;
      read.set(key, value(depth));
    }
    return read;
  }

  std::span<const std::uint8_t> rest;
  bool failed = false;
};

}  // namespace

Data encode(const Frame& frame) {
  // The first four bytes are held open for the length, which is known only once the body is
  // written.
  Writer writer{Data(frame_length_size)};
  writer.put(std::to_underlying(frame.kind));
  writer.put(frame.id);
  writer.put(frame.content);
  auto length = static_cast<Length>(writer.bytes.size() - frame_length_size);
  std::memcpy(writer.bytes.data(), &length, sizeof length);
  return std::move(writer.bytes);
}

std::optional<std::size_t> body_size(std::span<const std::uint8_t, frame_length_size> length) {
  auto size = Reader{length}.number<Length>();
  if (size > largest_body) return std::nullopt;
  return size;
}

std::optional<Frame> decode_body(std::span<const std::uint8_t> body) {
  Reader reader{body};
  // Initializers in braces run from left to right, which makes the reads follow the order of the
  // format.
  Frame frame{.kind = Frame::Kind{reader.number<std::uint8_t>()},
              .id = reader.number<std::uint64_t>(),
              .content = reader.dictionary(0)};
  // Bytes left over are a fault too. The kind may hold any byte until it is compared here.
  if (reader.failed || !reader.rest.empty() || frame.kind > Frame::Kind::reply) return std::nullopt;
  return frame;
}

}  // namespace xpc
