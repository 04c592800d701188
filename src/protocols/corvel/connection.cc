/*
 * Gives callers one QUIC connection as a thin layer over ConnectionState, which holds the TLS
 * handshake, streams, paths, connection ids and queues. connect() and accept() prepare that state
 * completely before a Connection exists, so a failed setup leaves nothing behind. Calls that are
 * given a time store it in the state before they do their work; those without one rely on the time
 * stored last. Datagrams enter through recv() and leave through the send calls, while the stream
 * and DATAGRAM calls in between change only what is queued.
 */
#include "corvel/connection.h"

#include <algorithm>

#include "corvel/receiver.h"
#include "corvel/sender.h"
#include "corvel/state.h"
#include "corvel/timers.h"
#include "error/try.h"
#include "octets/octets.h"
#include "qlog/streamer.h"

namespace corvel {

using corvel_wire::StreamKind;

namespace {

// RFC 9000 section 7.2.
constexpr std::size_t min_client_dcid_size = 8;
constexpr std::size_t random_dcid_size = 16;

// Relies on local_opened not exceeding peer_limit, since the unsigned difference would wrap. With
// a limit of 100 and 3 opened, 97 are left.
std::uint64_t streams_left(const corvel_streams::StreamCounts& counts) {
  return counts.peer_limit - counts.local_opened;
}

}  // namespace

Connection::Connection(std::unique_ptr<ConnectionState> state) : state_(std::move(state)) {}
// The special members are defined here because the header only declares ConnectionState, and
// unique_ptr needs the complete type to destroy it. A move hands over the pointer, so the state
// keeps its address and the source is left without one.
Connection::Connection(Connection&&) noexcept = default;
Connection& Connection::operator=(Connection&&) noexcept = default;
Connection::~Connection() = default;

// Builds the client's state in the order that its parts depend on: the destination id first, then
// TLS, then the transport parameters that the handshake carries, and last the Initial keys. Each
// step that fails returns at once, and the unique_ptr frees what was built so far.
Result<Connection> Connection::connect(const Config& config, std::string_view server_name,
                                       const ConnectionId& scid, const ip::SocketAddress& local,
                                       const ip::SocketAddress& peer,
                                       const std::optional<ConnectionId>& client_dcid) {
  const ConnectionId dcid = client_dcid ? *client_dcid : ConnectionId::random(random_dcid_size);
  // This can only reject an id given by the caller, since a random one has 16 bytes.
  if (dcid.size() < min_client_dcid_size) return fail(Error::InvalidDcidInitialization);

  auto state = std::make_unique<ConnectionState>(config, false, scid, local, peer);
  // The first id is kept apart from the current one because RFC 9000 section 7.3 has the server
  // repeat it in its transport parameters, whereas the destination id changes once the server has
  // chosen its own.
  state->original_dcid = dcid;
  state->destination_ids.set_initial(dcid);
  TRY(state->tls.init());
  if (!server_name.empty()) TRY(state->tls.set_host_name(server_name));
  TRY(state->announce_local_params());
  // Both ends derive the Initial keys from the client's first destination id (RFC 9001 section
  // 5.2), so these must be the same bytes as were set above.
  TRY(state->install_initial_keys(dcid.bytes()));
  return Connection(std::move(state));
}

// Unlike connect(), this installs no Initial keys: they depend on the destination id that the
// client picked, which comes with its first packet.
Result<Connection> Connection::accept(const Config& config, const ConnectionId& scid,
                                      const ip::SocketAddress& local, const ip::SocketAddress& peer,
                                      const std::optional<RetryIds>& retry) {
  auto state = std::make_unique<ConnectionState>(config, true, scid, local, peer);
  // After a Retry, the client checks both ids against the transport parameters, so they have to be
  // filled in before announce_local_params() below.
  if (retry) {
    state->local_params.original_destination_connection_id = retry->original_destination_id;
    state->local_params.retry_source_connection_id = retry->retry_source_id;
    // A client that answered the Retry has shown that it receives at its address, so the limit on
    // sending to unvalidated addresses need not hold it back.
    state->paths.active()->peer_address_verified = true;
  }
  TRY(state->tls.init());
  TRY(state->announce_local_params());
  return Connection(std::move(state));
}

// ---- The network and the clock ----

Result<> Connection::recv(WritableBytes datagram, const RecvInfo& info, Instant now) {
  state_->now = now;
  return receive_datagram(*state_, datagram, info);
}

Result<Outgoing> Connection::send_on_path(WritableBytes out, Instant now,
                                          const std::optional<ip::SocketAddress>& from,
                                          const std::optional<ip::SocketAddress>& to) {
  state_->now = now;
  // One segment at most makes this a single datagram, through the same code as a batch.
  return send_datagrams(*state_, out, 1, from, to);
}

Result<Outgoing> Connection::send_batch(WritableBytes out, Instant now, std::size_t max_segments) {
  state_->now = now;
  // No addresses are given, which leaves the choice of the path to send_datagrams().
  return send_datagrams(*state_, out, max_segments, {}, {});
}

std::optional<Instant> Connection::timeout_instant() const {
  const Instant next = next_timeout(*state_);
  // The timers use `never` as their idle value; callers get an empty optional instead of a far-off
  // instant to sleep until.
  return next == never ? std::nullopt : std::optional(next);
}

void Connection::on_timeout_at(Instant now) {
  state_->now = now;
  on_timeout(*state_);
}

std::size_t Connection::send_quantum() const {
  const Path* path = state_->paths.active();
  return path ? path->recovery.controller().send_quantum() : 0;
}

Duration Connection::max_release_into_future() const {
  using namespace std::chrono_literals;
  const Path* path = state_->paths.active();
  // An eighth of the smoothed round-trip time, held between 1 and 5 ms: 24 ms gives 3 ms, 100 ms
  // would give 12.5 and is cut to 5. Without an active path the zero is raised to 1 ms.
  return std::clamp<Duration>(path ? path->recovery.rtt().smoothed_rtt / 8 : 0ns, 1ms, 5ms);
}

std::optional<Instant> Connection::next_release_time() const {
  const Path* path = state_->paths.active();
  return path ? path->recovery.controller().release_time() : std::nullopt;
}

std::size_t Connection::max_send_udp_payload_size() const {
  return state_->max_send_udp_payload_size();
}

void Connection::send_ack_eliciting() {
  // This only leaves a mark on the active path. Nothing goes out until the owner calls a send
  // function, and without an active path the request is dropped.
  if (Path* path = state_->paths.active()) path->ack_eliciting_requested = true;
}

// ---- Streams ----

Result<std::size_t> Connection::stream_send(std::uint64_t id, Bytes data, bool fin) {
  return state_->streams.send(id, data, fin);
}

Result<StreamRead> Connection::stream_recv(std::uint64_t id, WritableBytes out) {
  const auto read = TRY(state_->streams.recv(id, out.data(), out.size()));
  return StreamRead{read.size, read.fin};
}

Result<StreamRead> Connection::stream_discard(std::uint64_t id, std::size_t size) {
  // A null destination makes the read throw the bytes away. Size and end of stream are reported
  // just as by stream_recv().
  const auto read = TRY(state_->streams.recv(id, nullptr, size));
  return StreamRead{read.size, read.fin};
}

Result<> Connection::stream_shutdown(std::uint64_t id, Shutdown direction,
                                     std::uint64_t error_code) {
  // The code travels in a frame as a variable-length integer, so a larger one is cut rather than
  // refused.
  error_code = std::min(error_code, octets::max_varint);
  if (direction == Shutdown::Read) {
    // TRY returns on failure, so the counters in both branches count only shutdowns that took
    // effect.
    TRY(state_->streams.shutdown_read(id, error_code));
    ++state_->stats.stopped_stream_count_local;
  } else {
    TRY(state_->streams.shutdown_write(id, error_code));
    state_->update_tx_cap();
    ++state_->stats.reset_stream_count_local;
  }
  return {};
}

Result<> Connection::stream_priority(std::uint64_t id, std::uint8_t urgency, bool incremental) {
  return state_->streams.set_priority(id, urgency, incremental);
}

Result<std::size_t> Connection::stream_capacity(std::uint64_t id) {
  return state_->streams.capacity(id);
}

Result<bool> Connection::stream_writable(std::uint64_t id, std::size_t size) {
  return state_->streams.writable(id, size);
}

std::optional<std::uint64_t> Connection::stream_writable_next() {
  return state_->streams.writable_next();
}

bool Connection::stream_readable(std::uint64_t id) const {
  const auto* stream = state_->streams.map().get(id);
  // An id with no stream behind it counts as not readable, while stream_finished() answers true
  // for it; a loop that reads until the end therefore stops in both cases.
  return stream && stream->recv.is_ready();
}

std::size_t Connection::stream_readable_size(std::uint64_t id) const {
  const auto* stream = state_->streams.map().get(id);
  return stream ? stream->recv.ready_size() : 0;
}

void Connection::readable(std::vector<std::uint64_t>& ids) const {
  const auto& queue = state_->streams.map().readable;
  // Clearing keeps the vector's capacity, so a caller that passes the same one each time seldom
  // causes an allocation. The ids are a copy, which lets the caller read from streams while going
  // through them.
  ids.clear();
  for (const auto* stream = queue.first(); stream; stream = queue.after(*stream))
    ids.push_back(stream->id);
}

bool Connection::stream_finished(std::uint64_t id) const {
  const auto* stream = state_->streams.map().get(id);
  return !stream || stream->recv.is_finished();
}

bool Connection::stream_closed(std::uint64_t id) const {
  const auto* stream = state_->streams.map().get(id);
  // A stream missing from the map is either over and removed or was never there. Only the first
  // counts as closed, so this can be false for an id for which stream_finished() is true.
  return stream ? stream->is_complete() : state_->streams.map().is_collected(id);
}

std::uint64_t Connection::peer_streams_left_bidi() const {
  return streams_left(state_->streams.map().counts(StreamKind::bidi));
}

std::uint64_t Connection::local_max_streams_bidi() const {
  return state_->streams.map().counts(StreamKind::bidi).local_limit;
}

// ---- DATAGRAM frames ----

Result<> Connection::dgram_send(Bytes head, Bytes tail) {
  // The checks run from lasting to passing obstacles: a payload that is too large gets
  // BufferTooShort even when the queue is full, so `Done` means that the same payload may fit
  // later. The queue is not touched until all of them have passed.
  const auto max_size = state_->dgram_max_writable_len();
  if (!max_size) return fail(Error::InvalidState);
  if (head.size() + tail.size() > *max_size) return fail(Error::BufferTooShort);
  DatagramQueue& queue = state_->datagrams_out;
  if (queue.is_full()) return fail(Error::Done);
  queue.push(head, tail);

  Path* path = state_->paths.active();
  // Datagrams waiting here are demand that the window holds back. With 3000 bytes queued and 2400
  // available, the controller hears that the window is full; the payload stays queued either way.
  if (path && queue.byte_size() > path->recovery.cwnd_available())
    path->recovery.controller().on_window_full();
  return {};
}

std::optional<std::size_t> Connection::dgram_max_writable_len() const {
  return state_->dgram_max_writable_len();
}
std::size_t Connection::dgram_send_queue_len() const { return state_->datagrams_out.size(); }

void Connection::set_datagram_receiver(DatagramReceiver* receiver) {
  state_->datagram_receiver = receiver;
}

std::optional<WritableBytes> Connection::dgram_recv() {
  if (state_->datagrams_in.empty()) return std::nullopt;
  return state_->datagrams_in.pop();
}

std::size_t Connection::dgram_recv_queue_len() const { return state_->datagrams_in.size(); }

// ---- The end ----

Result<> Connection::close(bool is_app, std::uint64_t error_code, std::string_view reason) {
  // The reason is copied, so the caller's view need not outlive the call. The code is cut to what
  // a variable-length integer can carry.
  return state_->close({is_app, std::min(error_code, octets::max_varint), std::string(reason)});
}

// Draining has no flag of its own: the state is a draining timer that has been set.
bool Connection::is_draining() const { return state_->draining_timer != never; }
bool Connection::is_closed() const { return state_->closed; }
bool Connection::is_timed_out() const { return state_->timed_out; }
const std::optional<ConnectionError>& Connection::local_error() const {
  return state_->local_error;
}
const std::optional<ConnectionError>& Connection::peer_error() const { return state_->peer_error; }

// ---- The handshake ----

bool Connection::is_server() const { return state_->is_server; }
bool Connection::is_established() const { return state_->established; }
bool Connection::is_in_early_data() const { return state_->tls.is_in_early_data(); }
bool Connection::is_resumed() const { return state_->tls.is_resumed(); }
std::string_view Connection::application_proto() const { return state_->tls.alpn_protocol(); }
ssl_st* Connection::tls() const { return state_->tls.ssl(); }
Bytes Connection::session() const { return state_->tls.session(); }

Result<> Connection::set_session(Bytes session) {
  // BoringSSL would end the process.
  if (state_->is_server || state_->tls.has_begun()) return fail(Error::InvalidState);
  // The saved session also yields the transport parameters that were stored with it, still
  // encoded.
  const Bytes params = TRY(state_->tls.set_session(session));
  // Early data goes out before the server's new parameters arrive, so the remembered ones set its
  // limits until then (RFC 9000 section 7.4.1).
  state_->apply_peer_params(TRY(TransportParams::decode(params, false)));
  return {};
}

const TransportParams& Connection::local_transport_params() const { return state_->local_params; }

const TransportParams* Connection::peer_transport_params() const {
  return state_->has_peer_params ? &state_->peer_params : nullptr;
}

const Config& Connection::config() const { return state_->config; }
Result<> Connection::initiate_key_update() { return state_->initiate_key_update(); }

// ---- Connection ids and paths ----

const ConnectionId& Connection::source_id() const { return state_->source_id(); }
const ConnectionId& Connection::destination_id() const { return state_->destination_id(); }

std::vector<ConnectionId> Connection::source_ids() const {
  // The result is a list of copies, which stays valid when ids are issued or retired later.
  std::vector<ConnectionId> ids;
  for (const IdEntry& entry : state_->source_ids.entries()) ids.push_back(entry.id);
  return ids;
}

std::size_t Connection::scids_left() const {
  // An end that uses an empty connection id cannot issue others (RFC 9000 section 5.1.1).
  if (source_id().empty()) return 0;
  const std::uint64_t limit =
      std::min(state_->source_ids.limit(), state_->local_params.active_conn_id_limit);
  // The smaller of the two limits counts. With limits of 8 and 4 and one id in use, 3 are left;
  // with 5 in use, the inner minimum turns the result into 0 instead of letting it wrap.
  return limit - std::min<std::uint64_t>(limit, state_->source_ids.entries().size());
}

Result<std::uint64_t> Connection::new_scid(const ConnectionId& id, const ResetToken& token,
                                           bool retire_if_needed) {
  return state_->source_ids.issue(id, token, retire_if_needed);
}

std::optional<ConnectionId> Connection::pop_retired_scid() {
  return state_->source_ids.pop_retired();
}
std::optional<PathEvent> Connection::path_event_next() { return state_->paths.pop_event(); }

// ---- Observing ----

const std::string& Connection::trace_id() const { return state_->trace_id; }
const Statistics& Connection::stats() const { return state_->stats; }

FlowStatistics Connection::flow_stats() const {
  const auto& streams = state_->streams;
  const auto& bidi = streams.map().counts(StreamKind::bidi);
  // Limits cross over: the peer's limit bounds the streams opened here, and the local limit bounds
  // the peer's. With a local limit of 100 and 4 opened by the peer, it has 96 left.
  FlowStatistics stats{.rx_data = streams.rx_data(),
                       .rx_data_consumed = streams.flow().consumed(),
                       .max_rx_data = streams.flow().max_data(),
                       .max_rx_data_next = streams.flow().max_data_next(streams.unread()),
                       .flow_control_window = streams.flow().window(),
                       .tx_data = streams.tx_data(),
                       .max_tx_data = streams.max_tx_data(),
                       .tx_buffered = streams.tx_buffered(),
                       .local_bidi_streams_opened = bidi.local_opened,
                       .local_bidi_streams_left = streams_left(bidi),
                       .peer_bidi_streams_opened = bidi.peer_opened,
                       .peer_bidi_streams_left = bidi.local_limit - bidi.peer_opened,
                       .streams_collected = streams.map().collected_count()};
  // These sums cover just the streams that the map still holds; collected ones appear only in the
  // count above.
  for (const auto& [id, stream] : streams.map().all()) {
    stats.receive_buffer_sum += stream.recv.held();
    stats.receive_buffer_len_sum += stream.recv.highest_off();
    stats.send_buffer_sum += stream.send.held();
  }
  return stats;
}

std::vector<PathStatistics> Connection::path_stats() const {
  std::vector<PathStatistics> all;
  // Figures that depend on time are taken at the last instant the connection was told, so after an
  // idle spell they describe that moment and not the present.
  for (const Path& path : state_->paths.all()) all.push_back(path.stats(state_->now));
  return all;
}

std::optional<PathStatistics> Connection::active_path_stats() const {
  const Path* path = state_->paths.active();
  return path ? std::optional(path->stats(state_->now)) : std::nullopt;
}

void Connection::set_qlog_sink_with_level(std::unique_ptr<qlog::QlogSink> sink, std::string title,
                                          std::string description, qlog::Importance level,
                                          Instant now, timing::WallTime wall_clock) {
  // The time is stored first because the trace below starts from it.
  state_->now = now;
  const auto role = is_server() ? qlog::VantagePointType::server : qlog::VantagePointType::client;
  auto streamer = std::make_unique<qlog::QlogStreamer>(
      title, description, now, qlog::TraceSeq::of_connection(title, description, role, wall_clock),
      level, qlog::TimePrecision::microseconds, std::move(sink));
  // The result is dropped on purpose: a log that cannot be started must not disturb the
  // connection.
  std::ignore = streamer->start_log();
  auto trace = std::make_unique<Trace>(std::move(streamer), state_->now);
  // connect() and accept() announced these parameters before a sink could be attached, so they are
  // recorded now or would be missing from the trace.
  trace->local_parameters(state_->local_params, state_->tls.cipher());
  state_->set_trace(std::move(trace));
}

// Takes the same way as replacing a trace, with nothing to put in its place.
void Connection::clear_qlog_sink() { state_->set_trace(nullptr); }

qlog::QlogStreamer* Connection::qlog_streamer() const {
  return state_->trace ? state_->trace->streamer() : nullptr;
}

Instant Connection::now() const { return state_->now; }

}  // namespace corvel
