#include "dex_commands/speed_test_parameters.h"

#include <gtest/gtest.h>

#include "dex_commands/pcap_options.h"
#include "record/outcome.h"
#include "settings/speed_test_settings.h"

namespace dex_commands {
namespace {

using namespace std::chrono_literals;

std::string arguments(const settings::SpeedTestServersSettings& servers,
                      std::optional<std::string_view> credential, bool single_connection) {
  std::optional<secret::Text> secret;
  if (credential) secret.emplace(*credential);
  auto parameters = SpeedTestVaylDexParameters::create(servers, secret, single_connection);
  if (!parameters) return std::string(to_text(parameters.error()));
  EXPECT_FALSE(to_debug(*parameters).contains("pass")) << to_debug(*parameters);
  parameters->latency_probe_timeout = 2'500'999us;
  std::string line;
  for (const std::string& argument : parameters->get_vayl_dex_arguments()) line += argument + ' ';
  return line;
}

TEST(SpeedTestVaylDexParameters, BecomeACommandLine) {
  settings::SpeedTestServersSettings servers{.throughput_base_url = "https://speed.example",
                                             .turn_server_host_with_port = "turn.example:3478"};
  const std::string common =
      "speed-test -b https://speed.example -t turn.example:3478 --latency-probe-timeout-ms 2500 ";
  EXPECT_EQ(arguments(servers, {}, true), "TURN credential settings or value is required");
  EXPECT_EQ(arguments(servers, "user:pass", false), common + "-c - ");
  servers.turn_cred_request_url = "https://turn.example/c";
  EXPECT_EQ(arguments(servers, {}, true),
            common + "-u https://turn.example/c --single-connection ");
  for (std::string_view text : {"", "user", ":pass", "user:", "user:pa:ss", ":"}) {
    EXPECT_EQ(arguments(servers, text, true), "TURN credential requires user:pass format") << text;
  }
  EXPECT_EQ(arguments({.throughput_base_url = "a"}, {}, true), "TURN server setting required");
  EXPECT_EQ(arguments({}, {}, true), "Valid throughput base URL setting required");
}

TEST(ShortLivedTurnCredentials, HideThePasswordAlone) {
  auto credentials =
      record::from_json<ShortLivedTurnCredentials>(R"({"username":"user","credential":"pass"})");
  ASSERT_TRUE(credentials);
  EXPECT_EQ(credentials->get_creds_for_vayl_dex_cli().reveal(), "user:pass");
  EXPECT_EQ(to_debug(*credentials),
            R"(ShortLivedTurnCredentials { username: "user", credential: REDACTED })");
}

TEST(DexInterface, IsNamedByItsText) {
  EXPECT_EQ(to_debug(DexInterface::from("tunnel")), "Tunnel");
  EXPECT_EQ(to_debug(DexInterface::from("Default")), R"(Named("Default"))");
  EXPECT_EQ(DexInterface::from("_default").name(), "default");
  EXPECT_EQ(DexInterface::from("_tun").name(), "tunnel");
  EXPECT_EQ(DexInterface::from("all").name(), "all");
  EXPECT_NE(DexInterface::from("all"), DexInterface(AllInterfaces()));
  EXPECT_EQ(DexInterface(AllInterfaces()).name(), "all");
  for (std::string_view text : {R"("Tunnel")", R"({"Named":"en0"})"}) {
    EXPECT_EQ(record::rewritten<InterfaceDescriptor>(text), text);
  }
}

TEST(PcapOptions, CaptureTheTwoMainInterfaces) {
  EXPECT_EQ(record::to_json(PcapOptions()),
            R"({"interfaces":[{"InterfaceName":"_default"},{"InterfaceName":"_tun"}],)"
            R"("packet_size":160,"size_limit_mb":5,"time_limit":{"secs":300,"nanos":0}})");
  EXPECT_EQ(DexCommandInterfaceArg(InterfaceIndex{7}).to_arg_value(), "7");
  EXPECT_EQ(DexCommandInterfaceArg(AllInterfaces()).to_arg_value(), std::nullopt);
}

}  // namespace
}  // namespace dex_commands
