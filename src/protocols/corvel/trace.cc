/*
 * Translates packets, frames, transport parameters, recovery figures and closing reasons into qlog
 * events. Each event goes through add, which stamps it with the connection's clock; that clock is
 * held by reference and must outlive the trace. Events for packets, recovery metrics and moved
 * data ask should_log first, so the work of building them is spared when nobody wants them. Frame
 * lists are built in buffers that the next packet reuses, so an event has to be handed on before
 * another is translated. Recovery figures are compared with the ones last reported, and that
 * memory is shared by the paths.
 */
#include "corvel/trace.h"

#include "qlog/quic_connection_events.h"
#include "qlog/quic_packet_events.h"
#include "qlog/quic_recovery_events.h"
#include "qlog/quic_stream_events.h"
#include "qlog/streamer.h"
#include "text/bytes.h"

namespace corvel {

namespace frame = corvel_wire::frame;
namespace quic = qlog::quic;
using qlog::EventType;
using qlog::HexSlice;
using qlog::RawInfo;

namespace {

RawInfo payload_of(std::size_t size) { return {.payload_length = size}; }

quic::StreamType type_of(corvel_wire::StreamKind kind) {
  return kind == corvel_wire::StreamKind::bidi ? quic::StreamType::bidirectional
                                               : quic::StreamType::unidirectional;
}

quic::TransportError transport_error(std::uint64_t code) {
  // Codes above `unknown` are clamped before the cast, so a wide code cannot be cut down to look
  // like a known one.
  return static_cast<quic::TransportError>(
      std::min(code, static_cast<std::uint64_t>(quic::TransportError::unknown)));
}

// Visitor that turns one decoded frame into its qlog counterpart. std::visit needs an overload for
// each alternative, so a new kind of frame does not compile until it is handled here.
struct FrameToQlog {
  using Out = quic::QuicFrame;

  Out operator()(const frame::Padding& f) { return quic::frame::Padding{payload_of(f.size)}; }
  Out operator()(const frame::Ping&) { return quic::frame::Ping{}; }
  Out operator()(const frame::Ack& f) {
    ack_ranges.clear();
    // The source ranges exclude their end and the qlog ranges include it: start 5 and end 8 become
    // 5 to 7.
    for (const auto& range : f.ranges) ack_ranges.push_back({range.start, range.end - 1});
    // The cast comes before the division, which keeps the fraction: 1500 gives 1.5 and not 1.
    quic::frame::Ack ack{.ack_delay = static_cast<float>(f.delay) / 1000,
                         .acked_ranges = ack_ranges};
    if (f.ecn_counts) {
      ack.ect0 = f.ecn_counts->ect0_count;
      ack.ect1 = f.ecn_counts->ect1_count;
      ack.ce = f.ecn_counts->ecn_ce_count;
    }
    return ack;
  }
  Out operator()(const frame::ResetStream& f) {
    return quic::frame::ResetStream{
        .stream_id = f.stream_id, .error_code = f.error_code, .final_size = f.final_size};
  }
  Out operator()(const frame::StopSending& f) {
    return quic::frame::StopSending{.stream_id = f.stream_id, .error_code = f.error_code};
  }
  Out operator()(const frame::Crypto& f) {
    return quic::frame::Crypto{f.offset, payload_of(f.data.size())};
  }
  Out operator()(const frame::NewToken& f) {
    return quic::frame::NewToken{
        {.raw = RawInfo{.length = f.token.size(), .data = HexSlice{f.token}}}};
  }
  Out operator()(const frame::Stream& f) {
    // A missing fin is passed as absent, not as false.
    return quic::frame::Stream{f.stream_id, f.offset, f.fin ? std::optional(true) : std::nullopt,
                               payload_of(f.data.size())};
  }
  Out operator()(const frame::MaxData& f) { return quic::frame::MaxData{f.max}; }
  Out operator()(const frame::MaxStreamData& f) {
    return quic::frame::MaxStreamData{f.stream_id, f.max};
  }
  Out operator()(const frame::MaxStreams& f) {
    return quic::frame::MaxStreams{type_of(f.kind), f.max};
  }
  Out operator()(const frame::DataBlocked& f) { return quic::frame::DataBlocked{f.limit}; }
  Out operator()(const frame::StreamDataBlocked& f) {
    return quic::frame::StreamDataBlocked{f.stream_id, f.limit};
  }
  Out operator()(const frame::StreamsBlocked& f) {
    return quic::frame::StreamsBlocked{type_of(f.kind), f.limit};
  }
  Out operator()(const frame::NewConnectionId& f) {
    // The closing nullopt takes the place of the reset token, which must stay out of the trace.
    return quic::frame::NewConnectionId{f.sequence,
                                        f.retire_prior_to,
                                        static_cast<std::uint8_t>(f.id.size()),
                                        {f.id.bytes()},
                                        std::nullopt};
  }
  Out operator()(const frame::RetireConnectionId& f) {
    return quic::frame::RetireConnectionId{f.sequence};
  }
  // Only the presence of a challenge or a response is told; its data is not passed on.
  Out operator()(const frame::PathChallenge&) { return quic::frame::PathChallenge{}; }
  Out operator()(const frame::PathResponse&) { return quic::frame::PathResponse{}; }
  Out operator()(const frame::ConnectionClose& f) {
    return quic::frame::ConnectionClose{
        .error_space = f.is_app ? quic::ErrorSpace::application : quic::ErrorSpace::transport,
        .error_code = f.error_code,
        .reason = text::characters_of(f.reason)};
  }
  Out operator()(const frame::HandshakeDone&) { return quic::frame::HandshakeDone{}; }
  Out operator()(const frame::Datagram& f) {
    return quic::frame::Datagram{payload_of(f.data.size())};
  }

  // Borrowed from the trace: a visitor is made for each frame, but the memory for ranges is
  // reused.
  std::vector<quic::AckRange>& ack_ranges;
};

quic::PacketHeader header_of(const PlainPacket& packet) {
  using enum quic::PacketType;
  // Indexed by the numeric value of the header's type, so the order must match that enumeration.
  // An enumerator added or moved there without a change here would mislabel packets or read past
  // the end.
  constexpr std::array types = {initial,  quic::PacketType::retry, handshake,
                                zero_rtt, version_negotiation,     one_rtt};
  const Header& header = packet.header;
  return quic::PacketHeader::with_type(types[static_cast<std::size_t>(header.type)], packet.number,
                                       header.version, header.scid, header.dcid);
}

RawInfo sizes_of(const PlainPacket& packet) {
  // The first length counts the packet as it is on the wire, the second only its payload in the
  // clear; header and protection make the difference.
  return {.length = packet.size, .payload_length = packet.payload.size()};
}

// Notes what differs from the last report.
struct Changes {
  // Returns the current value if it is known and differs from the reported one, and then remembers
  // it as reported. An unknown value leaves the memory alone, so 10, unknown, 10 is reported once.
  // Calling this twice for one figure would lose the change, as the second call finds nothing new.
  template <class T, class U>
  std::optional<T> of(std::optional<T>& reported, const U& current) {
    // The conversion takes plain values and optionals alike; an empty optional of another type
    // stays empty.
    const std::optional<T> value = current;
    if (!value || value == reported) return std::nullopt;
    any = true;
    return reported = value;
  }

  // Compares in the clock's full resolution and converts to milliseconds afterwards: 1500
  // microseconds are told as 1.5.
  std::optional<float> of_time(std::optional<Duration>& reported, Duration current) {
    if (!of(reported, current)) return std::nullopt;
    return std::chrono::duration<float, std::milli>(current).count();
  }

  std::optional<quic::LossCount> of_losses(std::optional<std::uint64_t>& reported,
                                           std::uint64_t total) {
    // Read before `of` overwrites it. With 3 reported and a total of 5 the result is 5 and 2 new.
    // If the total is only 2, the minimum keeps the subtraction from wrapping, and the result is 2
    // and 0 new.
    const std::uint64_t before = std::min(reported.value_or(0), total);  // of another path, perhaps
    if (!of(reported, total)) return std::nullopt;
    return quic::LossCount{total, total - before};
  }

  // Set by `of`, and read once the event is built, to drop an event that would be empty.
  bool any = false;
};

}  // namespace

Trace::Trace(std::unique_ptr<qlog::QlogStreamer> streamer, const Instant& now)
    : streamer_(std::move(streamer)), now_(now) {}

// Defined here because the unique_ptr needs the complete QlogStreamer to destroy it.
Trace::~Trace() = default;

// A trace with a hole is better than no connection.
template <class Event>
void Trace::add(const Event& event) {
  std::ignore = streamer_->add_event_data_with_instant(event, now_);
}

void Trace::local_parameters(const TransportParams& params,
                             std::optional<corvel_wire::Algorithm> cipher) {
  parameters(params, cipher, true);
}

void Trace::peer_parameters(const TransportParams& params,
                            std::optional<corvel_wire::Algorithm> cipher) {
  // Records that the parameters were seen, whether or not the event gets written, because add
  // ignores failures.
  has_peer_parameters_ = true;
  parameters(params, cipher, false);
}

// Here and in frames the tokens for stateless resets are left out: whoever knows one can end the
// connection, and traces leave the machine.
void Trace::parameters(const TransportParams& params, std::optional<corvel_wire::Algorithm> cipher,
                       bool own) {
  std::vector<quic::UnknownTransportParameter> unknown;
  for (const auto& param : params.unknown_params) unknown.push_back({param.id, {param.value}});
  quic::ParametersSet event{
      .initiator = own ? quic::TransportInitiator::local : quic::TransportInitiator::remote,
      .disable_active_migration = params.disable_active_migration,
      .max_idle_timeout = params.max_idle_timeout,
      .max_udp_payload_size = params.max_udp_payload_size,
      .ack_delay_exponent = params.ack_delay_exponent,
      .max_ack_delay = params.max_ack_delay,
      .active_connection_id_limit = params.active_conn_id_limit,
      .initial_max_data = params.initial_max_data,
      .initial_max_stream_data_bidi_local = params.initial_max_stream_data_bidi_local,
      .initial_max_stream_data_bidi_remote = params.initial_max_stream_data_bidi_remote,
      .initial_max_stream_data_uni = params.initial_max_stream_data_uni,
      .initial_max_streams_bidi = params.initial_max_streams_bidi,
      .initial_max_streams_uni = params.initial_max_streams_uni,
      .unknown_parameters = unknown};
  // Without a cipher the field stays unset.
  if (cipher) event.tls_cipher = to_text(*cipher);
  if (const auto& id = params.original_destination_connection_id) {
    event.original_destination_connection_id = HexSlice{id->bytes()};
  }
  add(event);
}

// Reading the payload once more costs little, and spares both directions a list of their frames.
const quic::QuicFrames* Trace::frames_of(const PlainPacket& packet) {
  // The result points to this member, so it holds for one packet only: the next call clears it.
  frames_.clear();
  for (Bytes rest = packet.payload; !rest.empty();) {
    // The loop relies on read_frame to take what it has read off the front of `rest`. The packet
    // type goes along because it matters to how a frame is read.
    const auto frame = corvel_wire::read_frame(rest, packet.header.type, ranges_);
    // An unreadable frame ends the list, and the frames before it are still logged.
    if (!frame) break;
    frames_.add(std::visit(FrameToQlog{ack_ranges_}, *frame));
  }
  return &frames_;
}

void Trace::packet_sent(const PlainPacket& packet) {
  // Asked first because frames_of parses the whole payload again.
  if (!streamer_->should_log(EventType::PacketSent)) return;
  add(quic::PacketSent{.header = header_of(packet),
                       .raw = sizes_of(packet),
                       .send_at_time = streamer_->time_of(now_),
                       .frames = frames_of(packet)});
}

void Trace::packet_received(const PlainPacket& packet) {
  if (!streamer_->should_log(EventType::PacketReceived)) return;
  add(quic::PacketReceived{
      .header = header_of(packet), .raw = sizes_of(packet), .frames = frames_of(packet)});
}

void Trace::recovery_metrics(const Path& path) {
  // This check also governs the congestion state event below, which has no check of its own.
  if (!streamer_->should_log(EventType::RecoveryMetricsUpdated)) return;
  const auto& recovery = path.recovery;
  const auto report = recovery.controller().report(now_);
  // Only a controller that reports a maximum bandwidth has its delivery rate told. For others the
  // remembered rate is left untouched.
  const bool models_bandwidth = report.max_bandwidth.has_value();

  Changes changes;
  // Each initializer also updates reported_, so the event must be built once per call, and only
  // after the check above. Skipping the add below is harmless, since it happens only when no
  // figure changed.
  const quic::RecoveryMetricsUpdated event{
      .qz_ack_rate = changes.of(reported_.ack_rate, report.ack_rate),
      .qz_delivery_rate = models_bandwidth
                              ? changes.of(reported_.delivery_rate, report.delivery_rate)
                              : std::nullopt,
      .qz_lost_bytes = changes.of_losses(reported_.lost_bytes, path.traffic.bytes_lost),
      .qz_lost_packets = changes.of_losses(reported_.lost_packets, path.traffic.packets_lost),
      .qz_send_rate = changes.of(reported_.send_rate, report.send_rate),
      .min_rtt = changes.of_time(reported_.min_rtt, recovery.rtt().min_rtt.value()),
      .smoothed_rtt = changes.of_time(reported_.smoothed_rtt, recovery.rtt().smoothed_rtt),
      .latest_rtt = changes.of_time(reported_.latest_rtt, recovery.rtt().latest_rtt),
      .rtt_variance = changes.of_time(reported_.rttvar, recovery.rtt().rttvar),
      .pto_count = changes.of(reported_.pto_count, recovery.pto_count()),
      .congestion_window = changes.of(reported_.cwnd, recovery.controller().window()),
      .bytes_in_flight = changes.of(reported_.bytes_in_flight, recovery.in_flight().bytes()),
      .ssthresh = changes.of(reported_.ssthresh, report.ssthresh),
      .pacing_rate = changes.of(reported_.pacing_rate, report.pacing_rate)};
  if (changes.any) add(event);
  // The exchange stores the new state and yields the old one for the comparison, so a change is
  // told once, even if no metric moved with it. Only a view of the name is kept, so the names that
  // controllers report must stay valid.
  if (std::exchange(reported_.state, report.state) != report.state) {
    add(quic::CongestionStateUpdated{.new_ = report.state});
  }
}

void Trace::key_updated(bool by_peer) {
  using Trigger = quic::KeyUpdateOrRetiredTrigger;
  // One key update replaces the secrets of both directions, hence two events.
  for (auto type : {quic::KeyType::client_1rtt_secret, quic::KeyType::server_1rtt_secret}) {
    add(quic::KeyUpdated{.key_type = type,
                         .trigger = by_peer ? Trigger::remote_update : Trigger::local_update});
  }
}

void Trace::mtu_updated(std::size_t before, std::size_t after) {
  // Narrowing to 32 bits loses nothing, since a UDP payload stays below 65536 bytes.
  add(quic::MtuUpdated{static_cast<std::uint32_t>(before), static_cast<std::uint32_t>(after),
                       true});
}

void Trace::on_data_moved(std::uint64_t stream_id, corvel_streams::Piece piece, Move move) {
  if (!streamer_->should_log(EventType::StreamDataMoved)) return;
  using enum qlog::DataRecipient;
  // Written data goes from application to transport and read data the other way. Whatever is
  // neither counts as dropped by the transport.
  quic::StreamDataMoved event{.stream_id = stream_id,
                              .offset = piece.offset,
                              .from = move == Move::written ? application : transport,
                              .to = move == Move::written ? transport
                                    : move == Move::read  ? application
                                                          : dropped,
                              .raw = RawInfo{.length = piece.size}};
  // A piece of size zero can still matter, as it may carry only the end of the stream.
  if (piece.fin) event.additional_info = quic::DataMovedAdditionalInfo::fin_set;
  add(event);
}

void Trace::closed_in_handshake() {
  add(quic::ConnectionClosed{.initiator = quic::TransportInitiator::local,
                             .reason = "Failed to establish connection",
                             .trigger = quic::ConnectionClosedTrigger::handshake_timeout});
}

void Trace::closed_when_idle() {
  add(quic::ConnectionClosed{.initiator = quic::TransportInitiator::local,
                             .reason = "Idle timeout",
                             .trigger = quic::ConnectionClosedTrigger::idle_timeout});
}

void Trace::closed(const std::optional<ConnectionError>& local,
                   const std::optional<ConnectionError>& peer) {
  // With errors on both sides or on neither, no single initiator can be named, so the event
  // carries no details.
  if (local.has_value() == peer.has_value()) return add(quic::ConnectionClosed{});
  const ConnectionError& error = local ? *local : *peer;
  quic::ConnectionClosed event{
      .initiator = local ? quic::TransportInitiator::local : quic::TransportInitiator::remote,
      .error_code = error.error_code,
      .reason = error.reason};
  if (error.is_app) {
    // Application codes mean something only to the application, so the name is `unknown`, while
    // error_code above still carries the number. No trigger is set in this case.
    event.application_error = qlog::ApplicationError::unknown;
  } else {
    event.connection_error = transport_error(error.error_code);
    // Code 0 is QUIC's NO_ERROR, so a transport close with it counts as clean.
    event.trigger = error.error_code == 0 ? quic::ConnectionClosedTrigger::clean
                                          : quic::ConnectionClosedTrigger::error;
  }
  add(event);
}

}  // namespace corvel
