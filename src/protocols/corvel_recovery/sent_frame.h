#pragma once

#include <cstdint>
#include <variant>

#include "corvel_streams/streams.h"
#include "corvel_wire/frame.h"

namespace corvel_recovery {

// The records of sent frames that point to their content.
namespace sent {

struct Ack {
  std::uint64_t largest;
};
struct Crypto {
  corvel_streams::Piece piece;
};
using Stream = corvel_streams::StreamPiece;
struct Datagram {};
struct MtuProbe {
  std::size_t size;
};
struct NewConnectionId {
  std::uint64_t sequence;
};

}  // namespace sent

// A frame whose acknowledgement or loss has consequences.
using SentFrame =
    std::variant<sent::Ack, sent::Crypto, sent::Stream, sent::Datagram, sent::MtuProbe,
                 sent::NewConnectionId, corvel_wire::frame::RetireConnectionId,
                 corvel_wire::frame::HandshakeDone, corvel_wire::frame::ResetStream,
                 corvel_wire::frame::StopSending, corvel_wire::frame::MaxData,
                 corvel_wire::frame::MaxStreamData, corvel_wire::frame::MaxStreams,
                 corvel_wire::frame::StreamsBlocked>;

}  // namespace corvel_recovery
