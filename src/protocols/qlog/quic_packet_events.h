// Packets, and the UDP datagrams that carry them.

#pragma once

#include "qlog/quic_frames.h"
#include "qlog/values.h"

namespace qlog::quic {

// Describes packets and UDP datagrams as they are sent, received, dropped, buffered or
// acknowledged. PacketHeader::with_type fills the common header fields, the caller adds what else
// it knows, and frames are attached through a pointer to a QuicFrames that already holds their
// JSON text. The record does not own that object: it must stay alive, and must not be cleared,
// until the event has been added to a RecordBuffer.
enum class PacketType : u8 {
  initial,
  handshake,
  zero_rtt,
  one_rtt,
  retry,
  version_negotiation,
  stateless_reset,
  unknown
};
enum class PacketNumberSpace : u8 { initial, handshake, application_data };
// Follows the values of the two ECN bits in the IP header, where ECT(1) is 01 and ECT(0) is 10.
// The table of names in records.cc relies on the same order.
enum class Ecn : u8 { not_ect, ect1, ect0, ce };
enum class PacketSentTrigger : u8 {
  retransmit_reordered,
  retransmit_timeout,
  pto_probe,
  retransmit_crypto,
  cc_bandwidth_probe
};
enum class PacketReceivedTrigger : u8 { keys_unavailable };
enum class PacketDroppedTrigger : u8 {
  internal_error,
  rejected,
  unsupported,
  invalid,
  connection_unknown,
  decryption_failure,
  general
};
enum class PacketBufferedTrigger : u8 { backpressure, keys_unavailable };

// Written in hexadecimal digits, without leading zeros.
struct Version {
  u32 number = 0;
};

struct PacketHeader {
  // A short header keeps only the type and the number.
  static PacketHeader with_type(PacketType type, Opt<u64> number, Opt<u32> version,
                                Opt<List<u8>> scid, Opt<List<u8>> dcid);

  PacketType packet_type{};
  Opt<u64> packet_type_bytes;
  Opt<bool> spin_bit;
  Opt<u64> key_phase;
  Opt<bool> key_phase_bit;
  Opt<u8> packet_number_length;
  Opt<u64> packet_number;
  Opt<Token> token;
  Opt<u16> length;
  Opt<Version> version;
  // with_type() sets this together with `scid`, from the size of the id in bytes.
  Opt<u8> scil;
  Opt<u8> dcil;
  Opt<HexSlice> scid;
  Opt<HexSlice> dcid;
};

struct PacketSent {
  PacketHeader header;
  Opt<HexSlice> stateless_reset_token;
  Opt<List<Version>> supported_versions;
  Opt<RawInfo> raw;
  Opt<u32> datagram_id;
  Opt<bool> is_mtu_probe_packet;
  Opt<PacketSentTrigger> trigger;
  Opt<double> send_at_time;  // see QlogStreamer::time_of
  // Null leaves the member out, whereas a QuicFrames to which nothing was added is written as
  // `"frames":[]`.
  const QuicFrames* frames = nullptr;
};

struct PacketReceived {
  PacketHeader header;
  Opt<HexSlice> stateless_reset_token;
  Opt<List<Version>> supported_versions;
  Opt<RawInfo> raw;
  Opt<u32> datagram_id;
  Opt<PacketReceivedTrigger> trigger;
  const QuicFrames* frames = nullptr;
};

struct PacketDropped {
  Opt<PacketHeader> header;
  Opt<RawInfo> raw;
  Opt<u32> datagram_id;
  Opt<Text> details;
  Opt<PacketDroppedTrigger> trigger;
};

struct PacketBuffered {
  Opt<PacketHeader> header;
  Opt<RawInfo> raw;
  Opt<u32> datagram_id;
  Opt<PacketBufferedTrigger> trigger;
};

struct PacketsAcked {
  Opt<PacketNumberSpace> packet_number_space;
  Opt<List<u64>> packet_numbers;
};

struct UdpDatagrams {
  Opt<u16> count;
  Opt<List<RawInfo>> raw;
  Opt<Ecn> ecn;
  Opt<List<u32>> datagram_ids;
};
struct UdpDatagramsSent : UdpDatagrams {};
struct UdpDatagramsReceived : UdpDatagrams {};

struct UdpDatagramDropped {
  Opt<RawInfo> raw;
};

}  // namespace qlog::quic
