/*
 * Encodes the requests to the extension and its replies as XPC dictionaries, and decodes them
 * again. A request carries a type number, from which decode_request picks the reader for the
 * remaining fields; a failed decoding gives a text that says what was wrong. Replies carry no
 * type, so the caller must know which request it sent and choose the matching decoder. Those
 * decoders return nothing, without a text, when a field is missing or unusable.
 */
#include "extension_channel/fields.h"

namespace extension_channel {

using namespace packet_tunnel_types;

namespace {

// Each overload writes the contents of one request into the message and returns the request's type.
struct RequestWriter {
  // These three have no contents, so their message consists of the type alone.
  Type operator()(ProviderReady) { return Type::ProviderReady; }
  Type operator()(StopPacketTunnel) { return Type::StopPacketTunnel; }
  Type operator()(FlushQlog) { return Type::FlushQlog; }
  Type operator()(const StartPacketTunnel& start) {
    put_cycle(message, start.cycle);
    // reveal() takes the registration out of its secret::Text, since the message needs the text
    // itself; read_start wraps it again on the other side.
    put_document(message, "registration", start.registration.reveal());
    return Type::StartPacketTunnel;
  }
  Type operator()(const StartDnsOnlySession& start) {
    put_cycle(message, start.cycle);
    put_document(message, "network_settings", start.network_settings);
    return Type::StartDnsOnlySession;
  }
  Type operator()(const UpdateNetworkSettings& update) {
    put_document(message, "registration", update.registration.reveal());
    return Type::UpdateNetworkSettings;
  }
  Type operator()(SetStatsCadence set) {
    put_number(message, "stats_cadence", set.cadence);
    return Type::SetStatsCadence;
  }
  Type operator()(SetQlogEnabled set) {
    message.set("qlog_enabled", set.enabled);
    return Type::SetQlogEnabled;
  }
  Type operator()(const SetDynamicTimeouts& set) {
    put_document(message, "dynamic_timeouts", set.timeouts);
    return Type::SetDynamicTimeouts;
  }

  xpc::Dictionary& message;
};

using Decoded = std::expected<Request, std::string>;

Decoded read_start(const xpc::Dictionary& message) {
  auto cycle = cycle_of(message);
  // A missing document and an empty one are treated alike: both end up as "" and are refused
  // below, with the same text as a bad cycle ID.
  auto registration = document_at(message, "registration").value_or("");
  if (!cycle || registration.empty()) {
    return std::unexpected(
        "StartPacketTunnel message missing registration or valid connect-cycle ID");
  }
  return StartPacketTunnel{*cycle, secret::Text(registration)};
}

Decoded read_dns_only_start(const xpc::Dictionary& message) {
  auto cycle = cycle_of(message);
  // The cycle is checked first, so a message that lacks both parts is reported for its cycle ID.
  if (!cycle) return std::unexpected("StartDnsOnlySession message has no valid connect-cycle ID");
  auto settings = document_at(message, "network_settings").value_or("");
  if (settings.empty())
    return std::unexpected("StartDnsOnlySession message has no network settings");
  return StartDnsOnlySession{*cycle, std::string(settings)};
}

Decoded read_cadence(const xpc::Dictionary& message) {
  // Looks for the key before reading it, because get gives null both for a missing value and for
  // one of another type, and the two get different error texts.
  if (!message.find("stats_cadence"))
    return std::unexpected("SetStatsCadence message has no cadence");
  const auto* number = message.get<std::int64_t>("stats_cadence");
  if (!number) return std::unexpected("SetStatsCadence cadence is not an int64");
  if (auto cadence = from_wire<StatsCadence>(*number)) return SetStatsCadence{*cadence};
  return std::unexpected("SetStatsCadence message carried unknown cadence " +
                         std::to_string(*number));
}

Decoded read_qlog_switch(const xpc::Dictionary& message) {
  // The condition tests the pointer and not the flag, so a stored false is a valid request to
  // switch off.
  if (const auto* enabled = message.get<bool>("qlog_enabled")) return SetQlogEnabled{*enabled};
  return std::unexpected("SetQlogEnabled message carried no usable flag");
}

Decoded read_timeouts(const xpc::Dictionary& message) {
  auto timeouts = document_at(message, "dynamic_timeouts").value_or("");
  if (timeouts.empty()) return std::unexpected("SetDynamicTimeouts message carried no state");
  return SetDynamicTimeouts{std::string(timeouts)};
}

// The key is what tells the two verdicts apart in a reply. encode_reply and decode_verdict both
// take it from here and so cannot disagree.
std::string_view key_of(Verdict verdict) {
  return verdict == Verdict::applied ? "applied" : "flushed";
}

}  // namespace

xpc::Dictionary encode_request(const Request& request) {
  xpc::Dictionary message;
  put_number(message, "type", std::visit(RequestWriter{message}, request));
  return message;
}

Decoded decode_request(const xpc::Dictionary& message) {
  // Without this check a message with no type at all would be reported as an unhandled type 0.
  if (!message.find("type")) return std::unexpected("XPC message missing 'type' field");
  switch (number_at<Type>(message, "type").value_or(Type{})) {
    case Type::ProviderReady:
      return ProviderReady{};
    case Type::StartPacketTunnel:
      return read_start(message);
    case Type::StartDnsOnlySession:
      return read_dns_only_start(message);
    case Type::StopPacketTunnel:
      return StopPacketTunnel{};
    case Type::UpdateNetworkSettings:
      return UpdateNetworkSettings{secret::Text(document_at(message, "registration").value_or(""))};
    case Type::FlushQlog:
      return FlushQlog{};
    case Type::SetStatsCadence:
      return read_cadence(message);
    case Type::SetQlogEnabled:
      return read_qlog_switch(message);
    case Type::SetDynamicTimeouts:
      return read_timeouts(message);
    default:
      break;
  }
  // Reads the raw number again, because number_at has already discarded one it does not know. A
  // type that is not an int64 is reported as 0.
  const auto* number = message.get<std::int64_t>("type");
  return std::unexpected("Unhandled XPC message type: " + std::to_string(number ? *number : 0));
}

xpc::Dictionary encode_reply(const StartAttempt& attempt) {
  xpc::Dictionary reply;
  put_number(reply, "start_outcome", attempt.outcome);
  // Only this outcome refers to a running attempt, so only here does the reply name a cycle.
  // decode_start_attempt keeps the same rule: it requires the cycle for AttemptActive and does not
  // look for it otherwise.
  if (attempt.outcome == StartAttemptOutcome::AttemptActive) put_cycle(reply, attempt.active_cycle);
  return reply;
}

std::optional<StartAttempt> decode_start_attempt(const xpc::Dictionary& reply) {
  auto outcome = number_at<StartAttemptOutcome>(reply, "start_outcome");
  if (!outcome) return std::nullopt;
  if (outcome != StartAttemptOutcome::AttemptActive) return StartAttempt{*outcome};
  auto active = cycle_of(reply);
  if (!active) return std::nullopt;
  return StartAttempt{*outcome, *active};
}

xpc::Dictionary encode_reply(const TeardownReport& report) {
  xpc::Dictionary reply;
  put_number(reply, "network_settings_release", report.network_settings);
  put_number(reply, "data_plane_release", report.data_plane);
  return reply;
}

// Both numbers must be present, and from_wire can still refuse their values.
std::optional<TeardownReport> decode_teardown(const xpc::Dictionary& reply) {
  const auto* settings = reply.get<std::int64_t>("network_settings_release");
  const auto* data_plane = reply.get<std::int64_t>("data_plane_release");
  if (!settings || !data_plane) return std::nullopt;
  return TeardownReport::from_wire(*settings, *data_plane);
}

xpc::Dictionary encode_reply(Verdict verdict, bool value) {
  xpc::Dictionary reply;
  reply.set(key_of(verdict), value);
  return reply;
}

// Nothing means that the reply has no boolean under this verdict's key, which is also the result
// when the reply was written for the other verdict. A reply of false is a filled optional, so
// callers must test for presence before they test the value.
std::optional<bool> decode_verdict(Verdict verdict, const xpc::Dictionary& reply) {
  const auto* value = reply.get<bool>(key_of(verdict));
  return value ? std::optional(*value) : std::nullopt;
}

}  // namespace extension_channel
