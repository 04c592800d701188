#pragma once

#include <cstdint>
#include <expected>
#include <string>

#include "corvel/vocabulary.h"

namespace corvel_h3 {

// Codes of RFC 9114 section 8.1 that streams and connections are ended with.
inline constexpr std::uint64_t h3_no_error = 0x100;
inline constexpr std::uint64_t h3_request_cancelled = 0x10c;
inline constexpr std::uint64_t h3_message_error = 0x10e;

struct Error {
  enum Kind : std::uint8_t {
    Done,  // nothing more to do now; not a failure
    BufferTooShort,
    InternalError,
    ExcessiveLoad,
    IdError,
    StreamCreationError,
    ClosedCriticalStream,
    MissingSettings,
    FrameUnexpected,
    FrameError,
    QpackDecompressionFailed,
    TransportError,  // `transport` says which
    StreamBlocked,   // try again when the stream is writable
    SettingsError,
    RequestRejected,
    RequestCancelled,
    RequestIncomplete,
    MessageError,
    ConnectError,
    VersionFallback,
  };

  constexpr Error(Kind of_kind) : kind(of_kind) {}
  constexpr Error(corvel::Error cause)
      : kind(cause.kind == corvel::Error::Done ? Done : TransportError), transport(cause) {}

  // The code that a connection is closed with.
  std::uint64_t to_wire() const;
  std::string to_text() const;  // "IdError", "TransportError(StreamReset(256))"

  bool operator==(const Error&) const = default;
  bool operator==(Kind other) const { return kind == other; }

  Kind kind;
  corvel::Error transport = corvel::Error::Done;
};

template <class T = void>
using Result = std::expected<T, Error>;

constexpr std::unexpected<Error> fail(Error error) { return std::unexpected(error); }

}  // namespace corvel_h3
