// Streams, and how data moves between the application and the network.

#pragma once

#include "qlog/quic_frames.h"
#include "qlog/values.h"

namespace qlog::quic {

// Records the state of streams, the movement of data between layers, and when sending becomes
// blocked or unblocked. Stream data and datagrams have separate records, since a datagram has no
// stream id or offset. The connection and datagram variants of a blocked update share one base and
// are written by its put().
enum class StreamState : u8 {
  idle,
  open,
  closed,
  half_closed_local,
  half_closed_remote,
  ready,
  send,
  data_sent,
  reset_sent,
  reset_received,
  receive,
  size_known,
  data_read,
  reset_read,
  data_received,
  destroyed
};
enum class StreamTrigger : u8 { local, remote };
enum class BlockedState : u8 { blocked, unblocked, unknown };
enum class BlockedReason : u8 {
  scheduled,
  pacing,
  amplification_protection,
  congestion_control,
  connection_flow_control,
  stream_flow_control,
  stream_id,
  application
};
enum class DataMovedAdditionalInfo : u8 { fin_set, stream_reset };

struct StreamStateUpdated {
  u64 stream_id = 0;
  Opt<StreamType> stream_type;
  Opt<StreamState> old;
  StreamState new_{};
  Opt<StreamTrigger> trigger;
};

struct FramesProcessed {
  const QuicFrames& frames;
  // A single number in spite of the plural key: packet 7 gives `"packet_numbers":7`, not a list.
  Opt<u64> packet_numbers;  // of the one packet that carried them
};

struct StreamDataMoved {
  Opt<u64> stream_id;
  Opt<u64> offset;
  Opt<DataRecipient> from;
  Opt<DataRecipient> to;
  Opt<DataMovedAdditionalInfo> additional_info;
  Opt<RawInfo> raw;  // its length is how much moved
};

struct DatagramDataMoved {
  Opt<DataRecipient> from;
  Opt<DataRecipient> to;
  Opt<RawInfo> raw;
};

struct BlockedUpdated {
  Opt<BlockedState> old;
  BlockedState new_{};
  Opt<BlockedReason> reason;
};
struct ConnectionDataBlockedUpdated : BlockedUpdated {};
struct DatagramDataBlockedUpdated : BlockedUpdated {};

// Repeats the members of BlockedUpdated instead of deriving from it, which puts `stream_id`
// between `new` and `reason`, the order its OBJECT line writes.
struct StreamDataBlockedUpdated {
  Opt<BlockedState> old;
  BlockedState new_{};
  u64 stream_id = 0;
  Opt<BlockedReason> reason;
};

}  // namespace qlog::quic
