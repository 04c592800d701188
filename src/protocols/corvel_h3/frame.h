// The frames of HTTP/3 (RFC 9114 section 7.2, RFC 9218 section 7).

#pragma once

#include <optional>
#include <vector>

#include "corvel_h3/error.h"
#include "octets/octets.h"

namespace corvel_h3 {

// Any other number is a type too, whose frames are skipped.
enum class FrameType : std::uint64_t {
  Data = 0x00,
  Headers = 0x01,
  CancelPush = 0x03,
  Settings = 0x04,
  PushPromise = 0x05,
  GoAway = 0x07,
  MaxPushId = 0x0d,
  PriorityUpdateRequest = 0xf0700,
  PriorityUpdatePush = 0xf0701,
};

using Setting = std::pair<std::uint64_t, std::uint64_t>;  // identifier, value

struct ConnectionSettings {
  static Result<ConnectionSettings> from_bytes(octets::Bytes payload);
  std::vector<std::uint8_t> to_bytes() const;

  std::optional<std::uint64_t> max_field_section_size;
  std::optional<std::uint64_t> qpack_max_table_capacity;
  std::optional<std::uint64_t> qpack_blocked_streams;
  std::optional<std::uint64_t> connect_protocol_enabled;
  std::optional<std::uint64_t> h3_datagram;
  std::vector<Setting> additional_settings;
  std::vector<Setting> raw;  // all of them as they were read; not written
};

// A frame other than DATA, whose payload is never held as a whole. It borrows `rest`.
struct Frame {
  static Result<Frame> from_bytes(FrameType type, octets::Bytes payload);
  std::vector<std::uint8_t> to_bytes() const;
  std::size_t payload_size() const;
  std::string to_text() const;  // "GOAWAY id=4"

  FrameType type{};
  std::optional<std::uint64_t> id;  // of the stream or push that the payload begins by naming
  octets::Bytes rest;
};

// A random one of the values that are reserved to keep peers tolerant (RFC 9114 section 7.2.8).
std::uint64_t grease_value();

}  // namespace corvel_h3
