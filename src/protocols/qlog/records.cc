// The JSON form of every record, and the records of a file around them.

#include <fmt/format.h>

#include "json/value.h"
#include "qlog/encoding.h"
#include "qlog/http3_events.h"
#include "qlog/quic_connection_events.h"
#include "qlog/quic_recovery_events.h"
#include "qlog/quic_stream_events.h"
#include "qlog/sink.h"
#include "text/enum_table.h"

namespace qlog {

// Expands the macros of encoding.h into put() overloads for records, enumerations and frames, and
// assembles whole file records from them in RecordBuffer. Each RecordBuffer::add opens a record
// with begin_record(), appends JSON to text_, and passes the start offset to end_record(), which
// lays the text out again if asked and ends the line. For an Event, events.inc supplies the cases
// that turn the untyped pointer back into its record and call the matching put(). QuicFrames::add
// encodes frames beforehand, so a packet event merely copies their text.
OBJECT(RawInfo, length, payload_length, data)
NAMES(TokenType, retry, resumption)
OBJECT(Token, type, details, raw)
NAMES(ApplicationError, http_no_error, http_general_protocol_error, http_internal_error,
      http_request_cancelled, http_incomplete_request, http_connect_error, http_frame_error,
      http_excessive_load, http_version_fallback, http_id_error, http_stream_creation_error,
      http_closed_critical_stream, http_early_response, http_missing_settings,
      http_unexpected_frame, http_request_rejection, http_settings_error, unknown)
NAMES(DataRecipient, user, application, transport, network, dropped)
OBJECT(LogMessage, code, message)

NAMES(VantagePointType, client, server, network, unknown)
NAMES(TimeFormat, relative_to_epoch, relative_to_previous_event)
OBJECT(VantagePoint, name, type, flow)
OBJECT(ReferenceTime, clock_type, epoch, wall_clock_time)
OBJECT(CommonFields, tuple, group_id, protocol_types, reference_time, time_format)
OBJECT(TraceSeq, title, description, common_fields, vantage_point, event_schemas)
OBJECT(QlogSeq, file_schema, serialization_format, title, description, trace)

namespace quic {

// put_member() finds the put() of a member through the namespace of the member's type, so these
// lines must stand in the namespace of their types. Keep them ahead of the records that contain
// those types.
NAMES(TransportError, no_error, internal_error, connection_refused, flow_control_error,
      stream_limit_error, stream_state_error, final_size_error, frame_encoding_error,
      transport_parameter_error, connection_id_limit_error, protocol_violation, invalid_token,
      application_error, crypto_buffer_exceeded, key_update_error, aead_limit_reached,
      no_viable_path, unknown)
NAMES(ErrorSpace, transport, application)
NAMES(StreamType, bidirectional, unidirectional)
NAMES(CryptoError, prefix)
void put(TextOut& out, const AckRange& range) {
  const u64 ends[] = {range.smallest, range.largest};
  // A range of one packet becomes a list of one number: 5 to 5 gives `[5]`, and 5 to 9 gives
  // `[5,9]`.
  put(out, List<u64>(ends, range.smallest == range.largest ? 1 : 2));
}

namespace frame {
// The opening text already ends in a comma, which close() takes back if no member follows: a ping
// without `raw` becomes `{"frame_type":"ping"}`.
FRAME(Padding, "padding", raw)
FRAME(Ping, "ping", raw)
FRAME(Ack, "ack", ack_delay, acked_ranges, ect1, ect0, ce, raw)
FRAME(ResetStream, "reset_stream", stream_id, error, error_code, final_size, raw)
FRAME(StopSending, "stop_sending", stream_id, error, error_code, raw)
FRAME(Crypto, "crypto", offset, raw)
FRAME(NewToken, "new_token", token, raw)
FRAME(Stream, "stream", stream_id, offset, fin, raw)
FRAME(MaxData, "max_data", maximum, raw)
FRAME(MaxStreamData, "max_stream_data", stream_id, maximum, raw)
FRAME(MaxStreams, "max_streams", stream_type, maximum, raw)
FRAME(DataBlocked, "data_blocked", limit, raw)
FRAME(StreamDataBlocked, "stream_data_blocked", stream_id, limit, raw)
FRAME(StreamsBlocked, "streams_blocked", stream_type, limit, raw)
FRAME(NewConnectionId, "new_connection_id", sequence_number, retire_prior_to, connection_id_length,
      connection_id, stateless_reset_token, raw)
FRAME(RetireConnectionId, "retire_connection_id", sequence_number, raw)
FRAME(PathChallenge, "path_challenge", data, raw)
FRAME(PathResponse, "path_response", data, raw)
FRAME(ConnectionClose, "connection_close", error_space, error, error_code, reason, reason_bytes,
      trigger_frame_type)
FRAME(HandshakeDone, "handshake_done", raw)
FRAME(Datagram, "datagram", raw)
FRAME(Unknown, "unknown", frame_type_bytes, raw)
}  // namespace frame

// The frames are JSON already, so their text is copied as it is. It ends in a comma unless it is
// empty; close() removes that comma from `out`, not from `frames`, so the same QuicFrames can be
// written again. Without frames the result is `[]`.
void put(TextOut& out, const QuicFrames& frames) {
  out.append('[');
  out.append(frames.text());
  close(out, ']');
}

// Members are written in the order listed here, not that of the struct. ParametersSet has the
// longest list, with 24 members; QLOG_EACH handles up to 32.
NAMES(TransportInitiator, local, remote)
NAMES(ConnectionState, attempted, peer_validated, handshake_started, early_write,
      handshake_completed, handshake_confirmed, closing, draining, closed)
NAMES(ConnectionClosedTrigger, clean, handshake_timeout, idle_timeout, error, stateless_reset,
      version_mismatch, application)
NAMES(MigrationState, probing_started, probing_abandoned, probing_successful, migration_started,
      migration_abandoned, migration_complete, unknown)
OBJECT(TupleEndpointInfo, ip_v4, port_v4, ip_v6, port_v6, connection_ids)
OBJECT(ServerListening, ip_v4, port_v4, ip_v6, port_v6, retry_required)
OBJECT(ConnectionStarted, local, remote)
OBJECT(ConnectionClosed, initiator, connection_error, application_error, error_code, internal_code,
       reason, trigger)
OBJECT(ConnectionIdUpdated, owner, old, new_)
OBJECT(SpinBitUpdated, state)
OBJECT(ConnectionStateUpdated, old, new_)
OBJECT(TupleAssigned, tuple_id, tuple_remote, tuple_local)
OBJECT(MtuUpdated, old, new_, done)
OBJECT(MigrationStateUpdated, old, new_, tuple_id, tuple_remote, tuple_local)
OBJECT(QuicVersionInformation, server_versions, client_versions, chosen_version)
OBJECT(AlpnIdentifier, byte_value, string_value)
OBJECT(AlpnInformation, server_alpns, client_alpns, chosen_alpn)
OBJECT(PreferredAddress, ip_v4, ip_v6, port_v4, port_v6, connection_id, stateless_reset_token)
OBJECT(UnknownTransportParameter, id, value)
OBJECT(ParametersSet, initiator, resumption_allowed, early_data_enabled, tls_cipher,
       original_destination_connection_id, initial_source_connection_id, retry_source_connection_id,
       stateless_reset_token, disable_active_migration, max_idle_timeout, max_udp_payload_size,
       ack_delay_exponent, max_ack_delay, active_connection_id_limit, initial_max_data,
       initial_max_stream_data_bidi_local, initial_max_stream_data_bidi_remote,
       initial_max_stream_data_uni, initial_max_streams_bidi, initial_max_streams_uni,
       preferred_address, unknown_parameters, max_datagram_frame_size, grease_quic_bit)
OBJECT(ParametersRestored, disable_active_migration, max_idle_timeout, max_udp_payload_size,
       active_connection_id_limit, initial_max_data, initial_max_stream_data_bidi_local,
       initial_max_stream_data_bidi_remote, initial_max_stream_data_uni, initial_max_streams_bidi,
       initial_max_streams_uni, max_datagram_frame_size, grease_quic_bit)
NAMES(KeyType, server_initial_secret, client_initial_secret, server_handshake_secret,
      client_handshake_secret, server_0rtt_secret, client_0rtt_secret, server_1rtt_secret,
      client_1rtt_secret, unknown)
NAMES(KeyUpdateOrRetiredTrigger, tls, remote_update, local_update)
OBJECT(KeyUpdated, key_type, old, new_, key_phase, trigger)
OBJECT(KeyDiscarded, key_type, key, key_phase, trigger)

void put(TextOut& out, PacketType type) {
  // NAMES cannot serve here, since `0RTT` and `1RTT` are no C++ identifiers. The entries go by
  // position and must keep the order of PacketType: zero_rtt is the third enumerator and finds the
  // third name.
  constexpr text::EnumTable<PacketType, Text> names{{"initial", "handshake", "0RTT", "1RTT",
                                                     "retry", "version_negotiation",
                                                     "stateless_reset", "unknown"}};
  put(out, names[type]);
}
// A NAMES list must cover its whole enumeration. A value without a case would write nothing, and
// put_member() would then leave broken JSON such as `"packet_number_space":,`.
NAMES(PacketNumberSpace, initial, handshake, application_data)
void put(TextOut& out, Ecn ecn) {
  // A table again because of the hyphen and parentheses in the names; ect1 comes before ect0 in
  // both the enumeration and this list.
  constexpr text::EnumTable<Ecn, Text> names{{"Not-ECT", "ECT(1)", "ECT(0)", "CE"}};
  put(out, names[ecn]);
}
NAMES(PacketSentTrigger, retransmit_reordered, retransmit_timeout, pto_probe, retransmit_crypto,
      cc_bandwidth_probe)
NAMES(PacketReceivedTrigger, keys_unavailable)
NAMES(PacketDroppedTrigger, internal_error, rejected, unsupported, invalid, connection_unknown,
      decryption_failure, general)
NAMES(PacketBufferedTrigger, backpressure, keys_unavailable)
void put(TextOut& out, Version version) { put(out, fmt::format("{:x}", version.number)); }
OBJECT(PacketHeader, packet_type, packet_type_bytes, spin_bit, key_phase, key_phase_bit,
       packet_number_length, packet_number, token, length, version, scil, dcil, scid, dcid)
OBJECT(PacketSent, header, stateless_reset_token, supported_versions, raw, datagram_id,
       is_mtu_probe_packet, trigger, send_at_time, frames)
OBJECT(PacketReceived, header, stateless_reset_token, supported_versions, raw, datagram_id, trigger,
       frames)
OBJECT(PacketDropped, header, raw, datagram_id, details, trigger)
OBJECT(PacketBuffered, header, raw, datagram_id, trigger)
OBJECT(PacketsAcked, packet_number_space, packet_numbers)
OBJECT(UdpDatagrams, count, raw, ecn, datagram_ids)
OBJECT(UdpDatagramDropped, raw)

NAMES(StreamState, idle, open, closed, half_closed_local, half_closed_remote, ready, send,
      data_sent, reset_sent, reset_received, receive, size_known, data_read, reset_read,
      data_received, destroyed)
NAMES(StreamTrigger, local, remote)
NAMES(BlockedState, blocked, unblocked, unknown)
NAMES(BlockedReason, scheduled, pacing, amplification_protection, congestion_control,
      connection_flow_control, stream_flow_control, stream_id, application)
NAMES(DataMovedAdditionalInfo, fin_set, stream_reset)
OBJECT(StreamStateUpdated, stream_id, stream_type, old, new_, trigger)
OBJECT(FramesProcessed, frames, packet_numbers)
OBJECT(StreamDataMoved, stream_id, offset, from, to, additional_info, raw)
OBJECT(DatagramDataMoved, from, to, raw)
OBJECT(BlockedUpdated, old, new_, reason)
OBJECT(StreamDataBlockedUpdated, old, new_, stream_id, reason)

NAMES(TimerType, ack, pto, loss_timeout, path_validation, handshake_timeout, idle_timeout, unknown)
NAMES(TimerEventType, set, expired, cancelled, unknown)
NAMES(PacketLostTrigger, reordering_threshold, time_threshold, pto_expired, unknown)
NAMES(CongestionStateUpdatedTrigger, persistent_congestion, ecn, unknown)
NAMES(EcnState, testing, unknown, failed, capable)
OBJECT(RecoveryParametersSet, reordering_threshold, time_threshold, timer_granularity, initial_rtt,
       max_datagram_size, initial_congestion_window, minimum_congestion_window,
       loss_reduction_factor, persistent_congestion_threshold)
OBJECT(LossCount, total, delta)
OBJECT(RecoveryMetricsUpdated, qz_ack_rate, qz_delivery_rate, qz_lost_bytes, qz_lost_packets,
       qz_send_rate, min_rtt, smoothed_rtt, latest_rtt, rtt_variance, pto_count, congestion_window,
       bytes_in_flight, ssthresh, packets_in_flight, pacing_rate)
OBJECT(CongestionStateUpdated, old, new_, trigger)
OBJECT(TimerUpdated, timer_type, timer_id, packet_number_space, event_type, delta)
OBJECT(PacketLost, header, frames, is_mtu_probe_packet, trigger)
OBJECT(MarkedForRetransmit, frames)
OBJECT(EcnStateUpdated, old, new_)

}  // namespace quic

namespace http3 {

// Some names, such as StreamType and ParametersSet, also exist in quic. The overloads do not
// collide, because each stands in the namespace of its own type.
NAMES(Initiator, local, remote)
NAMES(StreamType, request, control, push, reserved, unknown, qpack_encode, qpack_decode)
NAMES(PriorityUpdatedTrigger, client_signal_received, local, other)
NAMES(PriorityUpdatedReason, client_signal_only, client_server_merged, local_policy, other)
NAMES(PushDecision, claimed, abandoned)
OBJECT(HttpHeader, name, name_bytes, value, value_bytes)
OBJECT(Setting, name, name_bytes, value)

namespace frame {
// These stay inside namespace frame: the visitor in the put() for std::variant is compiled in qlog
// and finds them only through the namespace of the form it passes.
FRAME(Data, "data", raw)
FRAME(Headers, "headers", headers, raw)
FRAME(CancelPush, "cancel_push", push_id, raw)
FRAME(Settings, "settings", settings, raw)
FRAME(PushPromise, "push_promise", push_id, headers, raw)
FRAME(Goaway, "goaway", id, raw)
FRAME(MaxPushId, "max_push_id", push_id, raw)
FRAME(PriorityUpdate, "priority_update", stream_id, push_id, priority_field_value, raw)
FRAME(Reserved, "reserved", frame_type_bytes, raw)
FRAME(Unknown, "unknown", frame_type_bytes, raw)
}  // namespace frame

// FrameCreated and FrameParsed have no put() of their own; they bind to the one for their base
// StreamFrame, as the two datagram events do to HttpDatagram.
OBJECT(ParametersSet, initiator, max_field_section_size, max_table_capacity, blocked_streams_count,
       extended_connect, h3_datagram, waits_for_settings)
OBJECT(ParametersRestored, max_field_section_size, max_table_capacity, blocked_streams_count,
       extended_connect, h3_datagram)
OBJECT(StreamTypeSet, initiator, stream_id, stream_type, stream_type_bytes, associated_push_id)
OBJECT(PriorityUpdated, stream_id, push_id, old, new_, trigger, reason)
OBJECT(StreamFrame, stream_id, length, frame, raw)
OBJECT(HttpDatagram, quarter_stream_id, datagram, raw)
OBJECT(PushResolved, push_id, stream_id, decision)

}  // namespace http3

// Encodes at once, so the frame and whatever it refers to may go away after the call.
void quic::QuicFrames::add(const QuicFrame& frame) {
  put(text_, frame);
  // Keeps neighbours apart: without it a second frame would follow the first as `}{`. Whoever
  // embeds text() has to drop the last comma.
  text_.append(',');
}

quic::PacketHeader quic::PacketHeader::with_type(PacketType type, Opt<u64> number, Opt<u32> version,
                                                 Opt<List<u8>> scid, Opt<List<u8>> dcid) {
  PacketHeader header{.packet_type = type, .packet_number = number};
  // A version or ids passed along with a 1-RTT packet are dropped here. For packet 7 the header is
  // written as `{"packet_type":"1RTT","packet_number":7}`.
  if (type == PacketType::one_rtt) return header;
  if (version) header.version = {*version};
  // The comma operator puts both assignments under the one condition, so length and id are set
  // together or not at all. An id that is present but empty still gives `"scil":0`, unlike one
  // that is missing. The cast to u8 holds sizes up to 255, and QUIC version 1 allows ids of at
  // most 20 bytes.
  if (scid) header.scil = static_cast<u8>(scid->size()), header.scid = {*scid};
  if (dcid) header.dcil = static_cast<u8>(dcid->size()), header.dcid = {*dcid};
  return header;
}

namespace {

// Writes the members without braces, each with a comma after it, so that they merge into the
// object the caller has open. An empty object adds nothing. Sorting makes the output independent
// of the order in which the object yields its members; it applies to this level alone, as nested
// values come from to_json().
void put_in_order_of_keys(TextOut& out, const json::Object& object) {
  // The object is const, so a copy of its members is sorted.
  std::vector<json::Member> members(object.begin(), object.end());
  std::ranges::sort(members, {}, &json::Member::key);
  for (const json::Member& member : members) {
    // These keys are known only at run time, so put_member(), which needs constants, cannot write
    // them.
    put(out, member.key);
    out.append(':' + member.value.to_json() + ',');
  }
}

}  // namespace

void RecordBuffer::add(const QlogSeq& header) {
  std::size_t start = begin_record();
  put(text_, header);
  // The file header takes no layout from the caller and stays on one line even when the events are
  // pretty.
  end_record(start, json::Layout::compact);
}

// Writes time, name and data first, then any extra fields, then the group and time format. The
// record that event.data refers to is read during this call and not needed afterwards.
void RecordBuffer::add(const Event& event, json::Layout layout) {
  std::size_t start = begin_record();
  text_.append('{');
  put_member<"time">(text_, event.time);
  switch (event.data.type()) {
// The constructor of EventData sets the type together with the pointer, so the type tells which
// record the void pointer came from and the cast restores exactly that. The event's name is joined
// to the text around it at compile time and is not escaped.
#define EVENT(type, space, record, name, importance)                    \
  case EventType::type:                                                 \
    text_.append("\"name\":\"" name "\",\"data\":");                    \
    put(text_, *static_cast<const space::record*>(event.data.record_)); \
    break;
#include "qlog/events.inc"
#undef EVENT
  }
  // The object for `data` ends without a comma, so one is added for the members that may follow.
  // If none do, close() takes it back.
  text_.append(',');
  if (event.extra_fields) put_in_order_of_keys(text_, *event.extra_fields);
  put_member<"group_id">(text_, event.group_id);
  put_member<"time_format">(text_, event.time_format);
  close(text_, '}');
  end_record(start, layout);
}

void RecordBuffer::add(const JsonEvent& event, json::Layout layout) {
  std::size_t start = begin_record();
  text_.append('{');
  put_member<"time">(text_, event.time);
  // Unlike the names in events.inc, this one arrives at run time and goes through the put() for
  // Text.
  put_member<"name">(text_, event.name);
  // The closing brace is appended directly instead of through close(), since no comma follows the
  // data.
  text_.append("\"data\":" + event.data.to_json() + '}');
  end_record(start, layout);
}

// Starts a record with the separator 0x1E, as JSON text sequences require. The offset returned
// lies just after it, so a new layout leaves the separator alone. Being an offset and not a
// pointer, it stays valid while text_ grows.
std::size_t RecordBuffer::begin_record() {
  text_.append('\x1e');
  return text_.size();
}

// `start` must come from the begin_record() of this same record: everything from there to the end
// of text_ is taken as its JSON, and records before it are left untouched.
void RecordBuffer::end_record(std::size_t start, json::Layout layout) {
  if (layout == json::Layout::pretty) {
    // A copy is needed because put_pretty() writes into the very buffer that this text is about to
    // be cut from.
    std::string compact(text_.view().substr(start));
    text_.truncate(start);
    put_pretty(text_, compact);
  }
  // The line feed completes the record in a JSON text sequence, in either layout.
  text_.append('\n');
}

}  // namespace qlog
