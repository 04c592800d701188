#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "record/record.h"
#include "secret/secret.h"

namespace settings {
struct SpeedTestServersSettings;
}

namespace dex_commands {

// Why the tool cannot be started for a speed test.
enum class SpeedTestFault : std::uint8_t {
  no_throughput_url,
  no_turn_server,
  malformed_turn_credentials,
  no_turn_credentials,
};
std::string_view to_text(SpeedTestFault fault);

// Credentials that the device API issues for one test.
struct ShortLivedTurnCredentials {
  std::string username;
  secret::Text credential;
  RECORD(ShortLivedTurnCredentials);

  secret::Text get_creds_for_vayl_dex_cli() const;  // user:password
};

struct TurnCredential {
  secret::Text text;  // user:password
};
struct TurnRequestUrl {
  std::string url;  // where the tool asks for credentials itself
};

struct SpeedTestTURNCredParam : std::variant<TurnCredential, TurnRequestUrl> {
  using variant::variant;
  UNION(SpeedTestTURNCredParam);

  // Takes a text with exactly one colon and something on both sides of it.
  static std::expected<ShortLivedTurnCredentials, SpeedTestFault> parse_turn_credentials(
      std::string_view text);
};

// The checked parameters of one run.
struct SpeedTestVaylDexParameters {
  SpeedTestTURNCredParam turn_credentials;
  std::string throughput_base_url;
  std::string turn_server_host_with_port;
  std::chrono::nanoseconds latency_probe_timeout{};
  bool single_connection = false;
  RECORD(SpeedTestVaylDexParameters);

  // `credential` goes before the URL that the settings name for requesting one.
  static std::expected<SpeedTestVaylDexParameters, SpeedTestFault> create(
      const settings::SpeedTestServersSettings& servers, std::optional<secret::Text> credential,
      bool single_connection);

  std::vector<std::string> get_vayl_dex_arguments() const;
  // What the tool reads from its standard input: the credential, if it does not ask for one itself.
  secret::Text get_vayl_dex_input() const;
};

}  // namespace dex_commands
