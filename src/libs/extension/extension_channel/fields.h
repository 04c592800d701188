// Reading and writing the values in messages of both directions. Internal to this module.

#pragma once

#include "extension_channel/messages.h"
#include "text/bytes.h"

namespace extension_channel {

using Type = packet_tunnel_types::PacketTunnelMessageType;

// The braces refuse to compile an enumeration whose underlying type might not fit an int64.
template <class Enumeration>
void put_number(xpc::Dictionary& message, std::string_view key, Enumeration value) {
  message.set(key, std::int64_t{std::to_underlying(value)});
}

// Gives nothing when there is no int64 under the key, so callers that must name the reason have to
// look for themselves.
template <class Enumeration>
std::optional<Enumeration> number_at(const xpc::Dictionary& message, std::string_view key) {
  const auto* number = message.get<std::int64_t>(key);
  return number ? packet_tunnel_types::from_wire<Enumeration>(*number) : std::nullopt;
}

inline void put_document(xpc::Dictionary& message, std::string_view key, std::string_view text) {
  message.set(key, xpc::Data(text.begin(), text.end()));
}

// The view points into the message's own data, so it must not outlive the message. An empty
// document gives an empty view, not nullopt: whoever needs content must check for it.
inline std::optional<std::string_view> document_at(const xpc::Dictionary& message,
                                                   std::string_view key) {
  const auto* data = message.get<xpc::Data>(key);
  if (!data) return std::nullopt;
  return text::characters_of(std::span(*data));
}

inline void put_cycle(xpc::Dictionary& message, const ConnectCycleId& cycle) {
  message.set("connect_cycle_id", xpc::Data(cycle.as_bytes().begin(), cycle.as_bytes().end()));
}

// Gives nothing for a missing key or for bytes that from_bytes refuses, such as 15 instead of 16.
inline std::optional<ConnectCycleId> cycle_of(const xpc::Dictionary& message) {
  const auto* data = message.get<xpc::Data>("connect_cycle_id");
  return data ? ConnectCycleId::from_bytes(*data) : std::nullopt;
}

}  // namespace extension_channel
