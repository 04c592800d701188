/*
 * Converts frames and SETTINGS payloads between wire bytes, structs and log text. Reading splits a
 * payload into an optional leading id and the borrowed remainder, and writing puts type, length,
 * id and remainder back in that order. A SETTINGS payload stays in the remainder until
 * ConnectionSettings parses it. Numbers are written as QUIC varints, so they must fit 62 bits.
 */
#include "corvel_h3/frame.h"

#include <fmt/format.h>
#include <openssl/rand.h>

namespace corvel_h3 {
namespace {

enum SettingId : std::uint64_t {
  qpack_max_table_capacity_id = 0x01,
  max_field_section_size_id = 0x06,
  qpack_blocked_streams_id = 0x07,
  enable_connect_protocol_id = 0x08,
  h3_datagram_id = 0x33,
  h3_datagram_draft_id = 0x276,
};

// RFC 9114 section 7.2.4.1.
bool is_setting_of_http2(std::uint64_t id) { return id == 0 || (id >= 2 && id <= 5); }

// Decides whether from_bytes() fills `id`. to_text() dereferences `id` for these same types, so
// the two lists must agree.
bool begins_with_id(FrameType type) {
  using enum FrameType;
  return type == CancelPush || type == PushPromise || type == GoAway || type == MaxPushId ||
         type == PriorityUpdateRequest || type == PriorityUpdatePush;
}

void append_varint(std::vector<std::uint8_t>& out, std::uint64_t value) {
  // Eight bytes hold the longest varint. The result is dereferenced unchecked, so the value must
  // be below 2^62.
  std::uint8_t room[8];
  octets::Bytes form = *octets::ByteWriter(room).put_varint(value);
  out.insert(out.end(), form.begin(), form.end());
}

}  // namespace

Result<ConnectionSettings> ConnectionSettings::from_bytes(octets::Bytes payload) {
  ConnectionSettings settings;
  for (octets::ByteReader in(payload); in.cap() > 0;) {
    auto id = in.get_varint();
    auto value = in.get_varint();
    // A payload that ends after an identifier, or inside either number, fails as a whole.
    if (!id || !value) return fail(Error::BufferTooShort);
    if (is_setting_of_http2(*id)) return fail(Error::SettingsError);
    settings.raw.emplace_back(*id, *value);
    switch (*id) {
      case qpack_max_table_capacity_id:
        settings.qpack_max_table_capacity = *value;
        break;
      case max_field_section_size_id:
        settings.max_field_section_size = *value;
        break;
      case qpack_blocked_streams_id:
        settings.qpack_blocked_streams = *value;
        break;
      case enable_connect_protocol_id:
        settings.connect_protocol_enabled = *value;
        break;
      case h3_datagram_id:
      case h3_datagram_draft_id:
        // Both identifiers fill one field. If they or any other identifier come twice, the later
        // value stays in the field, while `raw` keeps both.
        settings.h3_datagram = *value;
        break;
      default:
        settings.additional_settings.emplace_back(*id, *value);
    }
    // An empty optional compares less than any number, so absent settings pass. The check runs
    // after each pair, so 0x08=2 followed by 0x08=1 is still refused.
    if (settings.connect_protocol_enabled > 1u || settings.h3_datagram > 1u)
      return fail(Error::SettingsError);
  }
  return settings;
}

std::vector<std::uint8_t> ConnectionSettings::to_bytes() const {
  std::vector<std::uint8_t> out;
  auto append = [&](std::uint64_t id, std::optional<std::uint64_t> value) {
    if (!value) return;
    append_varint(out, id);
    append_varint(out, *value);
  };
  append(max_field_section_size_id, max_field_section_size);
  append(qpack_max_table_capacity_id, qpack_max_table_capacity);
  append(qpack_blocked_streams_id, qpack_blocked_streams);
  append(enable_connect_protocol_id, connect_protocol_enabled);
  // The value goes out under both identifiers, so a peer that knows only one of them still finds
  // it.
  append(h3_datagram_draft_id, h3_datagram);
  append(h3_datagram_id, h3_datagram);
  for (auto [id, value] : additional_settings) append(id, value);
  return out;
}

Result<Frame> Frame::from_bytes(FrameType type, octets::Bytes payload) {
  // Other types keep their whole payload in `rest`, which points into the caller's buffer.
  if (!begins_with_id(type)) return Frame{.type = type, .rest = payload};
  octets::ByteReader in(payload);
  auto id = in.get_varint();
  if (!id) return fail(Error::BufferTooShort);
  return Frame{type, *id, in.as_ref()};
}

// Must equal what to_bytes() writes after the length. An id of 64 takes two bytes, so with five
// bytes of `rest` this is 7.
std::size_t Frame::payload_size() const { return (id ? octets::varint_len(*id) : 0) + rest.size(); }

std::vector<std::uint8_t> Frame::to_bytes() const {
  std::vector<std::uint8_t> out;
  append_varint(out, std::to_underlying(type));
  append_varint(out, payload_size());
  if (id) append_varint(out, *id);
  out.insert(out.end(), rest.begin(), rest.end());
  return out;
}

std::string Frame::to_text() const {
  switch (type) {
    case FrameType::Data:
      return "DATA";
    case FrameType::Headers:
      return "HEADERS";
    case FrameType::CancelPush:
      return fmt::format("CANCEL_PUSH push_id={}", *id);
    case FrameType::Settings: {
      std::string text = "SETTINGS";
      // A payload that does not parse is shown as a bare "SETTINGS", not as an error.
      auto settings = ConnectionSettings::from_bytes(rest).value_or(ConnectionSettings());
      for (auto [setting, value] : settings.raw) text += fmt::format(" {:#x}={}", setting, value);
      return text;
    }
    case FrameType::PushPromise:
      return fmt::format("PUSH_PROMISE push_id={} len={}", *id, rest.size());
    case FrameType::GoAway:
      return fmt::format("GOAWAY id={}", *id);
    case FrameType::MaxPushId:
      return fmt::format("MAX_PUSH_ID push_id={}", *id);
    case FrameType::PriorityUpdateRequest:
      return fmt::format("PRIORITY_UPDATE request_stream_id={}, priority_field_len={}", *id,
                         rest.size());
    case FrameType::PriorityUpdatePush:
      return fmt::format("PRIORITY_UPDATE push_id={}, priority_field_len={}", *id, rest.size());
  }
  // Reached for numbers without an enumerator, which the type may also hold.
  return fmt::format("UNKNOWN raw_type={}", std::to_underlying(type));
}

std::uint64_t grease_value() {
  // Whole multiples of 124 up to here, so that each value is as likely, and all fit 62 bits.
  constexpr std::uint64_t largest = 0xffff'ffff'ffff'ff73;
  std::uint64_t random = 0;
  do {
    RAND_bytes(reinterpret_cast<std::uint8_t*>(&random), sizeof(random));
  } while (random > largest);
  // A draw of 250 gives 250 / 124 = 2, and so 0x1f * 2 + 0x21 = 95.
  return 0x1f * (random / 124) + 0x21;
}

}  // namespace corvel_h3
