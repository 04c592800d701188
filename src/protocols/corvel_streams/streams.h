#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "corvel_streams/stream_map.h"
#include "corvel_wire/frame.h"

namespace corvel_streams {

namespace frame = corvel_wire::frame;

// Hears of stream data that changes hands, for a trace.
class MoveObserver {
 public:
  enum class Move : std::uint8_t { written, read, dropped };
  virtual void on_data_moved(std::uint64_t stream_id, Piece piece, Move move) = 0;

 protected:
  ~MoveObserver() = default;
};

// The part of a stream that a STREAM frame has carried, with the stream's id.
struct StreamPiece {
  std::uint64_t stream_id = 0;
  Piece piece;
};

// All streams of a connection with the flow control that they share. It has three sides, each in a
// file of its own: the application's, the frames that arrive, and the frames that leave.
class Streams {
 public:
  struct Settings {
    bool is_server = false;
    std::uint64_t connection_window_ceiling = 0;
    std::uint64_t stream_window_ceiling = 0;
    double send_capacity_scale = 1.0;
    bool respond_to_data_blocked = true;
    bool track_peer_stream_limit = false;
  };

  Streams(BlockPool& pool, const Settings& settings, const corvel_wire::TransportParams& local);

  void set_peer_params(const corvel_wire::TransportParams& peer);
  void set_observer(MoveObserver* observer) { observer_ = observer; }
  // Lets the application queue what the peer's credit and the free congestion window allow.
  void update_tx_cap(std::size_t cwnd_available);

  // ---- The application. corvel/connection.h says what each does. ----

  Result<std::size_t> send(std::uint64_t id, Bytes data, bool fin);
  Result<Read> recv(std::uint64_t id, std::uint8_t* out, std::size_t size);  // null discards
  Result<> shutdown_read(std::uint64_t id, std::uint64_t error_code);
  Result<> shutdown_write(std::uint64_t id, std::uint64_t error_code);
  Result<> set_priority(std::uint64_t id, std::uint8_t urgency, bool incremental);
  Result<std::size_t> capacity(std::uint64_t id);
  Result<bool> writable(std::uint64_t id, std::size_t size);
  std::optional<std::uint64_t> writable_next();

  // ---- Frames that arrive. Those for streams that are over are ignored. ----

  Result<> on_frame(const frame::Stream& frame);
  // The next two return whether the frame had a stream to act on.
  Result<bool> on_frame(const frame::ResetStream& frame);
  Result<bool> on_frame(const frame::StopSending& frame);
  Result<> on_frame(const frame::MaxData& frame);
  Result<> on_frame(const frame::MaxStreamData& frame);
  Result<> on_frame(const frame::MaxStreams& frame);
  void on_frame(const frame::DataBlocked& frame, Instant now);

  // ---- Frames that leave ----

  bool has_control_frames(Instant now) const;
  void place_control_frames(corvel_wire::FrameSink& sink, Instant now, Duration rtt);
  bool has_data() const { return !map_.flushable.empty(); }
  // Writes one STREAM frame of the stream whose turn it is, and takes it off the start of `out`.
  std::optional<StreamPiece> write_stream_frame(WritableBytes& out);

  void on_acked(const StreamPiece& sent);
  void on_acked(const frame::ResetStream& sent);
  // Tells whether the data will be sent again.
  bool on_lost(const StreamPiece& sent);
  void on_lost(const frame::ResetStream& sent);
  void on_lost(const frame::StopSending& sent);
  void on_lost(const frame::MaxData& sent);
  void on_lost(const frame::MaxStreamData& sent);
  void on_lost(const frame::MaxStreams& sent);
  void on_lost(const frame::StreamsBlocked& sent);

  const StreamMap& map() const { return map_; }
  const FlowControl& flow() const { return flow_; }
  std::uint64_t rx_data() const { return rx_data_; }
  std::uint64_t unread() const { return rx_data_ - flow_.consumed(); }
  std::uint64_t tx_data() const { return tx_data_; }
  std::uint64_t max_tx_data() const { return max_tx_data_; }
  std::uint64_t tx_buffered() const { return tx_buffered_; }

 private:
  std::uint64_t tx_credit() const { return max_tx_data_ - std::min(max_tx_data_, tx_data_); }
  Result<Stream*> open(std::uint64_t id);
  Result<> refuse_if_stopped(Stream& stream);
  void note_blocked(Stream& stream);
  void reset(Stream& stream, std::uint64_t error_code, std::uint64_t was_pending,
             std::uint64_t unsent);
  Result<Stream*> stream_for_frame(std::uint64_t id, bool direction_exists);
  template <class Change>
  Result<> receive(Stream& stream, std::uint64_t end, Change change);
  bool data_blocked_is_due(Instant now) const;
  void place_stream_limits(corvel_wire::FrameSink& sink, Instant now);
  void place_window_updates(corvel_wire::FrameSink& sink, Instant now, Duration rtt);
  void place_max_data(corvel_wire::FrameSink& sink, Instant now, Duration rtt);
  void request_window_update(std::uint64_t id);
  void observe(std::uint64_t id, Piece piece, MoveObserver::Move move) const {
    if (observer_) observer_->on_data_moved(id, piece, move);
  }

  Settings settings_;
  StreamMap map_;
  MoveObserver* observer_ = nullptr;

  FlowControl flow_;
  std::uint64_t rx_data_ = 0;  // the sum of the highest offsets

  std::uint64_t tx_data_ = 0;  // taken from the application
  std::uint64_t max_tx_data_ = 0;
  std::uint64_t tx_buffered_ = 0;  // the sum of what is pending in the send buffers
  std::size_t tx_cap_ = 0;
  bool stop_untold_ = false;  // a stopped stream may wait in the writable queue

  // The frames that wait for a packet.
  bool max_data_wanted_ = false;
  bool max_data_repeat_wanted_ = false;
  std::optional<Instant> max_data_repeated_at_;
  std::optional<std::uint64_t> data_blocked_at_;
  std::optional<Instant> data_blocked_sent_at_;
  std::vector<std::uint64_t> window_update_ids_;
  std::map<std::uint64_t, frame::StopSending> stop_requests_;
  std::map<std::uint64_t, frame::ResetStream> reset_requests_;
  std::map<std::uint64_t, frame::StreamDataBlocked> blocked_limits_;
};

}  // namespace corvel_streams
