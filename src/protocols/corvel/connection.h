#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/config.h"
#include "corvel/statistics.h"
#include "corvel/vocabulary.h"
#include "ip/socket_address.h"
#include "timing/date_time.h"

struct ssl_st;

namespace qlog {
class QlogSink;
class QlogStreamer;
enum class Importance : std::uint8_t;
}  // namespace qlog

namespace corvel {

struct ConnectionState;

struct RecvInfo {
  ip::SocketAddress from;
  ip::SocketAddress to;
};

// The packets written for the socket: UDP datagrams of `segment_size` back to back, of which only
// the last may be shorter.
struct Outgoing {
  std::size_t size = 0;
  std::size_t segment_size = 0;
  ip::SocketAddress from;
  ip::SocketAddress to;
  Instant at;  // when they should leave: later than now only by the pacer of BBRv2

  std::size_t count() const { return (size + segment_size - 1) / segment_size; }
};

// The content of a CONNECTION_CLOSE frame. A TLS alert is the transport code 0x100 plus the alert.
struct ConnectionError {
  bool is_app = false;
  std::uint64_t error_code = 0;
  std::string reason;  // any bytes

  bool operator==(const ConnectionError&) const = default;
};

// The connection ids that a server remembers of the Retry that it sent.
struct RetryIds {
  ConnectionId original_destination_id;
  ConnectionId retry_source_id;
};

struct StreamRead {
  std::size_t size = 0;
  bool fin = false;

  bool operator==(const StreamRead&) const = default;
};

enum class Shutdown : std::uint8_t { Read, Write };

struct PathEvent {
  enum Kind : std::uint8_t {
    NewPathSeen,
    ValidationSucceeded,
    ValidationFailed,
    PathClosed,
    PeerAddressMigrated,
    SourceIdReused,  // `sequence`, which was in use at `before`
  };
  Kind kind;
  ip::SocketAddress local_addr;
  ip::SocketAddress peer_addr;
  std::uint64_t sequence = 0;
  RecvInfo before{};
};

// Gets the payloads of DATAGRAM frames where they were decrypted, in the buffer given to recv().
class DatagramReceiver {
 public:
  // Called from within recv(). It may change the payload, and of the connection it may call
  // dgram_send() and what is const.
  virtual void on_datagram(WritableBytes payload) = 0;

 protected:
  ~DatagramReceiver() = default;
};

// One end of a QUIC connection (RFC 9000, 9001, 9002, 9221). It does no I/O and reads no clock: its
// owner hands in UDP datagrams and the time, from one thread at a time.
//
//   for (auto& datagram : received) connection.recv(datagram.bytes, datagram.info, now);
//   ... read and write streams and datagrams ...
//   while (auto out = connection.send_batch(buffer, now)) socket.send(buffer, *out);
//   sleep_until(connection.timeout_instant());  // and then connection.on_timeout_at(now)
//
//   state        ends by
//   handshaking  the end of the TLS handshake: is_established()
//   established  close() or a violation by the peer: closing; the peer's close or reset: draining
//   closing      sending CONNECTION_CLOSE: draining
//   draining     three probe timeouts: closed
//   closed       reached from every state by the idle timeout, or when no path is left
class Connection {
 public:
  // A client. `server_name` is sent and is what the certificate is verified against; none if empty.
  // The first destination id is random unless given, and has at least 8 bytes.
  static Result<Connection> connect(const Config& config, std::string_view server_name,
                                    const ConnectionId& scid, const ip::SocketAddress& local,
                                    const ip::SocketAddress& peer,
                                    const std::optional<ConnectionId>& client_dcid = {});
  // A server, for the Initial packet that is received next.
  static Result<Connection> accept(const Config& config, const ConnectionId& scid,
                                   const ip::SocketAddress& local, const ip::SocketAddress& peer,
                                   const std::optional<RetryIds>& retry = {});

  Connection(Connection&&) noexcept;
  Connection& operator=(Connection&&) noexcept;
  ~Connection();

  // ---- The network and the clock ----

  // Takes one UDP datagram, and decrypts it where it lies. What cannot be read is dropped without
  // an error. After an error the connection is closing or closed: go on sending.
  Result<> recv(WritableBytes datagram, const RecvInfo& info, Instant now);

  // Writes one UDP datagram; `Done` when there is nothing to send. The addresses, if given, choose
  // the path.
  Result<Outgoing> send_on_path(WritableBytes out, Instant now,
                                const std::optional<ip::SocketAddress>& from = {},
                                const std::optional<ip::SocketAddress>& to = {});
  // Writes as many datagrams as one call with segmentation offload can take, for one path.
  Result<Outgoing> send_batch(WritableBytes out, Instant now, std::size_t max_segments = 64);

  std::optional<Instant> timeout_instant() const;
  void on_timeout_at(Instant now);

  // How many bytes should leave in one burst, and how long before their time they may.
  std::size_t send_quantum() const;
  Duration max_release_into_future() const;
  // When the pacer wants the next packet to leave; nothing for at once.
  std::optional<Instant> next_release_time() const;
  std::size_t max_send_udp_payload_size() const;
  // Makes the next packet one that the peer acknowledges, which keeps the connection alive.
  void send_ack_eliciting();

  // ---- Streams ----

  // Takes what flow control and the congestion window allow, and `fin` only with the last byte.
  // `Done` when that is nothing. Opens a local stream, also with no data.
  Result<std::size_t> stream_send(std::uint64_t id, Bytes data, bool fin);
  // `Done` when nothing is ready.
  Result<StreamRead> stream_recv(std::uint64_t id, WritableBytes out);
  Result<StreamRead> stream_discard(std::uint64_t id, std::size_t size);
  // Sends STOP_SENDING for `Read`, RESET_STREAM for `Write`.
  Result<> stream_shutdown(std::uint64_t id, Shutdown direction, std::uint64_t error_code);
  // The lower urgency goes first; new streams have 127 and are incremental. Opens a local stream.
  Result<> stream_priority(std::uint64_t id, std::uint8_t urgency, bool incremental);

  // How much stream_send() would take.
  Result<std::size_t> stream_capacity(std::uint64_t id);
  // Whether it would take `size`. If not, stream_writable_next() names the stream when it would.
  Result<bool> stream_writable(std::uint64_t id, std::size_t size);
  // Names each stream once that has become writable or was stopped by the peer.
  std::optional<std::uint64_t> stream_writable_next();

  // Whether data, the end or a reset waits to be read.
  bool stream_readable(std::uint64_t id) const;
  // How many bytes stream_recv() could give.
  std::size_t stream_readable_size(std::uint64_t id) const;
  // Replaces the content of `ids` by the readable streams, the most urgent first.
  void readable(std::vector<std::uint64_t>& ids) const;
  // Whether nothing is left before the end of the receiving side. True also for unknown streams.
  bool stream_finished(std::uint64_t id) const;
  // Whether both directions are over.
  bool stream_closed(std::uint64_t id) const;

  // How many more streams the peer lets this end open.
  std::uint64_t peer_streams_left_bidi() const;
  // How many streams the peer may open in all.
  std::uint64_t local_max_streams_bidi() const;

  // ---- DATAGRAM frames. Once the queues have been in use, none of this allocates. ----

  // Queues `head` and `tail` as one payload. `Done` when the queue is full, `BufferTooShort` when
  // it is too large, `InvalidState` when the peer takes none.
  Result<> dgram_send(Bytes head, Bytes tail = {});
  // The largest payload; nothing when none can be sent.
  std::optional<std::size_t> dgram_max_writable_len() const;
  std::size_t dgram_send_queue_len() const;

  // While there is a receiver, which stays the caller's, payloads go to it and are not queued.
  void set_datagram_receiver(DatagramReceiver* receiver);
  // Takes the oldest payload from the queue. It stays valid until the next call of this or recv().
  std::optional<WritableBytes> dgram_recv();
  std::size_t dgram_recv_queue_len() const;

  // ---- The end ----

  // `Done` when the connection is closing, draining or closed already.
  Result<> close(bool is_app, std::uint64_t error_code, std::string_view reason);
  bool is_draining() const;
  bool is_closed() const;
  bool is_timed_out() const;
  const std::optional<ConnectionError>& local_error() const;
  const std::optional<ConnectionError>& peer_error() const;

  // ---- The handshake ----

  bool is_server() const;
  bool is_established() const;
  bool is_in_early_data() const;
  bool is_resumed() const;
  std::string_view application_proto() const;
  // For questions about the cipher, the certificates and the like.
  ssl_st* tls() const;
  // The session with which a later connection resumes; empty until the server has sent a ticket.
  Bytes session() const;
  Result<> set_session(Bytes session);  // before anything is sent
  const TransportParams& local_transport_params() const;
  // Null until they have arrived.
  const TransportParams* peer_transport_params() const;
  const Config& config() const;
  // Begins a key update. `Done` while one cannot begin: before the handshake is confirmed, and
  // until the last one has settled.
  Result<> initiate_key_update();

  // ---- Connection ids and paths ----

  const ConnectionId& source_id() const;
  const ConnectionId& destination_id() const;
  std::vector<ConnectionId> source_ids() const;
  // How many more source ids the peer and this end would hold.
  std::size_t scids_left() const;
  // Announces another id of this end, and tells its sequence number.
  Result<std::uint64_t> new_scid(const ConnectionId& id, const ResetToken& token,
                                 bool retire_if_needed);
  // An id that the peer no longer sends to.
  std::optional<ConnectionId> pop_retired_scid();
  std::optional<PathEvent> path_event_next();

  // ---- Observing ----

  const std::string& trace_id() const;  // begins each line in the log
  const Statistics& stats() const;
  FlowStatistics flow_stats() const;  // visits every stream
  std::vector<PathStatistics> path_stats() const;
  std::optional<PathStatistics> active_path_stats() const;

  // Begins a trace, and ends the one before. It also ends when the connection is closed.
  void set_qlog_sink_with_level(std::unique_ptr<qlog::QlogSink> sink, std::string title,
                                std::string description, qlog::Importance level, Instant now,
                                timing::WallTime wall_clock);
  void clear_qlog_sink();
  // Null while no trace is written.
  qlog::QlogStreamer* qlog_streamer() const;
  // The latest time that the connection was told, for events of the layers above.
  Instant now() const;

 private:
  explicit Connection(std::unique_ptr<ConnectionState> state);
  friend struct ConnectionState;

  std::unique_ptr<ConnectionState> state_;
};

}  // namespace corvel
