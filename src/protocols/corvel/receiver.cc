/*
 * Turns one UDP datagram into changes of the connection. receive_datagram() credits the sending
 * budget of the path and runs a Receiver, which walks over the coalesced packets: it parses a
 * header, cuts the packet off from the rest, removes its protection, finds its path and handles
 * its frames. Lasting state is in ConnectionState; a Receiver lives for one datagram. Error::Done
 * drops the packet at hand, while another error closes the connection. Early packets that come
 * before their key are held, and run as datagrams of their own once the key is there.
 */
#include "corvel/receiver.h"

#include <openssl/mem.h>

#include "corvel/frame_handler.h"
#include "corvel/outcome.h"
#include "error/try.h"
#include "events/log.h"
#include "octets/octets.h"

namespace corvel {
namespace {

using Generation = KeyPhases::Generation;

// Limits what a peer can make us hold before the early key exists. An eleventh packet goes on to
// open(), finds no key and is dropped.
constexpr std::size_t max_early_packets = 10;
// The check against this also keeps is_stateless_reset() inside the datagram, as it reads the last
// sizeof(ResetToken) bytes.
constexpr std::size_t min_stateless_reset_size = 21;

// In all steps `Done` means that the packet is dropped.
class Receiver {
 public:
  Receiver(ConnectionState& state, WritableBytes datagram, const RecvInfo& info)
      : state_(state), info_(info), datagram_(datagram), rest_(datagram) {}

  Result<> run();

 private:
  struct Opened {
    WritableBytes payload;
    std::uint64_t number;
    Generation generation;
  };

  Result<> receive_packet();
  Result<> on_version_negotiation(const Header& header);
  Result<> on_retry(const Header& header, Bytes packet);
  Result<Opened> open(Header& header, WritableBytes packet, std::size_t number_offset);
  Result<> process(const Header& header, const Opened& opened, std::size_t size);
  Result<> learn_peer_id(const Header& header);
  Result<Path*> path_of(const Header& header);
  Result<Path*> add_path(const IdEntry& source_id);
  void follow_peer_to(Path& path);
  bool is_stateless_reset() const;
  std::unexpected<Error> drop(Error error) const;

  ConnectionState& state_;
  const RecvInfo& info_;
  WritableBytes datagram_;
  WritableBytes rest_;  // behind the packet at hand
};

Result<> Receiver::run() {
  while (!rest_.empty() && !state_.closed && state_.draining_timer == never) {
    const std::size_t size = rest_.size();
    const auto received = state_.local_error ? fail(Error::Done) : receive_packet();
    if (received) continue;
    if (received.error() != Error::Done) {
      std::ignore = state_.close({.error_code = received.error().to_wire()});
      return received;
    }
    // A stateless reset looks like a packet that cannot be opened, so it is looked for only after
    // a drop.
    if (size >= min_stateless_reset_size && is_stateless_reset()) {
      LOG_WARN_TO(log_target, "{} stateless reset received, draining connection", state_.trace_id);
      state_.start_draining();
    }
    // With a local error receive_packet() is not called and rest_ does not shrink, so without this
    // the loop would not end.
    if (state_.local_error) break;
  }
  return {};
}

// A server whose very first packet is no good has nothing to wait for.
std::unexpected<Error> Receiver::drop(Error error) const {
  if (state_.is_server && state_.stats.packets_received == 0) return std::unexpected(error);
  LOG_TRACE_TO(log_target, "{} dropped invalid packet", state_.trace_id);
  return fail(Error::Done);
}

Result<> Receiver::receive_packet() {
  // The packets behind one that is dropped count if its end is known (RFC 9000 section 12.2).
  WritableBytes packet = std::exchange(rest_, {});
  // A short header does not say how long its id is, so the parser is given the size of our first
  // id. This relies on our ids all having one size.
  auto header = Header::from_bytes(packet, state_.source_ids.entries().front().id.size());
  if (!header) return drop(header.error());
  // Neither of these two has a length field or a packet number. As rest_ is empty by now, they
  // also end the datagram.
  if (header->type == PacketType::VersionNegotiation) return on_version_negotiation(*header);
  if (header->type == PacketType::Retry) return on_retry(*header, packet);
  if (state_.is_server && !state_.has_initial_keys && header->version != protocol_version) {
    return fail(Error::UnknownVersion);
  }

  std::size_t number_offset = header->size;
  if (header->type != PacketType::Short) {
    if (header->version != state_.version) return fail(Error::Done);
    octets::ByteReader reader(packet.subspan(header->size));
    const auto length = reader.get_varint();
    if (!length) return drop(Error::BufferTooShort);
    if (*length > reader.cap()) return drop(Error::InvalidPacket);
    number_offset += reader.off();
    // The length counts from the packet number to the end of the tag. With a header of 30 bytes, a
    // length field of 2 and a length of 100, the packet is the first 132 bytes and rest_ begins at
    // 132. It is set before decryption, so a packet that fails to open does not take the next ones
    // with it.
    rest_ = packet.subspan(number_offset + *length);
    packet = packet.first(number_offset + *length);
  }
  // Both sides derive the Initial keys from the id that the client chose for its first packet, so
  // a server can do this only now.
  if (!state_.has_initial_keys) TRY(state_.install_initial_keys(header->dcid));

  // 0-RTT can overtake the ClientHello that yields its key. The bytes are copied because the
  // datagram belongs to the caller, and receive_datagram() runs them later.
  if (header->type == PacketType::ZeroRTT && state_.is_server && !state_.tls.early_key() &&
      !state_.established && state_.early_packets.size() < max_early_packets) {
    state_.early_packets.push_back({{packet.begin(), packet.end()}, info_});
    return {};
  }
  const auto opened = open(*header, packet, number_offset);
  if (!opened) return drop(opened.error());
  // From here on the packet is authentic, so errors are no longer turned into drops.
  return process(*header, *opened, packet.size());
}

// RFC 9000 section 6.2.
Result<> Receiver::on_version_negotiation(const Header& header) {
  // Heeded by a client only, once, and before any packet has been processed. The ids must mirror
  // ours, which shows that the sender has seen our packet.
  if (state_.is_server || state_.version_negotiated || state_.stats.packets_received > 0 ||
      !state_.source_id().equals(header.dcid) || !state_.destination_id().equals(header.scid)) {
    return fail(Error::Done);
  }
  LOG_TRACE_TO(log_target, "{} rx pkt {}", state_.trace_id, header);
  if (header.versions.empty() || header.offers_version(state_.version)) return fail(Error::Done);
  if (!header.offers_version(protocol_version)) return fail(Error::UnknownVersion);

  // The version comes before the new keys, since the salt of Initial keys depends on it. The
  // destination id is still the one we chose, because no packet of the server has been accepted.
  state_.version = protocol_version;
  state_.version_negotiated = true;
  state_.drop_epoch(Epoch::Initial);
  send_anew(state_, *state_.paths.active(), Epoch::Application);
  TRY(state_.tls.restart());
  TRY(state_.install_initial_keys(state_.destination_id().bytes()));
  return state_.announce_local_params();
}

// RFC 9000 section 17.2.5. The server has kept nothing, so all is sent again as it was.
Result<> Receiver::on_retry(const Header& header, Bytes packet) {
  // The integrity tag covers the destination id of our first Initial, so it is verified before
  // set_initial() replaces that id. A set retry_scid makes a second Retry count for nothing.
  const auto new_dcid = ConnectionId::from_bytes(header.scid);
  if (state_.is_server || state_.retry_scid || state_.stats.packets_received > 0 || !new_dcid ||
      header.token.empty() ||
      !corvel_wire::verify_retry_integrity(packet, state_.destination_id())) {
    return fail(Error::Done);
  }
  LOG_TRACE_TO(log_target, "{} rx pkt {}", state_.trace_id, header);
  state_.retry_token.assign(header.token.begin(), header.token.end());
  state_.retry_scid = new_dcid;
  state_.destination_ids.set_initial(*new_dcid);
  for (Epoch epoch : epochs) send_anew(state_, *state_.paths.active(), epoch);
  return state_.install_initial_keys(header.scid);
}

Result<Receiver::Opened> Receiver::open(Header& header, WritableBytes packet,
                                        std::size_t number_offset) {
  const PacketSpace& space = state_.spaces[epoch_of(header.type)];
  const bool is_early = header.type == PacketType::ZeroRTT;
  const auto& header_key = is_early ? state_.tls.early_key() : space.open;
  // Only clients send 0-RTT, so a client has no business opening it, even though it holds an early
  // key itself.
  if (!header_key || (is_early && !state_.is_server)) return fail(Error::CryptoFail);

  const auto hidden = TRY(header_key->unprotect_header(packet, number_offset));
  header.key_phase = hidden.key_phase;
  // The wire has only the low bytes of the number; the value closest to the next expected one is
  // taken. If 1000 is the largest so far, a single byte of 234 gives 1002.
  const std::uint64_t number = corvel_wire::decode_pkt_num(
      space.largest_received, hidden.truncated_number, hidden.number_size);
  LOG_TRACE_TO(log_target, "{} rx pkt {} len={} pn={} src:{} dst:{}", state_.trace_id, header,
               packet.size() - number_offset, number, info_.from, info_.to);

  const PacketKey* key = &*header_key;
  Generation generation = Generation::current;
  // Another phase bit means either an overtaken packet from before an update or the first one
  // after it, and the number tells which. The switch itself waits for process(), when the packet
  // has proved authentic.
  if (header.type == PacketType::Short && header.key_phase != state_.key_phases.phase()) {
    generation = state_.key_phases.generation_of(header.key_phase, number);
    if (generation == Generation::next)
      LOG_TRACE_TO(log_target, "{} peer-initiated key update", state_.trace_id);
    key = TRY(state_.key_phases.open_key(generation));
  }
  const WritableBytes payload = TRY(key->open(packet, number_offset + hidden.number_size, number));
  return Opened{payload, number, generation};
}

Result<> Receiver::process(const Header& header, const Opened& opened, std::size_t size) {
  PacketSpace& space = state_.spaces[epoch_of(header.type)];
  // Comes before path_of(), so a repeated packet from another address does not create a path.
  if (space.received.contains(opened.number)) {
    LOG_TRACE_TO(log_target, "{} ignored duplicate packet {}", state_.trace_id, opened.number);
    return fail(Error::Done);
  }
  if (opened.payload.empty()) return fail(Error::InvalidPacket);
  Path& path = *TRY(path_of(header));

  if (header.type == PacketType::Short) {
    // Packets under the old keys may still be on their way, so those keys get three probe
    // timeouts: with a timeout of 100 ms, 300 ms from now.
    const Instant discard_at = state_.now + 3 * path.recovery.pto();
    TRY(state_.key_phases.on_packet_opened(opened.generation, opened.number, discard_at));
    if (opened.generation == Generation::next) {
      LOG_TRACE_TO(log_target, "{} key update verified", state_.trace_id);
      state_.on_keys_updated(true);
    }
  }
  // Before the frames, so that the first handshake data meets local parameters that are already
  // complete.
  if (!state_.peer_id_known) TRY(learn_peer_id(header));

  if (state_.trace) state_.trace->packet_received({header, opened.number, opened.payload, size});
  const FrameSummary frames = TRY(process_frames(state_, path, header, opened.payload));
  if (Trace* trace = state_.trace.get()) {
    trace->recovery_metrics(path);
    if (state_.established && !trace->has_peer_parameters()) {
      trace->peer_parameters(state_.peer_params, state_.tls.cipher());
    }
  }

  // The frames may have brought new ids, which paths without one can use at once.
  for (Path& other : state_.paths.all()) {
    if (!other.dcid_seq) state_.give_destination_id(other);
  }
  space.on_packet_received(opened.number, frames.ack_eliciting, state_.now);
  // Only the newest non-probing packet moves the connection. If packet 12 has led us to a new
  // path, packet 11 arriving late on the old one does not lead us back.
  if (!frames.probing && opened.number >= space.largest_non_probing) {
    space.largest_non_probing = opened.number;
    if (state_.is_server && !path.active) follow_peer_to(path);
  }
  // Only who has received our Initial packet can make this one (RFC 9000 section 8.1).
  if (state_.is_server && header.type == PacketType::Handshake) {
    state_.drop_epoch(Epoch::Initial);
    path.peer_address_verified = true;
  }

  state_.restart_idle_timer();
  // Lets the sender restart the idle timer once more, with its next ack-eliciting packet.
  state_.ack_eliciting_sent = false;
  state_.update_tx_cap();
  // Counted last, so the tests for packets_received being 0 see only packets that were processed
  // to the end.
  state_.count(path, &Traffic::packets_received);
  state_.count(path, &Traffic::bytes_received, size);
  return {};
}

Result<> Receiver::learn_peer_id(const Header& header) {
  const auto id = ConnectionId::from_bytes(header.scid);
  if (!id) return fail(Error::InvalidPacket);
  state_.peer_id_known = true;
  state_.destination_ids.set_initial(*id);
  // After a Retry the dcid of this packet is the id that the server chose, not the client's
  // original one, so the parameters stay as they are.
  if (!state_.is_server || state_.local_params.retry_source_connection_id) return {};
  state_.local_params.original_destination_connection_id = ConnectionId::from_bytes(header.dcid);
  return state_.announce_local_params();
}

Result<Path*> Receiver::path_of(const Header& header) {
  // Packets of the handshake belong to the active path, whatever address they came from.
  if (header.type != PacketType::Short) {
    Path* active = state_.paths.active();
    return active ? Result<Path*>(active) : fail(Error::InvalidState);
  }
  // An id that has been retired can still be on a packet that was overtaken.
  const IdEntry* id = state_.source_ids.find(header.dcid);
  if (!id) return fail(Error::Done);
  Path* path = state_.paths.find(info_.to, info_.from);
  if (!path) return add_path(*id);
  if (path->scid_seq == id->sequence) return path;

  if (const Path* other =
          state_.paths.first_where([&](const Path& p) { return p.scid_seq == id->sequence; })) {
    LOG_TRACE_TO(log_target, "{} peer reused CID {} from path {} on path {}", state_.trace_id,
                 id->id, other->id, path->id);
  }
  LOG_TRACE_TO(log_target, "{} path ID {} now see SCID with seq num {}", state_.trace_id, path->id,
               id->sequence);
  path->scid_seq = id->sequence;
  return path;
}

Result<Path*> Receiver::add_path(const IdEntry& source_id) {
  PathMap& paths = state_.paths;
  Path* spare = paths.is_full() ? paths.find_spare() : nullptr;
  if (paths.is_full() && !spare) return fail(Error::Done);
  // What the spare path still had under way is queued again before insert() replaces that path.
  if (spare) send_anew(state_, *spare, Epoch::Application);

  std::optional<PathEvent> reuse;
  const Path* before =
      paths.first_where([&](const Path& p) { return p.scid_seq == source_id.sequence; });
  if (before && !source_id.id.empty()) {
    LOG_TRACE_TO(log_target, "{} reused CID seq {} of ({},{}) (path {}) on ({},{})",
                 state_.trace_id, source_id.sequence, before->local_addr, before->peer_addr,
                 before->id, info_.to, info_.from);
    // `before` may be the very path that insert() replaces, so it is read here, while the event
    // goes out after the insertion.
    reuse = {PathEvent::SourceIdReused,
             info_.to,
             info_.from,
             source_id.sequence,
             {before->peer_addr, before->local_addr}};
  }

  auto path = std::make_unique<Path>(info_.to, info_.from, state_.config, state_.trace_id,
                                     PathValidationState::Untested);
  path->apply_peer_params(state_.peer_params);
  // receive_datagram() found no path to credit, so the new one starts with the credit for the
  // whole datagram.
  path->amplification_budget = datagram_.size() * state_.config.amplification_factor;
  path->scid_seq = source_id.sequence;
  path->validation.request();
  Path& added = paths.insert(std::move(path), spare);
  if (reuse) paths.notify(*reuse);
  return &added;
}

// RFC 9000 section 9.3.
void Receiver::follow_peer_to(Path& path) {
  // process() has already tried to give the path an id of its own. If there was none, it shares
  // that of the former path, unless the configuration forbids this.
  const Path* before = state_.paths.active();
  if (!path.dcid_seq && before && !state_.config.forbid_dcid_reuse)
    path.dcid_seq = before->dcid_seq;
  if (path.validation.has_failed()) path.validation = PathValidation(PathValidationState::Untested);
  state_.set_active_path(path);
}

// RFC 9000 section 10.3.1.
bool Receiver::is_stateless_reset() const {
  // The token ends the datagram, not the packet at hand. It is compared with those of the ids that
  // our paths send to, in a time that does not depend on where the bytes differ.
  const Bytes tail = datagram_.last(sizeof(ResetToken));
  return state_.paths.first_where([&](const Path& path) {
    const IdEntry* id = state_.destination_ids.get(path.dcid_seq);
    return id && id->reset_token &&
           CRYPTO_memcmp(id->reset_token->data(), tail.data(), tail.size()) == 0;
  });
}

}  // namespace

Result<> receive_datagram(ConnectionState& state, WritableBytes datagram, const RecvInfo& info) {
  if (datagram.empty()) return fail(Error::BufferTooShort);
  Path* path = state.paths.find(info.to, info.from);
  if (!path && !state.is_server) {
    LOG_TRACE_TO(log_target, "{} client received packet from unknown address {}, dropping",
                 state.trace_id, info.from);
    return {};
  }
  // Credited before the packets are read, so that replies can use it: with a factor of 3, a
  // datagram of 1200 bytes allows 3600 more.
  if (path && !path->peer_address_verified) {
    path->amplification_budget += datagram.size() * state.config.amplification_factor;
  }
  TRY(Receiver(state, datagram, info).run());

  if (state.early_packets.empty() || !state.tls.early_key()) return {};
  // The list is emptied first, so the runs do not change what is being iterated. Each packet keeps
  // the RecvInfo it came with, and so its own path.
  for (auto& held : std::exchange(state.early_packets, {}))
    TRY(Receiver(state, held.bytes, held.info).run());
  return {};
}

}  // namespace corvel
