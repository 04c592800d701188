/*
 * Fills a buffer with datagrams for one path. send_datagrams() moves the handshake on, chooses the
 * path, and then writes either a lone MTU probe or a datagram that more of the same size may
 * follow. Each packet goes through write_packet(), which measures the header, lets Payload fill
 * the room behind it, seals the result and hands it to on_packet_sent(). That step updates
 * recovery, packet numbers, timers and key usage, so it runs only for a packet that is complete. A
 * size of 0 passes upwards as "nothing to send" and ends as Error::Done.
 */
#include "corvel/sender.h"

#include <algorithm>

#include "corvel/outcome.h"
#include "corvel/payload.h"
#include "error/try.h"
#include "events/log.h"
#include "octets/octets.h"

namespace corvel {
namespace {

using corvel_wire::min_payload_size;
using corvel_wire::tag_size;

// Reserved before the size of the payload is known, so it is fixed. A varint of two bytes reaches
// 16383.
constexpr std::size_t length_field_size = 2;
// The most bytes that one call of the socket takes, without the headers of IPv6 and UDP.
constexpr std::size_t max_batch_size = 65535 - 48;
// Streams are not cut into smaller packets for the sake of a batch.
constexpr std::size_t min_stream_segment = 1024;
// A batch ends with its first short packet, so one that lacks up to this fraction is padded.
constexpr std::size_t padded_fraction = 32;

// Builds packets for one path. A size of 0 means that nothing was written.
class Sender {
 public:
  Sender(ConnectionState& state, Path& path) : state_(state), path_(path) {}

  Result<std::size_t> write_mtu_probe(WritableBytes out);
  Result<std::size_t> write_datagram(WritableBytes out);
  // Adds datagrams of `segment_size`, of which the last may be shorter.
  Result<std::size_t> write_segments(WritableBytes out, std::size_t segment_size);

 private:
  enum class Content : std::uint8_t { frames, close, mtu_probe };
  // Applies to packets with a short header only. Others get no more than the minimum payload, and
  // write_datagram() puts zeros behind them.
  enum class Padding : std::uint8_t { none, to_continue_batch, full };

  std::optional<PacketType> type_for(Epoch epoch) const;
  Epoch closing_epoch() const;
  Result<std::size_t> write_packet(WritableBytes out, PacketType type, Content content,
                                   Padding padding);
  Header header_for(PacketType type) const;
  bool should_fill_room(const Payload& payload, std::size_t room, Padding padding) const;
  void tell_who_limits(const Payload& payload, std::size_t room, std::size_t cwnd_allowance);
  void log(const PlainPacket& packet);
  void on_packet_sent(PacketType type, const Payload& payload, std::size_t size, bool is_mtu_probe);
  void spend_allowance(std::size_t size);
  void renew_keys();
  bool has_data_waiting() const {
    return !state_.datagrams_out.empty() || state_.streams.has_data();
  }

  ConnectionState& state_;
  Path& path_;
};

Result<std::size_t> Sender::write_mtu_probe(WritableBytes out) {
  if (!path_.pmtud || !path_.pmtud->wants_probe()) return 0;
  const std::size_t size = path_.pmtud->probe_size();
  // The window must exceed the probe: with 1472 bytes left, a probe of 1472 waits. Returning 0
  // lets the caller write an ordinary datagram instead.
  if (!state_.handshake_confirmed || state_.local_error || !path_.active ||
      path_.allowed(out.size()) < size || path_.recovery.cwnd_available() <= size) {
    return 0;
  }
  LOG_TRACE_TO(log_target, "{} sending pmtud probe pmtu_probe={} estimated_pmtu={}",
               state_.trace_id, size, path_.mtu());
  // wants_probe() is false from here on, which keeps a second probe from going out beside this
  // one.
  path_.pmtud->on_probe_sent();
  return write_packet(out.first(size), PacketType::Short, Content::mtu_probe, Padding::none);
}

Result<std::size_t> Sender::write_datagram(WritableBytes out) {
  // Until the handshake is done, only the size that every QUIC path must carry is used.
  const std::size_t mtu = state_.established ? path_.mtu() : min_datagram_size;
  out = out.first(path_.allowed(std::min(out.size(), mtu)));

  std::size_t size = 0;
  bool has_initial = false;
  // Coalesces up to one packet of each epoch, each written behind the one before.
  for (Epoch epoch : epochs) {
    const auto type = type_for(epoch);
    if (!type) continue;
    // A server cannot know whether its client has the Handshake keys yet.
    const bool closes = state_.local_error &&
                        (epoch == closing_epoch() || (state_.is_server && epoch == Epoch::Initial));
    // The peer needs the rest of the handshake to read the close of an application.
    const bool is_open =
        !state_.local_error || (state_.local_error->is_app && epoch < closing_epoch());
    // Suppose a client closes with an application error and the closing epoch is Handshake. The
    // Initial epoch may still send its frames, Handshake carries the close, and Application sends
    // nothing.
    if (!closes && !(is_open && has_frames_to_send(state_, path_, epoch))) continue;

    // A short packet behind an Initial fills the datagram by itself, so no zeros are needed after
    // it.
    const std::size_t written =
        TRY(write_packet(out.subspan(size), *type, closes ? Content::close : Content::frames,
                         has_initial ? Padding::full : Padding::none));
    size += written;
    // A short header has no length, so nothing can follow.
    if (written > 0 && type == PacketType::Short) return size;
    has_initial |= written > 0 && type == PacketType::Initial;
    // Two probes in one datagram would be lost together.
    if (written > 0 && !closes && path_.recovery.owes_probe(epoch)) break;
  }

  // A datagram with an Initial packet must have at least 1200 bytes. An Initial of 300 and a
  // Handshake packet of 500 get 400 zeros behind them. If less than 1200 is allowed, only that
  // much is filled.
  const std::size_t padded = std::min(out.size(), min_datagram_size);
  if (!has_initial || size >= padded) return size;
  std::ranges::fill(out.subspan(size, padded - size), 0);
  // on_packet_sent() has paid for the packets but not for the zeros, which count against the
  // budget too.
  spend_allowance(padded - size);
  return padded;
}

Result<std::size_t> Sender::write_segments(WritableBytes out, std::size_t segment_size) {
  std::size_t size = 0;
  // Starts a packet only if a whole segment fits: 5000 bytes take four of 1200, and the last 200
  // stay unused.
  while (out.size() - size >= segment_size && has_data_waiting() && !state_.local_error) {
    if (segment_size < min_stream_segment && state_.streams.has_data()) break;
    const std::size_t written = TRY(write_packet(out.subspan(size, segment_size), PacketType::Short,
                                                 Content::frames, Padding::to_continue_batch));
    size += written;
    // The socket cuts the batch at multiples of the segment size, so nothing may follow a shorter
    // packet. This also ends the loop when nothing was written.
    if (written < segment_size) break;
  }
  return size;
}

std::optional<PacketType> Sender::type_for(Epoch epoch) const {
  if (epoch != Epoch::Application) {
    if (!state_.spaces[epoch].seal) return std::nullopt;
    return epoch == Epoch::Initial ? PacketType::Initial : PacketType::Handshake;
  }
  if (state_.established) return PacketType::Short;
  // Before the handshake is complete, application data can go only alongside early data: a server
  // answers with its 1-RTT keys if it has them, and a client sends 0-RTT.
  if (!state_.tls.is_in_early_data()) return std::nullopt;
  if (state_.is_server)
    return state_.spaces[epoch].seal ? std::optional(PacketType::Short) : std::nullopt;
  return state_.tls.early_key() ? std::optional(PacketType::ZeroRTT) : std::nullopt;
}

// The epoch for closing: the peer is sure to have its keys (RFC 9000 section 10.2.3).
Epoch Sender::closing_epoch() const {
  // Reads local_error without a check, so it may be called only while there is one.
  if (state_.handshake_confirmed || (state_.local_error->is_app && state_.established)) {
    return Epoch::Application;
  }
  // While TLS still writes below the Application epoch, the peer may have nothing but Initial
  // keys. Once ours are dropped, Handshake is what remains.
  const bool is_early = state_.tls.write_epoch() != Epoch::Application;
  return is_early && state_.spaces[Epoch::Initial].seal ? Epoch::Initial : Epoch::Handshake;
}

Header Sender::header_for(PacketType type) const {
  // Needs a path that has a destination id; the lookup is not checked.
  Header header{.type = type, .dcid = state_.destination_ids.get(path_.dcid_seq)->id.bytes()};
  if (type == PacketType::Short) {
    header.key_phase = state_.key_phases.phase();
    return header;
  }
  header.version = state_.version;
  header.scid = state_.local_params.initial_source_connection_id->bytes();
  // Filled by a Retry, whose token must come back in each Initial after it.
  if (type == PacketType::Initial) header.token = state_.retry_token;
  return header;
}

Result<std::size_t> Sender::write_packet(WritableBytes out, PacketType type, Content content,
                                         Padding padding) {
  const Epoch epoch = epoch_of(type);
  const bool is_short = type == PacketType::Short;
  // Only looked at here. on_packet_sent() moves the number on, so leaving early with 0 uses none
  // up.
  const std::uint64_t number = state_.packet_numbers.next();
  const std::size_t number_size =
      corvel_wire::pkt_num_size(number, path_.recovery.largest_acked(epoch));
  const Header header = header_for(type);
  const auto header_size = header.to_bytes(out, number_size);
  if (!header_size) return 0;
  // With an id of 8 bytes a short header takes 9. A number of 2 and the tag of 16 make the
  // overhead 27, so 1200 bytes leave room for 1173. Long headers lose 2 more to the length.
  const std::size_t number_offset = *header_size + (is_short ? 0 : length_field_size);
  const std::size_t overhead = number_offset + number_size + tag_size;
  if (out.size() < overhead + min_payload_size) return 0;

  const std::size_t room = out.size() - overhead;
  const std::size_t available = path_.recovery.cwnd_available();
  // The window counts whole packets, so the overhead comes off first. The std::min stops at 0
  // where the window is smaller than that.
  const std::size_t cwnd_allowance = available - std::min(available, overhead);
  // Asked before the payload is filled, since filling takes data from the queues that the answer
  // depends on.
  const bool was_app_limited = state_.is_app_limited(path_);
  Payload payload(state_, path_, type, out.subspan(number_offset + number_size, room),
                  cwnd_allowance);
  switch (content) {
    case Content::frames:
      payload.fill();
      tell_who_limits(payload, room, cwnd_allowance);
      break;
    case Content::close:
      payload.fill_with_close();
      break;
    case Content::mtu_probe:
      payload.fill_with_mtu_probe(out.size());
      break;
  }
  // The header is already in the buffer, but nothing has been recorded, so the caller can use the
  // same bytes again.
  if (payload.size() == 0) return 0;
  // The minimum leaves enough ciphertext for the sample that header protection takes.
  payload.pad_to(is_short && should_fill_room(payload, room, padding) ? room : min_payload_size);

  const WritableBytes packet = out.first(overhead + payload.size());
  if (!is_short) {
    octets::ByteWriter length_field(out.subspan(*header_size));
    // Counts number, payload and tag: 2 + 100 + 16 = 118, written in two bytes although one...
    // would not hold it either way the field was reserved.
    TRY(length_field.put_varint_with_len(packet.size() - number_offset, length_field_size));
  }
  // Before protect(), which encrypts the payload where it lies.
  log({header, number, payload.bytes(), packet.size()});
  const auto& key =
      type == PacketType::ZeroRTT ? state_.tls.early_key() : state_.spaces[epoch].seal;
  // If sealing fails, the packet is not recorded as sent.
  TRY(key->protect(packet, number_offset, number));

  if (was_app_limited && payload.is_ack_eliciting()) path_.recovery.controller().on_little_queued();
  on_packet_sent(type, payload, packet.size(), content == Content::mtu_probe);
  return packet.size();
}

bool Sender::should_fill_room(const Payload& payload, std::size_t room, Padding padding) const {
  // Packets that validate a path are full, to test its MTU as well (RFC 9000 section 8.2).
  if (padding == Padding::full || !path_.validation.is_validated() || payload.has_path_response())
    return true;
  // A room of 1173 tolerates a gap of 36, so a payload from 1137 bytes up is padded. With no more
  // data waiting the packet stays short, as it ends the batch anyway.
  return padding == Padding::to_continue_batch && room - payload.size() <= room / padded_fraction &&
         has_data_waiting();
}

void Sender::tell_who_limits(const Payload& payload, std::size_t room, std::size_t cwnd_allowance) {
  auto& controller = path_.recovery.controller();
  // Nothing was written although a full packet would not have fitted the window, so the window is
  // taken as the limit.
  if (payload.size() == 0 && cwnd_allowance < room) controller.on_window_full();
  constexpr std::size_t smallest_useful_room = 12;
  // The opposite case: the window has room, but there is no data in this packet and none waiting.
  if (!payload.has_stream_data() && !payload.has_datagram() && !has_data_waiting() &&
      cwnd_allowance > smallest_useful_room) {
    controller.on_packet_without_data(path_.recovery.in_flight().bytes());
  }
}

void Sender::log(const PlainPacket& packet) {
  // The trace gets the packet whatever the log level is.
  if (state_.trace) state_.trace->packet_sent(packet);

  // The frames are read again only for somebody who listens.
  static constinit events::CallSite site(events::Level::trace, log_target, nullptr, __FILE__,
                                         __LINE__);
  if (!site.enabled()) return;
  LOG_TRACE_TO(log_target, "{} tx pkt {} len={} pn={} {}", state_.trace_id, packet.header,
               packet.payload.size(), packet.number, path_.addresses_text());
  // read_frame() takes each frame off the front of `rest`, which ends the loop.
  for (Bytes rest = packet.payload; !rest.empty();) {
    const auto frame = corvel_wire::read_frame(rest, packet.header.type, state_.ack_ranges);
    if (!frame) return;
    LOG_TRACE_TO(log_target, "{} tx frm {}", state_.trace_id, corvel_wire::frame_text(*frame));
  }
}

void Sender::on_packet_sent(PacketType type, const Payload& payload, std::size_t size,
                            bool is_mtu_probe) {
  const Epoch epoch = epoch_of(type);
  const std::uint64_t number = state_.packet_numbers.next();
  auto& recovery = path_.recovery;
  // An MTU probe may get lost for its size alone, so it does not settle a probe that loss recovery
  // owes or a requested ack-eliciting packet.
  if (payload.is_ack_eliciting() && !is_mtu_probe) {
    path_.ack_eliciting_requested = false;
    recovery.on_probe_sent(epoch);
  }

  const bool has_data =
      payload.has_stream_data() || (payload.has_datagram() && recovery.counts_datagrams_as_data());
  // A packet that is not ack-eliciting is entered with size 0, so a bare acknowledgement takes up
  // none of the window.
  recovery.on_packet_sent(epoch,
                          {.number = number,
                           .size = payload.is_ack_eliciting() ? size : 0,
                           .has_data = has_data,
                           .is_pmtud_probe = is_mtu_probe},
                          state_.sent_frames, state_.handshake_status(), state_.now);
  state_.spaces[epoch].largest_sent = number;
  // The first argument is the window in packets: 12000 bytes at 1200 each give 10. The number read
  // above has to be used before this call.
  state_.packet_numbers.on_packet_sent(
      recovery.controller().window() / recovery.max_datagram_size(), state_.established);
  if (state_.datagrams_out.byte_size() > recovery.cwnd_available())
    recovery.controller().on_window_full();
  if (state_.trace) state_.trace->recovery_metrics(path_);

  if (payload.challenge())
    path_.validation.on_challenge_sent(*payload.challenge(), size, state_.now + recovery.pto());
  state_.count(path_, &Traffic::packets_sent);
  state_.count(path_, &Traffic::bytes_sent, size);
  spend_allowance(size);
  // Only the first ack-eliciting packet since the last one received restarts the timer; the
  // receiver clears the flag. Otherwise sending to a silent peer would keep the connection alive.
  if (payload.is_ack_eliciting() && !std::exchange(state_.ack_eliciting_sent, true))
    state_.restart_idle_timer();

  // RFC 9001 section 4.9.1.
  if (type == PacketType::Handshake && !state_.is_server) state_.drop_epoch(Epoch::Initial);
  if (type == PacketType::Short) {
    state_.key_phases.on_packet_sealed(number);
    // When the update cannot start yet, the count stays above the threshold and each further short
    // packet tries again.
    if (state_.key_phases.packets_sealed() >= state_.config.key_update_packets) renew_keys();
  }
}

void Sender::spend_allowance(std::size_t size) {
  if (path_.peer_address_verified) return;
  // Relies on the buffer having been cut with allowed() beforehand. After 3600 bytes of credit,
  // three datagrams of 1200 bring the budget to 0, and that is counted as one time limited.
  path_.amplification_budget -= size;
  state_.stats.amplification_limited += path_.amplification_budget == 0;
}

void Sender::renew_keys() {
  if (state_.initiate_key_update()) return;
  // The last packet that the key may protect is the one that says so.
  if (state_.key_phases.packets_sealed() + 1 >= KeyPhases::confidentiality_limit) {
    std::ignore = state_.close({.error_code = aead_limit_reached});
  }
}

// A path that is being validated goes before the active one.
Result<Path*> choose_path(const ConnectionState& state,
                          const std::optional<ip::SocketAddress>& from,
                          const std::optional<ip::SocketAddress>& to) {
  // With both addresses given, the caller gets exactly that path or an error, and there is no
  // preference for probing.
  if (from && to) {
    Path* path = state.paths.find(*from, *to);
    if (!path) return fail(Error::InvalidState);
    return path->dcid_seq ? Result<Path*>(path) : fail(Error::OutOfIdentifiers);
  }
  // An address that is not given matches any.
  auto matches = [&](const Path& path) {
    return (!from || *from == path.local_addr) && (!to || *to == path.peer_addr);
  };
  // The smallest packet that has room for a challenge with any id.
  constexpr std::size_t probe_size = 1 + ConnectionId::max_size + 4 + 9 + tag_size;
  // The size adds up the first byte, the longest id, a number of 4 bytes, a PATH_CHALLENGE frame
  // of 9 and the tag. A path that cannot send this much now is passed over, so it does not hold up
  // the active one.
  Path* probing = state.paths.first_where([&](const Path& path) {
    return path.needs_probing() && path.dcid_seq && matches(path) &&
           path.allowed(path.recovery.cwnd_available()) >= probe_size;
  });
  if (probing && state.established && !state.local_error) return probing;

  Path* active = state.paths.active();
  if (!active) return fail(Error::InvalidState);
  // Done rather than an error of its own: the active path exists, but it is not the one asked for.
  return matches(*active) ? Result<Path*>(active) : fail(Error::Done);
}

}  // namespace

Result<Outgoing> send_datagrams(ConnectionState& state, WritableBytes out, std::size_t max_segments,
                                const std::optional<ip::SocketAddress>& from,
                                const std::optional<ip::SocketAddress>& to) {
  if (out.empty()) return fail(Error::BufferTooShort);
  if (state.closed || state.draining_timer != never || !state.has_initial_keys)
    return fail(Error::Done);
  // The first flight begins here, and here it goes on after TLS has waited for its caller.
  if (!state.established && !state.local_error) {
    // A failure closes the connection and is also returned, so this call writes nothing.
    if (const auto advanced = state.advance_handshake(); !advanced) {
      std::ignore = state.close({.error_code = advanced.error().to_wire()});
      return std::unexpected(advanced.error());
    }
  }

  Path& path = *TRY(choose_path(state, from, to));
  if (path.recovery.has_too_many_records(Epoch::Application))
    send_anew(state, path, Epoch::Application);
  const auto& controller = path.recovery.controller();
  // Read before anything is written, because sending changes the controller. The batch leaves at
  // the time that held before it.
  const std::optional<Instant> release_time = controller.release_time();
  Sender sender(state, path);

  // A probe travels alone: a socket that finds it too large refuses the whole batch.
  std::size_t segment_size = TRY(sender.write_mtu_probe(out));
  std::size_t size = segment_size;
  if (size == 0) {
    size = segment_size = TRY(sender.write_datagram(out));
    if (size > 0 && max_segments > 1 && state.handshake_confirmed && path.active &&
        path.peer_address_verified) {
      // Capping max_segments before the multiplication keeps a huge value from overflowing. The
      // first datagram fits all three bounds, so the limit is not below `size`, as the clamp
      // requires.
      std::size_t limit =
          std::min({out.size(), max_batch_size, std::min(max_segments, max_batch_size) * size});
      // Pacing shortens the batch to a quantum. With 10000, datagrams of 1200 and a limit of
      // 12000, 8800 bytes are left after the first one, which gives seven more.
      if (controller.release_time()) limit = std::clamp(controller.send_quantum(), size, limit);
      size += TRY(sender.write_segments(out.subspan(size, limit - size), segment_size));
    }
  }
  if (size == 0) {
    state.last_tx_data = state.streams.tx_data();
    return fail(Error::Done);
  }
  // segment_size tells the caller where to cut the batch. A release time that has passed becomes
  // now.
  return Outgoing{size, segment_size, path.local_addr, path.peer_addr,
                  std::max(state.now, release_time.value_or(state.now))};
}

}  // namespace corvel
