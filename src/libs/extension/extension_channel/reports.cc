/*
 * Turns a report into an XPC dictionary and back. encode_report writes the cycle, the contents of
 * the one kind the report holds, and a type number; decode_report uses that number to pick the
 * matching reader. Writers and readers agree only through the key strings and the value types, so
 * a change on one side needs the same change on the other. A reader that misses a part, or finds
 * it unusable, yields nothing, and decode_report then returns nothing rather than a half-filled
 * report.
 */
#include "extension_channel/fields.h"

namespace extension_channel {

using namespace packet_tunnel_types;

namespace {

void put_address(xpc::Dictionary& message, std::string_view key, const PacketTunnelAddr& address) {
  xpc::Dictionary parts;
  put_number(parts, "addr_family", address.family);
  parts.set("addr_bytes", xpc::Data(address.addr.begin(), address.addr.end()));
  parts.set("addr_port", std::uint64_t{address.port});
  message.set(key, std::move(parts));
}

std::optional<PacketTunnelAddr> address_at(const xpc::Dictionary& message, std::string_view key) {
  const auto* parts = message.get<xpc::Dictionary>(key);
  if (!parts) return std::nullopt;
  const auto* family = parts->get<std::int64_t>("addr_family");
  const auto* bytes = parts->get<xpc::Data>("addr_bytes");
  // XPC has distinct types for signed and unsigned integers, so the port must be read as the
  // uint64 that put_address stored.
  const auto* port = parts->get<std::uint64_t>("addr_port");
  if (!family || !bytes || !port) return std::nullopt;
  return PacketTunnelAddr::from_wire_parts(*family, *bytes, *port);
}

// Each overload writes the contents of one report into the message and returns the report's type.
struct ReportWriter {
  Type operator()(const StateChanged& change) {
    put_number(message, "state", state_of(change.state));
    if (const auto* connected = std::get_if<Connected>(&change.state)) {
      put_number(message, "winner", connected->via);
      // from_ip leaves the port at 0, and read_connected takes only the ip() back.
      put_address(message, "source_ip", PacketTunnelAddr::from_ip(connected->source_ip));
      put_address(message, "peer_addr", PacketTunnelAddr::from_socket_addr(connected->peer_addr));
      message.set("tunnel_interface", connected->tunnel_interface.to_text());
    } else if (const auto* failed = std::get_if<Failed>(&change.state)) {
      put_number(message, "failure_reason", failed->reason);
    }
    return Type::StateChanged;
  }
  Type operator()(const StatsReported& report) {
    put_document(message, "stats", report.stats);
    return Type::StatsReported;
  }
  Type operator()(const SourceAddressChanged& change) {
    put_address(message, "source_ip", PacketTunnelAddr::from_ip(change.source_ip));
    return Type::SourceAddressChanged;
  }
  Type operator()(const ConnectionIdChanged& change) {
    put_document(message, "connection_id", change.connection_id);
    return Type::ConnectionIdChanged;
  }
  Type operator()(const ConnectionStatusChanged& change) {
    put_document(message, "connection_status", change.connection_status);
    return Type::ConnectionStatusChanged;
  }

  xpc::Dictionary& message;
};

std::optional<ProviderState> read_connected(const xpc::Dictionary& message) {
  auto via = number_at<TunnelSocketProtocol>(message, "winner");
  auto source = address_at(message, "source_ip");
  auto peer = address_at(message, "peer_addr");
  const auto* name = message.get<std::string>("tunnel_interface");
  if (!via || !source || !peer || !name) return std::nullopt;
  // from_text refuses a name with a NUL in it, so the text is cut at the first one: "utun4"
  // followed by a NUL passes as "utun4". Without a NUL, find returns npos and substr keeps the
  // whole text.
  auto interface = PacketTunnelInterface::from_text(name->substr(0, name->find('\0')));
  // from_text does not check the encoding. A name that is not UTF-8 gets through it and shows up
  // here as an empty as_str.
  if (!interface || interface->as_str().empty()) return std::nullopt;
  return Connected{*via, source->ip(), peer->to_socket_addr(), *interface};
}

std::optional<ProviderState> read_state(const xpc::Dictionary& message) {
  auto state = number_at<PacketTunnelState>(message, "state");
  if (!state) return std::nullopt;
  switch (*state) {
    case PacketTunnelState::Disconnected:
      return Disconnected{};
    case PacketTunnelState::Connected:
      return read_connected(message);
    case PacketTunnelState::Connecting:
      return Connecting{};
    case PacketTunnelState::PublishingDns:
      return PublishingDns{};
    case PacketTunnelState::Failed:
      // A failure is complete only with its reason, which is read after the switch.
      break;
  }
  auto reason = number_at<PacketTunnelFailureReason>(message, "failure_reason");
  if (!reason) return std::nullopt;
  return Failed{*reason};
}

// For reports whose only content is one document. The text is copied into the Carrier, so the
// report does not depend on the message staying alive.
template <class Carrier>
std::optional<Report::Kind> read_document(const xpc::Dictionary& message, std::string_view key) {
  auto document = document_at(message, key);
  if (!document) return std::nullopt;
  return Carrier{std::string(*document)};
}

std::optional<Report::Kind> read_kind(const xpc::Dictionary& message) {
  switch (number_at<Type>(message, "type").value_or(Type{})) {
    case Type::StateChanged:
      if (auto state = read_state(message)) return StateChanged{*state};
      return std::nullopt;
    case Type::SourceAddressChanged:
      if (auto source = address_at(message, "source_ip")) return SourceAddressChanged{source->ip()};
      return std::nullopt;
    case Type::StatsReported:
      return read_document<StatsReported>(message, "stats");
    case Type::ConnectionIdChanged:
      return read_document<ConnectionIdChanged>(message, "connection_id");
    case Type::ConnectionStatusChanged:
      return read_document<ConnectionStatusChanged>(message, "connection_status");
    default:
      return std::nullopt;
  }
}

}  // namespace

// Disconnected is what remains after the other checks. A new alternative of ProviderState needs a
// line of its own here, or it would be sent as Disconnected.
PacketTunnelState state_of(const ProviderState& state) {
  if (std::holds_alternative<Connecting>(state)) return PacketTunnelState::Connecting;
  if (std::holds_alternative<Connected>(state)) return PacketTunnelState::Connected;
  if (std::holds_alternative<Failed>(state)) return PacketTunnelState::Failed;
  if (std::holds_alternative<PublishingDns>(state)) return PacketTunnelState::PublishingDns;
  return PacketTunnelState::Disconnected;
}

xpc::Dictionary encode_report(const Report& report) {
  xpc::Dictionary message;
  put_cycle(message, report.cycle);
  // The visitor holds a reference to the message, so visiting the kind fills in its contents
  // before the returned type is stored.
  put_number(message, "type", std::visit(ReportWriter{message}, report.kind));
  return message;
}

std::optional<Report> decode_report(const xpc::Dictionary& message) {
  auto cycle = cycle_of(message);
  auto kind = read_kind(message);
  if (!cycle || !kind) return std::nullopt;
  return Report{*cycle, std::move(*kind)};
}

}  // namespace extension_channel
