/*
 * Checks how received numbers, address bytes and interface names become typed values, and what a
 * provider state looks like in the log. Malformed input has to come back as an empty optional, so
 * most cases pair a value just inside a limit with one just outside it.
 */
#include <gtest/gtest.h>

#include "packet_tunnel_types/provider_state.h"

namespace packet_tunnel_types {
namespace {

// Tries a whole range and its edges. For 1 to 14, the refused numbers are 0, 15 and 4294967297;
// the last has the same low 32 bits as 1, so a conversion that narrowed before checking would take
// it.
template <class T>
void expect_numbers(std::int64_t first, std::int64_t last) {
  for (std::int64_t number : {first - 1, last + 1, first + (std::int64_t{1} << 32)}) {
    EXPECT_EQ(from_wire<T>(number), std::nullopt) << number;
  }
  for (std::int64_t number = first; number <= last; ++number) {
    EXPECT_EQ(from_wire<T>(number), static_cast<T>(number));
  }
}

TEST(FromWire, TakesTheNumbersOfEachEnumeration) {
  expect_numbers<PacketTunnelMessageType>(1, 14);
  expect_numbers<PacketTunnelState>(0, 4);
  expect_numbers<TunnelSocketProtocol>(1, 2);
  expect_numbers<PacketTunnelFailureReason>(1, 6);
  expect_numbers<StatsCadence>(0, 1);
  expect_numbers<DataPlaneRelease>(1, 2);
  expect_numbers<NetworkSettingsRelease>(1, 3);
  expect_numbers<StartAttemptOutcome>(1, 3);
  EXPECT_EQ(from_wire<StartAttemptOutcome>(1), StartAttemptOutcome::Started);

  // 3 is a NetworkSettingsRelease but not a DataPlaneRelease, so this also fails if the two
  // arguments are mixed up.
  EXPECT_EQ(TeardownReport::from_wire(2, 3), std::nullopt);
  EXPECT_EQ(TeardownReport::from_wire(2, 2),
            (TeardownReport{.network_settings = NetworkSettingsRelease::Rejected,
                            .data_plane = DataPlaneRelease::Unconfirmed}));
}

TEST(PacketTunnelAddr, KeepsAddressAndPort) {
  // Read as family 4, only the first four bytes count and the final 9 is ignored; read as family
  // 6, all sixteen do, giving c000:201::9.
  std::vector<std::uint8_t> bytes = {192, 0, 2, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9};
  auto address = PacketTunnelAddr::from_wire_parts(4, bytes, 443);
  ASSERT_TRUE(address);
  EXPECT_EQ(address->to_socket_addr().to_text(), "192.0.2.1:443");
  EXPECT_EQ(PacketTunnelAddr::from_wire_parts(6, bytes, 443)->ip().to_text(), "c000:201::9");
  // An IPv4 address still has to come in a full sixteen-byte field. Family 5 does not exist, and
  // 65536 is one more than a port can hold.
  EXPECT_FALSE(PacketTunnelAddr::from_wire_parts(4, std::span(bytes).first(4), 443));
  EXPECT_FALSE(PacketTunnelAddr::from_wire_parts(5, bytes, 443));
  EXPECT_FALSE(PacketTunnelAddr::from_wire_parts(6, bytes, 65536));
  for (std::string_view text : {"192.0.2.1:443", "[2001:db8::1]:65535"}) {
    auto socket_address = *ip::SocketAddress::from_text(text);
    EXPECT_EQ(PacketTunnelAddr::from_socket_addr(socket_address).to_socket_addr(), socket_address);
  }
}

TEST(PacketTunnelInterface, HoldsAShortName) {
  EXPECT_EQ(PacketTunnelInterface::from_text("utun4")->as_str(), "utun4");
  EXPECT_TRUE(PacketTunnelInterface::from_text("utun45678901234"));
  // Fifteen characters fit and sixteen do not. The explicit length 3 keeps the zero byte inside
  // the name, where a plain literal would end at it.
  for (std::string_view name :
       {std::string_view(), std::string_view("utun456789012345"), std::string_view("u\0n", 3)}) {
    EXPECT_FALSE(PacketTunnelInterface::from_text(name)) << name;
  }
  // With no zero byte to stop at, as_str() has to end at the sixteenth byte.
  PacketTunnelInterface full;
  full.bytes.fill('u');
  EXPECT_EQ(full.as_str().size(), 16u);
  // The byte 0xff is never valid UTF-8: the name is accepted, but its text is empty.
  EXPECT_EQ(PacketTunnelInterface::from_text("\xff")->as_str(), "");
}

TEST(ProviderState, IsLoggedWithWhatAccompaniesIt) {
  // The transport is left unset here, so the expected "via: Udp" comes from the field's default.
  EXPECT_EQ(to_debug(ProviderState(
                Connected{.source_ip = {192, 0, 2, 1},
                          .peer_addr = {.address = {198, 51, 100, 1}, .port = 443},
                          .tunnel_interface = *PacketTunnelInterface::from_text("utun4")})),
            "Connected { via: Udp, source_ip: 192.0.2.1, peer_addr: 198.51.100.1:443, "
            "tunnel_interface: utun4 }");
  EXPECT_EQ(to_debug(ProviderState(Failed{.reason = PacketTunnelFailureReason::VnetRejected})),
            "Failed { reason: VnetRejected }");
}

}  // namespace
}  // namespace packet_tunnel_types
