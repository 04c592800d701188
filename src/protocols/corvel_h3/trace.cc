/*
 * Turns stream types and frames into qlog events, stamped with the connection's own time. The
 * public functions first check that there is a streamer, and for frames that it wants the event,
 * before they build anything; the helpers rely on that check. HEADERS and SETTINGS are unpacked
 * into lists, and the other frames are mapped by to_qlog(). Values of headers that carry
 * credentials or name the target of a tunnel are replaced before they reach the event.
 */
#include "corvel_h3/trace.h"

#include <algorithm>
#include <list>

#include "qlog/http3_events.h"
#include "qlog/streamer.h"
#include "text/ascii.h"
#include "text/bytes.h"

namespace corvel_h3 {
namespace {

namespace h3 = qlog::http3;

// Without a streamer, or with one that does not want them, frames cost a comparison.
bool wants_frames(const corvel::Connection& quic, Direction direction) {
  auto type = direction == Direction::Sent ? qlog::EventType::Http3FrameCreated
                                           : qlog::EventType::Http3FrameParsed;
  return quic.qlog_streamer() && quic.qlog_streamer()->should_log(type);
}

// Dereferences the streamer, so callers must have checked for one. A failed write is ignored, so
// that tracing cannot disturb the connection.
void add(const corvel::Connection& quic, qlog::EventData data) {
  std::ignore = quic.qlog_streamer()->add_event_data_with_instant(data, quic.now());
}

void add_frame(const corvel::Connection& quic, Direction direction, const h3::StreamFrame& frame) {
  if (direction == Direction::Sent) return add(quic, h3::FrameCreated{frame});
  add(quic, h3::FrameParsed{frame});
}

bool is_credential(std::string_view name) {
  std::string lower = text::to_lower(name);
  // Matching the end of the name also covers proxy-authorization and set-cookie. The name is
  // lowered first, so its case does not matter.
  return lower.ends_with("authorization") || lower.ends_with("cookie");
}

// The target of a CONNECT (RFC 9114, section 4.4) tells where somebody goes through a proxy.
bool asks_for_tunnel(std::span<const Header> headers) {
  auto has = [&](std::string_view name) {
    return std::ranges::find(headers, name, &Header::name) != headers.end();
  };
  // An ordinary request has a :path, so its authority stays visible; a plain CONNECT has none.
  return has(":authority") && !has(":path");
}

void add_settings(const corvel::Connection& quic, Direction direction, std::uint64_t id,
                  octets::Bytes payload) {
  auto settings = ConnectionSettings::from_bytes(payload);
  // A payload that does not parse yields no event.
  if (!settings) return;
  std::vector<h3::Setting> list;
  auto named = [&](qlog::Text name, std::optional<std::uint64_t> value) {
    if (value) list.push_back({.name = name, .value = *value});
  };
  named("MAX_FIELD_SECTION_SIZE", settings->max_field_section_size);
  named("QPACK_MAX_TABLE_CAPACITY", settings->qpack_max_table_capacity);
  named("QPACK_BLOCKED_STREAMS", settings->qpack_blocked_streams);
  named("SETTINGS_ENABLE_CONNECT_PROTOCOL", settings->connect_protocol_enabled);
  named("H3_DATAGRAM", settings->h3_datagram);
  // A list never moves its strings as it grows, so a name taken from one stays good until the
  // event has been added. In a vector, growth would move them.
  std::list<std::string> numbers;
  for (auto [setting, value] : settings->additional_settings)
    named(numbers.emplace_back(std::to_string(setting)), value);
  add_frame(quic, direction, {id, payload.size(), h3::frame::Settings{list}});
}

h3::Http3Frame to_qlog(const Frame& frame) {
  // Only the two PRIORITY_UPDATE cases use this; for them the rest of the frame is the text of the
  // priority field.
  qlog::Text rest = text::characters_of(frame.rest);
  switch (frame.type) {
    case FrameType::CancelPush:
      // The id is dereferenced unchecked here and in the similar cases below, so frames of these
      // types must carry one.
      return h3::frame::CancelPush{*frame.id};
    case FrameType::PushPromise:
      return h3::frame::PushPromise{.push_id = *frame.id};
    case FrameType::GoAway:
      return h3::frame::Goaway{*frame.id};
    case FrameType::MaxPushId:
      return h3::frame::MaxPushId{*frame.id};
    case FrameType::PriorityUpdateRequest:
      return h3::frame::PriorityUpdate{.stream_id = frame.id, .priority_field_value = rest};
    case FrameType::PriorityUpdatePush:
      return h3::frame::PriorityUpdate{.push_id = frame.id, .priority_field_value = rest};
    default:
      return h3::frame::Reserved{
          std::to_underlying(frame.type)};  // those of the peer are skipped unread
  }
}

}  // namespace

void trace_stream_type(const corvel::Connection& quic, Direction direction, std::uint64_t id,
                       std::uint64_t type) {
  // Asks only whether there is a streamer; unlike for frames, the event type is not checked here.
  if (!quic.qlog_streamer()) return;
  using enum h3::StreamType;
  // Indexed by the number of the type, so the order matters: 2 gives qpack_encode. A type of 4 or
  // more is reported as unknown, together with its raw number.
  constexpr h3::StreamType known[] = {control, push, qpack_encode, qpack_decode};
  bool is_known = type < std::size(known);
  add(quic, h3::StreamTypeSet{.initiator = direction == Direction::Sent ? h3::Initiator::local
                                                                        : h3::Initiator::remote,
                              .stream_id = id,
                              .stream_type = is_known ? known[type] : unknown,
                              .stream_type_bytes = is_known ? std::nullopt : std::optional(type)});
}

void trace_data(const corvel::Connection& quic, Direction direction, std::uint64_t id,
                std::uint64_t size) {
  if (wants_frames(quic, direction)) add_frame(quic, direction, {id, size, h3::frame::Data{}});
}

void trace_headers(const corvel::Connection& quic, Direction direction, std::uint64_t id,
                   std::span<const Header> headers, std::uint64_t size) {
  if (!wants_frames(quic, direction)) return;
  // Worked out over all headers before the loop, since it depends on :path being absent, which no
  // single header can show.
  const bool hides_authority = asks_for_tunnel(headers);
  std::vector<h3::HttpHeader> list;
  for (const Header& header : headers) {
    const bool is_hidden =
        is_credential(header.name) || (hides_authority && header.name == ":authority");
    list.push_back(
        {.name = header.name, .value = is_hidden ? "<redacted>" : qlog::Text(header.value)});
  }
  // The size is that of the encoded section given by the caller, not of the listed text, so a
  // redacted value does not alter it.
  add_frame(quic, direction, {id, size, h3::frame::Headers{list}});
}

void trace_frame(const corvel::Connection& quic, Direction direction, std::uint64_t id,
                 const Frame& frame) {
  if (!wants_frames(quic, direction)) return;
  // SETTINGS needs its payload parsed into a list, so it must branch off before to_qlog(), which
  // would report it as reserved.
  if (frame.type == FrameType::Settings) return add_settings(quic, direction, id, frame.rest);
  add_frame(quic, direction, {id, frame.payload_size(), to_qlog(frame)});
}

}  // namespace corvel_h3
