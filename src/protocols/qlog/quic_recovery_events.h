// Loss detection and congestion control. Times are in milliseconds.

#pragma once

#include "qlog/quic_packet_events.h"

namespace qlog::quic {

// Records what loss detection and congestion control report: their parameters, metrics, state
// changes, timers and lost packets. Headers, packet number spaces and encoded frames are reused
// from the packet events, so a QuicFrames named here must likewise stay unchanged until the event
// is added. Members that are unset leave no trace in the JSON, which is what lets a metrics record
// carry changes alone.
enum class TimerType : u8 {
  ack,
  pto,
  loss_timeout,
  path_validation,
  handshake_timeout,
  idle_timeout,
  unknown
};
enum class TimerEventType : u8 { set, expired, cancelled, unknown };
enum class PacketLostTrigger : u8 { reordering_threshold, time_threshold, pto_expired, unknown };
enum class CongestionStateUpdatedTrigger : u8 { persistent_congestion, ecn, unknown };
enum class EcnState : u8 { testing, unknown, failed, capable };

struct RecoveryParametersSet {
  Opt<u16> reordering_threshold;
  Opt<float> time_threshold;
  Opt<u16> timer_granularity;
  Opt<float> initial_rtt;
  Opt<u32> max_datagram_size;
  Opt<u64> initial_congestion_window;
  Opt<u32> minimum_congestion_window;
  Opt<float> loss_reduction_factor;
  Opt<u16> persistent_congestion_threshold;
};

struct LossCount {
  Opt<u64> total;
  Opt<u64> delta;
};

// Holds only what has changed since the last one.
struct RecoveryMetricsUpdated {
  // Our own additions to the schema.
  Opt<u64> qz_ack_rate;
  Opt<u64> qz_delivery_rate;
  Opt<LossCount> qz_lost_bytes;
  Opt<LossCount> qz_lost_packets;
  Opt<u64> qz_send_rate;

  Opt<float> min_rtt;
  Opt<float> smoothed_rtt;
  Opt<float> latest_rtt;
  Opt<float> rtt_variance;
  Opt<u16> pto_count;
  Opt<u64> congestion_window;
  // A change to zero has to be set like any other: it is written as `"bytes_in_flight":0`, while
  // unset reads as no change.
  Opt<u64> bytes_in_flight;
  Opt<u64> ssthresh;
  Opt<u64> packets_in_flight;
  Opt<u64> pacing_rate;
};

struct CongestionStateUpdated {
  Opt<Text> old;
  Text new_;
  Opt<CongestionStateUpdatedTrigger> trigger;
};

struct TimerUpdated {
  Opt<TimerType> timer_type;
  Opt<u64> timer_id;
  Opt<PacketNumberSpace> packet_number_space;
  TimerEventType event_type{};
  Opt<float> delta;
};

struct PacketLost {
  Opt<PacketHeader> header;
  const QuicFrames* frames = nullptr;
  Opt<bool> is_mtu_probe_packet;
  Opt<PacketLostTrigger> trigger;
};

struct MarkedForRetransmit {
  // A reference, where PacketLost has a pointer: this record cannot be made without frames, and
  // the member is written in every case.
  const QuicFrames& frames;
};

struct EcnStateUpdated {
  Opt<EcnState> old;
  EcnState new_{};
};

}  // namespace qlog::quic
