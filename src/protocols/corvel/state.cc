/*
 * Carries out the steps of a connection that touch several of its parts at once: the handshake,
 * the choice of ids and path, size limits, and the end. The constructor ties the parts together,
 * and calls to advance_handshake later feed the peer's parameters to streams, ids and paths before
 * the connection counts as established. Timers are set from the shared field now, which must be
 * current by then. close and start_draining set fields that is_ending reads, and mark_closed
 * completes the end.
 */
#include "corvel/state.h"

#include <algorithm>

#include "corvel/outcome.h"
#include "error/try.h"
#include "events/log.h"

namespace corvel {
namespace {

// The token follows from the key and the id, so it can be derived again for the same id without
// stored state. A client gets none, since only servers may announce one.
std::optional<ResetToken> first_reset_token(const Config& config, bool is_server,
                                            const ConnectionId& scid) {
  if (!is_server || !config.stateless_reset_key) return std::nullopt;
  return config.stateless_reset_key->derive_token(scid);
}

corvel_streams::Streams::Settings stream_settings(const Config& config, bool is_server) {
  return {.is_server = is_server,
          .connection_window_ceiling = config.connection_window_ceiling,
          .stream_window_ceiling = config.stream_window_ceiling,
          .send_capacity_scale = config.send_capacity_scale,
          .respond_to_data_blocked = config.respond_to_data_blocked,
          .track_peer_stream_limit = config.track_peer_stream_limit};
}

}  // namespace

// Members are initialised in the order of their declaration in the class, so local_params must
// stay declared before destination_ids, paths and streams, which read it here.
ConnectionState::ConnectionState(const Config& with_config, bool as_server,
                                 const ConnectionId& scid, const ip::SocketAddress& local,
                                 const ip::SocketAddress& peer)
    : config(with_config),
      is_server(as_server),
      trace_id(scid.to_text()),
      version(is_server ? protocol_version : config.version()),
      spaces{{PacketSpace(blocks), PacketSpace(blocks), PacketSpace(blocks)}},
      tls(config, is_server, spaces, trace_id),
      local_params(config.local_transport_params()),
      address_validated_by_peer(is_server),
      source_ids(scid, first_reset_token(config, is_server, scid)),
      destination_ids(local_params.active_conn_id_limit),
      paths(std::make_unique<Path>(local, peer, config, trace_id, PathValidationState::Validated),
            local_params.active_conn_id_limit),
      streams(blocks, stream_settings(config, is_server), local_params),
      datagrams_out(config.datagram_send_queue_capacity()),
      datagrams_in(config.datagram_recv_queue_capacity()) {
  local_params.initial_source_connection_id = scid;
  local_params.stateless_reset_token = source_ids.entries().front().reset_token;
  Path& path = paths.all().front();
  path.scid_seq = path.dcid_seq = 0;
  path.peer_address_verified = !is_server;
}

// The flag of PacketKey::initial names the sender: a server opens with false, the client's key,
// and seals with true, its own. A client does the reverse, so the two ends match.
Result<> ConnectionState::install_initial_keys(Bytes first_dcid) {
  spaces[Epoch::Initial].open = TRY(PacketKey::initial(first_dcid, !is_server));
  spaces[Epoch::Initial].seal = TRY(PacketKey::initial(first_dcid, is_server));
  has_initial_keys = true;
  return {};
}

// Can be called repeatedly as the handshake moves on. Parameters are checked before they are
// applied, and are in place by the time on_established runs, because a completed handshake without
// them fails first.
Result<> ConnectionState::advance_handshake() {
  if (const auto advanced = tls.advance(); !advanced) {
    if (!local_error) local_error = ConnectionError{.error_code = *tls.failure_code()};
    return advanced;
  }
  if (established) return {};

  // Empty ones lack the id that must be there.
  if (const Bytes encoded = tls.peer_transport_params();
      !has_peer_params && (!encoded.empty() || tls.is_completed())) {
    auto params =
        TransportParams::decode(encoded, is_server, config.unknown_transport_params_limit);
    if (!params) return fail(Error::InvalidTransportParam);
    TRY(check_peer_params(*params));
    if (params->stateless_reset_token)
      destination_ids.set_initial_reset_token(*params->stateless_reset_token);
    apply_peer_params(std::move(*params));
    has_peer_params = true;
  }
  if (tls.is_completed()) on_established();
  return {};
}

// The ids of the handshake travelled unprotected; this proves them (RFC 9000 section 7.3).
Result<> ConnectionState::check_peer_params(const TransportParams& params) const {
  const bool agree =
      params.initial_source_connection_id == destination_id() &&
      (is_server || (params.original_destination_connection_id == original_dcid &&
                     (!retry_scid || params.retry_source_connection_id == retry_scid)));
  return agree ? Result<>() : fail(Error::InvalidTransportParam);
}

void ConnectionState::apply_peer_params(TransportParams params) {
  peer_params = std::move(params);
  streams.set_peer_params(peer_params);
  source_ids.set_limit(peer_params.active_conn_id_limit);
  for (Path& path : paths.all()) path.apply_peer_params(peer_params);
  update_tx_cap();
}

// A server confirms the handshake as soon as it completes (RFC 9001 section 4.1.2). The flag is
// set before drop_epoch, which passes handshake_status() on to loss recovery.
void ConnectionState::on_established() {
  established = true;
  early_packets.clear();
  if (is_server) {
    handshake_confirmed = handshake_done_owed = true;
    drop_epoch(Epoch::Handshake);
  }
  LOG_TRACE_TO(log_target, "{} connection established: {} {}", trace_id, tls.summary(),
               peer_params);
}

// A second call does nothing, as the open key is gone. The keys are cleared before recovery is
// told, since handshake_status() looks at them and must no longer report Handshake keys once that
// epoch is dropped.
void ConnectionState::drop_epoch(Epoch epoch) {
  PacketSpace& space = spaces[epoch];
  if (!space.open) return;
  space.open.reset();
  space.seal.reset();
  space.crypto = CryptoStream(blocks);
  space.ack_owed = false;
  for (Path& path : paths.all())
    path.recovery.on_pkt_num_space_discarded(epoch, handshake_status(), now);
  LOG_TRACE_TO(log_target, "{} dropped epoch {} state", trace_id, static_cast<int>(epoch));
}

Result<> ConnectionState::initiate_key_update() {
  if (!handshake_confirmed || is_ending()) return fail(Error::Done);
  TRY(key_phases.initiate());
  LOG_TRACE_TO(log_target, "{} key update initiated", trace_id);
  on_keys_updated(false);
  return {};
}

void ConnectionState::on_keys_updated(bool by_peer) {
  ++stats.key_updates;
  if (trace) trace->key_updated(by_peer);
}

const ConnectionId& ConnectionState::source_id() const {
  const Path* path = paths.active();
  const IdEntry* entry = path ? source_ids.get(path->scid_seq) : nullptr;
  return (entry ? *entry : source_ids.entries().front()).id;
}

const ConnectionId& ConnectionState::destination_id() const {
  const Path* path = paths.active();
  const IdEntry* entry = path ? destination_ids.get(path->dcid_seq) : nullptr;
  return (entry ? *entry : destination_ids.entries().front()).id;
}

void ConnectionState::set_active_path(Path& path) {
  // Nothing more is sent on the others, so nothing would ever show their packets lost.
  for (Path& other : paths.all()) {
    if (&other != &path) send_anew(*this, other, Epoch::Application);
  }
  paths.set_active(path);
}

// Takes the first listed id that is free: with ids 0, 1 and 2 and paths on 0 and 1, that is 2.
// Empty ids may be shared between paths. On false the path keeps what it had.
bool ConnectionState::give_destination_id(Path& path) {
  for (const IdEntry& entry : destination_ids.entries()) {
    auto uses_it = [&](const Path& other) { return other.dcid_seq == entry.sequence; };
    if (!entry.id.empty() && paths.first_where(uses_it)) continue;
    path.dcid_seq = entry.sequence;
    return true;
  }
  return false;
}

std::size_t ConnectionState::max_send_udp_payload_size() const {
  const Path* path = paths.active();
  return path && established ? path->recovery.max_datagram_size() : min_datagram_size;
}

std::optional<std::size_t> ConnectionState::dgram_max_writable_len() const {
  const bool has_key = spaces[Epoch::Application].seal || tls.early_key();
  if (!peer_params.max_datagram_frame_size || !has_key) return std::nullopt;
  // First byte, id, longest packet number and tag. With 1350-byte datagrams, a 20-byte id and a
  // 16-byte tag this is 41, which leaves 1309 for the frame. The peer's limit covers the whole
  // frame, so the frame header comes off after the minimum is taken.
  const std::size_t overhead = 1 + destination_id().size() + 4 + corvel_wire::tag_size;
  const std::size_t frame_size = std::min<std::uint64_t>(max_send_udp_payload_size() - overhead,
                                                         *peer_params.max_datagram_frame_size);
  if (frame_size < corvel_wire::dgram_header_len) return std::nullopt;
  return frame_size - corvel_wire::dgram_header_len;
}

void ConnectionState::update_tx_cap() {
  const Path* path = paths.active();
  streams.update_tx_cap(path ? path->recovery.free_window() : 0);
}

// Both what waits now and what was taken since last_tx_data must fit into the free window: with
// room for 12000 bytes, 1000 waiting and 20000 taken since, the answer is false. The inner min
// keeps the unsigned subtraction from wrapping.
bool ConnectionState::is_app_limited(const Path& path) const {
  const std::size_t room = path.recovery.cwnd_available();
  return streams.tx_buffered() + datagrams_out.byte_size() < room &&
         streams.tx_data() - std::min(streams.tx_data(), last_tx_data) < room;
}

Result<> ConnectionState::close(ConnectionError error) {
  if (is_ending()) return fail(Error::Done);
  // Keys that anybody can derive must not carry the application's words (RFC 9000 section 10.2.3).
  if (error.is_app && !established && !tls.is_in_early_data())
    error = {.error_code = application_error};
  local_error = std::move(error);
  if (stats.packets_received == 0) mark_closed();
  return {};
}

void ConnectionState::start_draining() {
  const Path* path = paths.active();
  draining_timer = now + 3 * (path ? *path : paths.all().front()).recovery.pto();
}

// An unfinished handshake outranks a timeout in what the trace is told. The trace is then
// released, so a second call reports nothing.
void ConnectionState::mark_closed() {
  if (trace && !established) {
    trace->closed_in_handshake();
  } else if (trace && timed_out) {
    trace->closed_when_idle();
  } else if (trace) {
    trace->closed(local_error, peer_error);
  }
  set_trace(nullptr);
  closed = true;
}

// RFC 9000 section 10.1.
void ConnectionState::restart_idle_timer() {
  // Zero means that an end sets no limit: 0 and 30000 give 30000, 56000 and 30000 give the
  // smaller. With two zeros idle_timer stays as it is.
  const auto [low, high] = std::minmax(local_params.max_idle_timeout, peer_params.max_idle_timeout);
  if (high == 0) return;
  // A peer can announce more milliseconds than 64 bits of nanoseconds hold; a century, about
  // 3.15e18 ns, still fits.
  constexpr std::uint64_t century = std::uint64_t{100} * 365 * 24 * 3600 * 1000;
  const Duration agreed = std::chrono::milliseconds(std::min(low == 0 ? high : low, century));
  const Path* path = paths.active();
  // Three probe timeouts leave time to repeat a lost packet: 100 ms agreed and a timeout of 200 ms
  // give 600 ms.
  idle_timer = now + (path ? std::max(agreed, 3 * path->recovery.pto()) : agreed);
}

void ConnectionState::set_trace(std::unique_ptr<Trace> to) {
  trace = std::move(to);
  streams.set_observer(trace.get());
}

}  // namespace corvel
