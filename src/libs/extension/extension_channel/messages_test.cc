/*
 * Pins down the wire form of the messages and what decoding refuses. Expected dictionaries are
 * built by hand from keys and numbers, then compared with what the encoders make; a trip through
 * the decoder and back must give the same dictionary again. Refusals are tested with messages that
 * lack an entry or hold a wrong one. The constants at the top build on one another, so their order
 * of definition matters.
 */
#include "extension_channel/messages.h"

#include <gtest/gtest.h>

namespace extension_channel {
namespace {

using namespace packet_tunnel_types;
using xpc::Data;
using Number = std::int64_t;

// Takes the message by value, so the base stays as it was; an entry whose key it already has
// replaces the old value.
xpc::Dictionary with(std::initializer_list<xpc::Entry> entries, xpc::Dictionary message = {}) {
  for (const auto& [key, value] : entries) message.set(key, value);
  return message;
}

// Sixteen bytes of value 7: the parentheses give count and value, where braces would list two
// bytes. With a wrong length the next line would dereference an empty optional.
const Data cycle_bytes(16, 7);
const ConnectCycleId cycle = *ConnectCycleId::from_bytes(cycle_bytes);
const xpc::Entry of_cycle{"connect_cycle_id", cycle_bytes};
const Data document{'{', '}'};

// An IPv4 address fills the first 4 of 16 bytes and the rest are zeros. The port is unsigned, the
// family signed. Both are parameters so that tests can also make addresses that must be refused.
xpc::Dictionary address(std::uint8_t last, std::uint64_t port, Number family = 4) {
  Data bytes{192, 0, 2, last};
  bytes.resize(16);
  return with({{"addr_family", family}, {"addr_bytes", bytes}, {"addr_port", port}});
}

// A whole report of type 3 with state 1: the expected encoding of the Connected state below, and
// the valid base into which faults are put.
const xpc::Dictionary connected = with({{"type", Number{3}},
                                        of_cycle,
                                        {"state", Number{1}},
                                        {"winner", Number{2}},
                                        {"source_ip", address(1, 0)},
                                        {"peer_addr", address(2, 443)},
                                        {"tunnel_interface", "utun4"}});

TEST(Messages, RequestsHaveTheirKeys) {
  std::pair<Request, xpc::Dictionary> cases[] = {
      {StartPacketTunnel{cycle, secret::Text("{}")},
       with({{"type", Number{1}}, of_cycle, {"registration", document}})},
      {StopPacketTunnel{}, with({{"type", Number{2}}})},
      {SetStatsCadence{StatsCadence::Frequent},
       with({{"type", Number{5}}, {"stats_cadence", Number{1}}})},
      {UpdateNetworkSettings{secret::Text("{}")},
       with({{"type", Number{6}}, {"registration", document}})},
      {SetQlogEnabled{true}, with({{"type", Number{8}}, {"qlog_enabled", true}})},
      {FlushQlog{}, with({{"type", Number{9}}})},
      {ProviderReady{}, with({{"type", Number{10}}})},
      {SetDynamicTimeouts{"{}"}, with({{"type", Number{13}}, {"dynamic_timeouts", document}})},
      {StartDnsOnlySession{cycle, "{}"},
       with({{"type", Number{14}}, of_cycle, {"network_settings", document}})},
  };
  for (const auto& [request, message] : cases) {
    EXPECT_TRUE(encode_request(request) == message) << request.index();
    // Starting from the message checks the decoder too, without comparing the requests themselves.
    EXPECT_TRUE(encode_request(decode_request(message).value()) == message) << request.index();
  }
}

TEST(Messages, SaysWhatIsWrongWithARequest) {
  // Type 3 belongs to a report, not a request. A cycle ID of 15 bytes is one short, an empty
  // document counts as missing, and true is not taken for the number 1.
  std::pair<xpc::Dictionary, std::string> cases[] = {
      {{}, "XPC message missing 'type' field"},
      {connected, "Unhandled XPC message type: 3"},
      {with({{"type", Number{1}}, {"connect_cycle_id", Data(15)}, {"registration", document}}),
       "StartPacketTunnel message missing registration or valid connect-cycle ID"},
      {with({{"type", Number{14}}, of_cycle, {"network_settings", Data()}}),
       "StartDnsOnlySession message has no network settings"},
      {with({{"type", Number{5}}, {"stats_cadence", Number{2}}}),
       "SetStatsCadence message carried unknown cadence 2"},
      {with({{"type", Number{5}}, {"stats_cadence", true}}),
       "SetStatsCadence cadence is not an int64"},
  };
  for (const auto& [message, error] : cases) {
    auto request = decode_request(message);
    // A message that is accepted yields an empty text, which matches none of the expected errors.
    EXPECT_EQ(request ? "" : request.error(), error);
  }
}

TEST(Messages, ReportsHaveTheirKeys) {
  Connected state{TunnelSocketProtocol::Tcp,
                  {192, 0, 2, 1},
                  {.address = {192, 0, 2, 2}, .port = 443},
                  *PacketTunnelInterface::from_text("utun4")};
  std::pair<Report::Kind, xpc::Dictionary> cases[] = {
      {StateChanged{state}, connected},
      {StateChanged{Connecting{}}, with({{"type", Number{3}}, of_cycle, {"state", Number{2}}})},
      {StateChanged{Failed{PacketTunnelFailureReason::VnetRejected}},
       with({{"type", Number{3}}, of_cycle, {"state", Number{3}}, {"failure_reason", Number{6}}})},
      {StatsReported{"{}"}, with({{"type", Number{4}}, of_cycle, {"stats", document}})},
      {SourceAddressChanged{{192, 0, 2, 1}},
       with({{"type", Number{7}}, of_cycle, {"source_ip", address(1, 0)}})},
      {ConnectionIdChanged{"{}"},
       with({{"type", Number{11}}, of_cycle, {"connection_id", document}})},
      {ConnectionStatusChanged{"{}"},
       with({{"type", Number{12}}, of_cycle, {"connection_status", document}})},
  };
  for (const auto& [kind, message] : cases) {
    EXPECT_TRUE(encode_report({cycle, kind}) == message) << kind.index();
    EXPECT_TRUE(encode_report(decode_report(message).value()) == message) << kind.index();
  }
}

TEST(Messages, AReportWithOneFaultIsNone) {
  // Each replaces the entry of the same key in the valid message. Type 13 is a request, and state
  // 3 lacks its failure_reason. Port 65536 is one more than 16 bits hold, a name of 16 characters
  // is too long, and the byte 0xff is not valid UTF-8.
  xpc::Entry faults[] = {{"type", Number{13}},
                         {"connect_cycle_id", Data(15)},
                         {"state", Number{3}},
                         {"state", Number{-1}},
                         {"winner", Number{3}},
                         {"peer_addr", address(2, 443, 5)},
                         {"peer_addr", address(2, 65536)},
                         {"tunnel_interface", std::string(16, 'u')},
                         {"tunnel_interface", "\xff"}};
  for (const auto& fault : faults)
    EXPECT_FALSE(decode_report(with({fault}, connected))) << fault.key;
}

TEST(Messages, RepliesCountOnlyWhenWhole) {
  StartAttempt active{StartAttemptOutcome::AttemptActive, cycle};
  EXPECT_TRUE(encode_reply(active) == with({{"start_outcome", Number{2}}, of_cycle}));
  EXPECT_EQ(decode_start_attempt(encode_reply(active)), active);
  // An active attempt must say which cycle is active.
  EXPECT_FALSE(decode_start_attempt(with({{"start_outcome", Number{2}}})));

  TeardownReport report{NetworkSettingsRelease::TimedOut, DataPlaneRelease::Unconfirmed};
  EXPECT_EQ(decode_teardown(encode_reply(report)), report);
  // One half of a teardown report is not enough.
  EXPECT_FALSE(decode_teardown(with({{"network_settings_release", Number{2}}})));

  // The optional holds false here, which differs from the nullopt below, where the reply is to the
  // other verdict.
  EXPECT_EQ(decode_verdict(Verdict::applied, with({{"applied", false}})), false);
  EXPECT_EQ(decode_verdict(Verdict::applied, encode_reply(Verdict::flushed, true)), std::nullopt);
}

}  // namespace
}  // namespace extension_channel
