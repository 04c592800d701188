#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "corvel/connection.h"
#include "corvel/path.h"
#include "corvel_streams/streams.h"
#include "corvel_wire/packet_key.h"
#include "qlog/quic_frames.h"

namespace corvel {

// A packet in the clear, just received or about to be protected.
struct PlainPacket {
  const Header& header;
  std::uint64_t number;
  Bytes payload;
  std::size_t size;  // on the wire
};

// Turns what happens to a connection into qlog events. A connection without a sink has none.
class Trace final : public corvel_streams::MoveObserver {
 public:
  // `now` is the connection's, and is read for each event.
  Trace(std::unique_ptr<qlog::QlogStreamer> streamer, const Instant& now);
  ~Trace();

  qlog::QlogStreamer* streamer() const { return streamer_.get(); }

  void local_parameters(const TransportParams& params,
                        std::optional<corvel_wire::Algorithm> cipher);
  void peer_parameters(const TransportParams& params, std::optional<corvel_wire::Algorithm> cipher);
  bool has_peer_parameters() const { return has_peer_parameters_; }

  void packet_sent(const PlainPacket& packet);
  void packet_received(const PlainPacket& packet);
  // Tells what has changed since the last time.
  void recovery_metrics(const Path& path);
  void key_updated(bool by_peer);
  void mtu_updated(std::size_t before, std::size_t after);
  void on_data_moved(std::uint64_t stream_id, corvel_streams::Piece piece, Move move) override;

  void closed_in_handshake();
  void closed_when_idle();
  void closed(const std::optional<ConnectionError>& local,
              const std::optional<ConnectionError>& peer);

 private:
  struct Metrics {
    std::optional<Duration> min_rtt, smoothed_rtt, latest_rtt, rttvar;
    std::optional<std::uint64_t> cwnd, bytes_in_flight, ssthresh, pto_count;
    std::optional<std::uint64_t> pacing_rate, delivery_rate, send_rate, ack_rate;
    std::optional<std::uint64_t> lost_packets, lost_bytes;
    std::string_view state;
  };

  template <class Event>
  void add(const Event& event);
  void parameters(const TransportParams& params, std::optional<corvel_wire::Algorithm> cipher,
                  bool own);
  const qlog::quic::QuicFrames* frames_of(const PlainPacket& packet);

  std::unique_ptr<qlog::QlogStreamer> streamer_;
  const Instant& now_;
  bool has_peer_parameters_ = false;
  Metrics reported_;

  // Kept for their memory.
  qlog::quic::QuicFrames frames_;
  std::vector<corvel_wire::Range> ranges_;
  std::vector<qlog::quic::AckRange> ack_ranges_;
};

}  // namespace corvel
