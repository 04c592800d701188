/*
 * Pins down the JSON form of the start document by reading a text and writing it again. The tests
 * derive their input from one complete example by small text replacements, then compare the result
 * with the expected document or look for part of the error message. The connection status gets the
 * same treatment on a smaller scale.
 */
#include "start_document/start_document.h"

#include <gmock/gmock.h>

namespace start_document {
namespace {

using Document = PacketTunnelRegistrationData;

// Keys are in the order in which they are written and there is no spare white space, because the
// output is compared character by character. Multicast and the search interval differ from their
// defaults, so that a lost value would show.
constexpr std::string_view example_document =
    R"({"registration":{"id":["6f1e6c2a-0b7d-4c55-9d53-3a1f0c9e7b21",null],)"
    R"("server_public_key":"c2VydmVy","client_public_key":"cHVibGlj",)"
    R"("client_secret_key":"c2VjcmV0","key_tunnel_type":"masque",)"
    R"("masque_pkix":{"ca_bundle":"PEM","sni":{"tunnel":"t.example","proxy":"p.example"}}},)"
    R"("protocol":"MasqueH3WithH2Fallback","protocol_race_preference":"AsConfigured",)"
    R"("address_family_preference":"PreferIpv4",)"
    R"("endpoints":[{"v4":"192.0.2.40:443","v6":"[2001:db8::40]:443"}],)"
    R"("always_included_ips":["192.0.2.10"],"split_routes":{"exclude":["10.0.0.0/8"]},)"
    R"("dns_servers":["127.0.2.2"],"dns_search_domains":["corp.example"],)"
    R"("local_ipv4":"172.16.0.2","local_ipv6":"2001:db8:2::2","mtu":1280,)"
    R"("doh_resolvers":{"ips":["192.0.2.53"],"hostname":"doh.example"},)"
    R"("enable_doh_mss_clamp":true,"multicast":"allow","post_quantum":"enabled_with_downgrades",)"
    R"("virtual_network":"00000000-0000-4000-8000-000000000001",)"
    R"("enable_pmtud":true,"pmtud_search_interval_secs":7,"qlog_log_until":null,)"
    R"("always_on_qlog_max_mb":2,"connection_id":{"con_id":{"DcidMetadata":{)"
    R"("metadata":{"colo_id":1,"metal_number":2},"source_address":"192.168.1.2:50000"}},)"
    R"("last_edge_con":{"local":"192.168.1.2:50000","peer":"192.0.2.40:443"}},)"
    R"("dynamic_timeouts":{"high_enabled":false,"overrides":{"h2_idle_max":{)"
    R"("default":{"secs":1,"nanos":0},"high":{"secs":2,"nanos":5}}}}})";

// Replaces only the first occurrence. The text sought has to be present: otherwise find() gives
// npos and replace() throws std::out_of_range. Passing an edited text as the document chains two
// edits.
std::string edited(std::string_view from, std::string_view to,
                   std::string_view document = example_document) {
  std::string text(document);
  return text.replace(text.find(from), from.size(), to);
}

// Gives either the rewritten document or the error's text, so one string comparison serves for
// both success and failure. The writer wraps its output as a secret, hence reveal().
std::string written_again(std::string_view text) {
  auto document = record::from_json<Document>(text);
  return document ? std::string(record::to_secret_json(*document).reveal())
                  : document.error().to_text();
}

TEST(StartDocument, IsWrittenAsItIsReadAndLoggedWithoutItsKey) {
  EXPECT_EQ(written_again(example_document), example_document);
  // The text sought is the example's client_secret_key, which the document written just above does
  // contain.
  EXPECT_THAT(to_debug(*record::from_json<Document>(example_document)),
              Not(testing::HasSubstr("c2VjcmV0")));
}

TEST(StartDocument, FillsInWhatMayBeMissing) {
  EXPECT_EQ(written_again(edited(R"("multicast":"allow",)", "")), edited("allow", "drop"));
  // The replacement removes the interval and adds an unknown key in one step: the key is skipped,
  // and the interval becomes 5.
  EXPECT_EQ(written_again(edited(R"("pmtud_search_interval_secs":7)", R"("later":[[]])")),
            edited("secs\":7", "secs\":5"));
  // An unknown key type is not an error but is read as "wireguard". The comparison minds case, so
  // "MASQUE" counts as unknown.
  EXPECT_EQ(written_again(edited(R"("masque")", R"("MASQUE")")),
            edited(R"("masque")", R"("wireguard")"));
  constexpr std::string_view network = R"("00000000-0000-4000-8000-000000000001")";
  // Null is accepted on reading, but the key then disappears from the output.
  EXPECT_THAT(written_again(edited(network, "null")), Not(testing::HasSubstr("virtual_network")));
}

TEST(StartDocument, RefusesOtherForms) {
  // Puts arrays of the given depth under an unknown key. The document's own object is one more
  // level, so 126 arrays make 127 levels and pass, while 127 arrays make 128 and are refused.
  auto nested = [](std::size_t depth) {
    return edited(R"("mtu")",
                  R"("x":)" + std::string(depth, '[') + std::string(depth, ']') + R"(,"mtu")");
  };
  EXPECT_EQ(written_again(nested(126)), example_document);

  constexpr std::string_view routes = R"({"exclude":["10.0.0.0/8"]})";
  // Used alone and with a second key removed. When both are missing, the error names
  // always_on_qlog_max_mb, so the document's own fields are reported before the flattened ones.
  std::string without_pmtud = edited(R"("enable_pmtud":true,)", "");
  // Each text is paired with a part of its expected error. An unknown key is ignored at the top
  // level but refused inside a timeout's duration, as "millis" shows. A default helps only when
  // the key is absent: null is refused for both multicast and the interval. The number 1280.0 is
  // refused although it is whole, because its form is not that of an integer.
  std::pair<std::string, std::string> cases[] = {
      {"[]", "invalid type: sequence, expected struct PacketTunnelRegistrationData"},
      {nested(127), "recursion limit exceeded"},
      {std::string(example_document) + "x", "trailing characters"},
      {without_pmtud, "missing field `enable_pmtud`"},
      {edited(R"("always_on_qlog_max_mb":2,)", "", without_pmtud),
       "missing field `always_on_qlog_max_mb`"},
      {edited(R"("mtu":1280)", R"("mtu":1280,"mtu":1280)"), "duplicate field `mtu`"},
      {edited("1280", "65536"), "invalid value"},
      {edited("1280", "1280.0"), "invalid type"},
      {edited("secs\":7", "secs\":0"), "invalid value"},
      {edited("secs\":7", "secs\":null"), "invalid type"},
      {edited(R"("allow")", "null"), "invalid type"},
      {edited("MasqueH3WithH2Fallback", "wireguard"),
       "unknown variant `wireguard`, expected one of"},
      {edited(routes, R"("include")"), "invalid type: unit variant, expected newtype variant"},
      {edited(routes, R"({"include":[],"exclude":[]})"), " at line 1"},
      {edited("172.16.0.2", "::1"), "invalid IPv4 address syntax"},
      {edited(",null]", "]"), "data did not match any variant of untagged enum RegistrationId"},
      {edited("h2_idle_max", "h4_idle_max"), "unknown variant `h4_idle_max`"},
      {edited(R"("nanos":5)", R"("nanos":5,"millis":3)"), "unknown field `millis`"},
  };
  for (const auto& [text, error] : cases)
    EXPECT_THAT(written_again(text), testing::HasSubstr(error));
}

TEST(ConnectionStatus, IsAStageOrAnEnd) {
  using Status = PacketTunnelConnectionStatus;
  Status connecting = Connecting{daemon_status::SettingRoutes{}};
  EXPECT_EQ(record::from_json<Status>(record::to_json(connecting)), connecting);
  // An extra key, the array form and surrounding blanks are all accepted.
  for (auto text : {R"({"Ended":{"error":"gone","more":1}})", R"( {"Ended":["gone"]} )"})
    EXPECT_EQ(record::from_json<Status>(text), Status(Ended{"gone"})) << text;
  // These fail for a missing error text, in three forms, and for an unknown alternative.
  for (auto text : {R"("Ended")", R"({"Ended":{}})", R"({"Ended":[]})", R"({"Connected":{}})"})
    EXPECT_FALSE(record::from_json<Status>(text)) << text;
}

}  // namespace
}  // namespace start_document
