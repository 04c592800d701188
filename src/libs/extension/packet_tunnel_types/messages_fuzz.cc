// The parts of a message as the other process sends them: a number, bytes, a text.

#include <cstdlib>
#include <cstring>

#include "packet_tunnel_types/provider_state.h"
#include "text/bytes.h"

using namespace packet_tunnel_types;

// Feeds arbitrary input to the decoders and aborts when a decoded value breaks a promise. The
// first 16 bytes become two numbers, and the rest serves as bytes and as text.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  std::array<std::int64_t, 2> numbers{};
  if (size < sizeof numbers) return 0;
  // Copied because the input need not be aligned for an int64.
  std::memcpy(numbers.data(), data, sizeof numbers);
  std::span rest(data + sizeof numbers, size - sizeof numbers);
  std::string_view text = text::characters_of(rest);

  from_wire<PacketTunnelMessageType>(numbers[0]);
  if (auto report = TeardownReport::from_wire(numbers[0], numbers[1])) to_debug(*report);
  if (auto reason = from_wire<PacketTunnelFailureReason>(numbers[0])) {
    to_debug(ProviderState(Failed{.reason = *reason}));
  }
  if (auto address = PacketTunnelAddr::from_wire_parts(numbers[0], rest,
                                                       static_cast<std::uint64_t>(numbers[1]))) {
    auto again = PacketTunnelAddr::from_socket_addr(address->to_socket_addr());
    // Compares socket addresses and not the wire structs, which may differ in the unused bytes
    // after an IPv4 address.
    if (again.to_socket_addr() != address->to_socket_addr()) std::abort();
  }
  if (auto interface = PacketTunnelInterface::from_text(text)) {
    // An empty as_str is allowed, as it marks a name that is not UTF-8.
    if (interface->as_str() != text && !interface->as_str().empty()) std::abort();
  }
  // A UUID is written as 32 hex digits and 4 hyphens.
  if (auto id = ConnectCycleId::from_bytes(rest); id && id->to_text().size() != 36) std::abort();
  return 0;
}
