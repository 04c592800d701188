// A dictionary on its way through the socket of a Mach service: four bytes of length, then the
// body. Both ends run on one machine, so that numbers are in its own byte order.

#pragma once

#include <optional>

#include "xpc/dictionary.h"

namespace xpc {

struct Frame {
  enum class Kind : std::uint8_t { message, request, reply };

  Kind kind = Kind::message;
  std::uint64_t id = 0;  // chosen for a request, and repeated by its reply
  Dictionary content;

  bool operator==(const Frame&) const = default;
};

inline constexpr std::size_t frame_length_size = 4;

Data encode(const Frame& frame);
// The bytes may come from anywhere. Nothing for a body above 16 MiB.
std::optional<std::size_t> body_size(std::span<const std::uint8_t, frame_length_size> length);
std::optional<Frame> decode_body(std::span<const std::uint8_t> body);

}  // namespace xpc
