/*
 * Translates transport parameters between a struct and their wire form, a sequence of id, length
 * and value. Plain numbers are described by one table, which gives decoding their limits and debug
 * output their names; the other parameters have their own cases in decode_one and encode_one.
 * Decoding starts from the defaults of the struct and overwrites what it finds, and encoding
 * leaves out what those defaults already say. Both take the role of the caller, because some
 * parameters may come from a server only.
 */
#include "corvel_wire/transport_params.h"

#include <fmt/core.h>

#include <set>

#include "error/try.h"
#include "octets/octets.h"

namespace corvel_wire {

using octets::ByteReader;
using octets::ByteWriter;
using octets::max_varint;

namespace {

// These ids have no entry in `numbers`. The last one is also the highest id that encode visits, so
// a parameter with a higher id needs a new bound there.
enum Id : std::uint64_t {
  original_destination_id = 0x00,
  reset_token = 0x02,
  no_active_migration = 0x0c,
  preferred_address = 0x0d,
  initial_source_id = 0x0f,
  retry_source_id = 0x10,
  datagram_frame_size = 0x20,
};

// A parameter that is a number and always has a value.
struct Number {
  std::uint64_t id;
  std::string_view name;
  // A pointer to member lets decoding, encoding and debug output reach the field through the same
  // table entry.
  std::uint64_t TransportParams::* member;
  // Both limits are inclusive, and only decoding checks them.
  std::uint64_t min = 0;
  std::uint64_t max = max_varint;
};

// Without further arguments the list ends in a comma, which an initializer allows, and `min` and
// `max` keep their defaults.
#define NUMBER(id, member, ...) \
  Number { id, #member, &TransportParams::member, __VA_ARGS__ }
constexpr std::array numbers = {
    NUMBER(0x01, max_idle_timeout),
    NUMBER(0x03, max_udp_payload_size, 1200),
    NUMBER(0x04, initial_max_data),
    NUMBER(0x05, initial_max_stream_data_bidi_local),
    NUMBER(0x06, initial_max_stream_data_bidi_remote),
    NUMBER(0x07, initial_max_stream_data_uni),
    NUMBER(0x08, initial_max_streams_bidi, 0, max_stream_count),
    NUMBER(0x09, initial_max_streams_uni, 0, max_stream_count),
    NUMBER(0x0a, ack_delay_exponent, 0, 20),
    NUMBER(0x0b, max_ack_delay, 0, (1 << 14) - 1),
    NUMBER(0x0e, active_conn_id_limit, 2),
};
#undef NUMBER

// Null stands for an unknown id as well as for one that is handled outside the table.
const Number* find_number(std::uint64_t id) {
  const auto found = std::ranges::find(numbers, id, &Number::id);
  return found == numbers.end() ? nullptr : &*found;
}

bool only_servers_send(std::uint64_t id) {
  return id == original_destination_id || id == reset_token || id == preferred_address ||
         id == retry_source_id;
}

// Tells whether the parameter is known.
Result<bool> decode_one(TransportParams& params, std::uint64_t id, ByteReader value) {
  auto read_id = [&](std::optional<ConnectionId>& member) -> Result<bool> {
    member = ConnectionId::from_bytes(value.buf());
    if (!member) return fail(Error::InvalidTransportParam);
    return true;
  };
  switch (id) {
    case original_destination_id:
      return read_id(params.original_destination_connection_id);
    case initial_source_id:
      return read_id(params.initial_source_connection_id);
    case retry_source_id:
      return read_id(params.retry_source_connection_id);
    case reset_token: {
      // A value shorter than a token makes the read fail, and TRY passes that error on.
      const Bytes token = TRY(value.get_bytes(sizeof(ResetToken))).buf();
      std::ranges::copy(token, params.stateless_reset_token.emplace().begin());
      return true;
    }
    case no_active_migration:
      params.disable_active_migration = true;
      return true;
    // Recognised but not stored. Returning true keeps it out of the unknown parameters.
    case preferred_address:
      return true;
    case datagram_frame_size:
      params.max_datagram_frame_size = TRY(value.get_varint());
      return true;
    default:
      break;
  }
  const Number* number = find_number(id);
  if (!number) return false;
  // The field is set before the check, which does no harm because decode gives up the whole struct
  // on an error.
  const std::uint64_t given = params.*number->member = TRY(value.get_varint());
  if (given < number->min || given > number->max) return fail(Error::InvalidTransportParam);
  return true;
}

// Writes the parameter unless it has no value to tell.
Result<> encode_one(const TransportParams& params, std::uint64_t id, ByteWriter& writer) {
  auto put_bytes = [&](Bytes value) -> Result<> {
    TRY(writer.put_varint(id));
    TRY(writer.put_varint(value.size()));
    TRY(writer.put_bytes(value));
    return {};
  };
  // An absent id is a success that writes nothing.
  auto put_id = [&](const std::optional<ConnectionId>& value) {
    return value ? put_bytes(value->bytes()) : Result<>();
  };
  auto put_number = [&](std::uint64_t value) {
    // Eight bytes hold the longest varint. The number is written here first because its length has
    // to precede it.
    std::array<std::uint8_t, 8> room;
    return put_bytes(*ByteWriter(room).put_varint(value));
  };
  switch (id) {
    case original_destination_id:
      return put_id(params.original_destination_connection_id);
    case initial_source_id:
      return put_id(params.initial_source_connection_id);
    case retry_source_id:
      return put_id(params.retry_source_connection_id);
    case reset_token:
      return params.stateless_reset_token ? put_bytes(*params.stateless_reset_token) : Result<>();
    // The presence of this parameter is its whole message, so its value is empty.
    case no_active_migration:
      return params.disable_active_migration ? put_bytes({}) : Result<>();
    case datagram_frame_size:
      return params.max_datagram_frame_size ? put_number(*params.max_datagram_frame_size)
                                            : Result<>();
    default:
      break;
  }
  // The loop in encode also passes ids that have no field here, such as 0x0d or 0x11, and these
  // write nothing.
  const Number* number = find_number(id);
  if (!number) return {};
  // A value that the peer assumes for a missing parameter is left out. The two parameters about
  // acknowledgements are always written: for a missing 0, the peer would assume their default.
  const std::uint64_t value = params.*number->member;
  // The limit of 2 is its own default and is left out. The default payload size of 65527 is not 0
  // and so is written.
  const bool is_implied = number->member == &TransportParams::active_conn_id_limit
                              ? value == 2
                              : value == 0 && id != 0x0a && id != 0x0b;
  return is_implied ? Result<>() : put_number(value);
}

}  // namespace

Result<TransportParams> TransportParams::decode(Bytes bytes, bool is_server,
                                                std::optional<std::size_t> unknown_budget) {
  TransportParams params;
  std::set<std::uint64_t> seen;
  for (ByteReader reader(bytes); reader.cap() > 0;) {
    const std::uint64_t id = TRY(reader.get_varint());
    const ByteReader value = TRY(reader.get_bytes_with_varint_length());
    // Every id is recorded, even an unknown one that is not kept, so a repetition is always an
    // error. A server reads what a client sent, which must not hold parameters of servers.
    if (!seen.insert(id).second || (is_server && only_servers_send(id))) {
      return fail(Error::InvalidTransportParam);
    }
    const std::size_t cost = value.len() + 8;
    // An empty optional compares less than any number, so without a budget nothing unknown is
    // kept. The parameter is decoded first in any case, since its errors count regardless of the
    // budget.
    if (!TRY(decode_one(params, id, value)) && unknown_budget > cost) {
      *unknown_budget -= cost;
      params.unknown_params.push_back({id, value.to_vec()});
    }
  }
  return params;
}

Result<std::size_t> TransportParams::encode(bool is_server, WritableBytes out) const {
  ByteWriter writer(out);
  // Going through the ids in ascending order gives the same bytes for the same parameters.
  for (std::uint64_t id = 0; id <= datagram_frame_size; ++id) {
    if (is_server || !only_servers_send(id)) TRY(encode_one(*this, id, writer));
  }
  return writer.off();
}

std::string TransportParams::to_debug() const {
  // Serves all three connection ids; the reset token is shown only as present or absent, so that
  // its bytes stay out of logs.
  auto id = [](const auto& value) { return value ? "Some(" + value->to_text() + ")" : "None"; };
  std::string text = fmt::format(
      "TransportParams {{ original_destination_connection_id: {}, stateless_reset_token: {}, ",
      id(original_destination_connection_id), stateless_reset_token ? "Some(REDACTED)" : "None");
  for (const Number& number : numbers)
    text += fmt::format("{}: {}, ", number.name, this->*number.member);
  return text +
         fmt::format(
             "disable_active_migration: {}, initial_source_connection_id: {}, "
             "retry_source_connection_id: {}, max_datagram_frame_size: {}, unknown_params: {} }}",
             disable_active_migration, id(initial_source_connection_id),
             id(retry_source_connection_id),
             max_datagram_frame_size ? fmt::format("Some({})", *max_datagram_frame_size) : "None",
             unknown_params.size());
}

}  // namespace corvel_wire
