#pragma once

#include <cstdint>
#include <expected>
#include <string>

namespace octets {
struct BufferTooShortError;
}

namespace corvel_wire {

// Why an operation of the QUIC library did not succeed.
//
//   if (sent.error() == Error::Done) ...
//   if (read.error().kind == Error::StreamReset) reset(read.error().value);
struct Error {
  enum Kind : std::uint8_t {
    Done,  // nothing more to do now; not a failure
    BufferTooShort,
    UnknownVersion,
    InvalidFrame,
    InvalidPacket,
    InvalidState,
    InvalidStreamState,  // `value` is the stream's id
    InvalidTransportParam,
    CryptoFail,
    TlsFail,
    FlowControl,
    StreamLimit,
    StreamStopped,  // `value` is the peer's error code
    StreamReset,    // `value` is the peer's error code
    FinalSize,
    CongestionControl,
    IdLimit,
    OutOfIdentifiers,
    KeyUpdate,
    CryptoBufferExceeded,
    InvalidAckRange,
    OptimisticAckDetected,
    InvalidDcidInitialization,
  };

  constexpr Error(Kind of_kind, std::uint64_t with_value = 0) : kind(of_kind), value(with_value) {}
  constexpr Error(const octets::BufferTooShortError&) : Error(BufferTooShort) {}

  // The code of the CONNECTION_CLOSE that answers this error (RFC 9000 section 20.1).
  std::uint64_t to_wire() const;
  std::string to_text() const;  // "FlowControl", "StreamReset(256)"

  bool operator==(const Error&) const = default;
  // Whatever the value.
  bool operator==(Kind other) const { return kind == other; }

  Kind kind;
  std::uint64_t value;
};

template <class T = void>
using Result = std::expected<T, Error>;

// `return fail(Error::FinalSize);`
constexpr std::unexpected<Error> fail(Error::Kind kind, std::uint64_t value = 0) {
  return std::unexpected(Error(kind, value));
}

}  // namespace corvel_wire
