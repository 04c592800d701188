#include "dex_commands/speed_test_parameters.h"

#include <algorithm>

#include "dynamic_timeouts/dynamic_timeouts.h"
#include "record/describe.h"
#include "settings/speed_test_settings.h"

namespace dex_commands {

std::string_view to_text(SpeedTestFault fault) {
  switch (fault) {
    case SpeedTestFault::no_throughput_url:
      return "Valid throughput base URL setting required";
    case SpeedTestFault::no_turn_server:
      return "TURN server setting required";
    case SpeedTestFault::malformed_turn_credentials:
      return "TURN credential requires user:pass format";
    case SpeedTestFault::no_turn_credentials:
      return "TURN credential settings or value is required";
  }
  return "";
}

DESCRIBE_RECORD(ShortLivedTurnCredentials) {
  record.field("username", username);
  record.field("credential", credential);
}

secret::Text ShortLivedTurnCredentials::get_creds_for_vayl_dex_cli() const {
  const std::string_view password = credential.reveal();
  secret::Bytes text(username.size() + 1 + password.size());
  auto end = std::ranges::copy(username, text.reveal().begin()).out;
  *end = ':';
  std::ranges::copy(password, end + 1);
  return secret::Text(std::move(text));
}

DESCRIBE_UNION(SpeedTestTURNCredParam) {
  choice.variant<TurnCredential>("Credential", &TurnCredential::text).named("Credential");
  choice.variant<TurnRequestUrl>("RequestUrl", &TurnRequestUrl::url).named("RequestUrl");
}

std::expected<ShortLivedTurnCredentials, SpeedTestFault>
SpeedTestTURNCredParam::parse_turn_credentials(std::string_view text) {
  const std::size_t colon = text.find(':');
  if (colon == text.npos || colon == 0 || colon + 1 == text.size() || colon != text.rfind(':')) {
    return std::unexpected(SpeedTestFault::malformed_turn_credentials);
  }
  return ShortLivedTurnCredentials{.username = std::string(text.substr(0, colon)),
                                   .credential = secret::Text(text.substr(colon + 1))};
}

DESCRIBE_RECORD(SpeedTestVaylDexParameters) {
  record.field("turn_credentials", turn_credentials);
  record.field("throughput_base_url", throughput_base_url);
  record.field("turn_server_host_with_port", turn_server_host_with_port);
  record.field("latency_probe_timeout", latency_probe_timeout);
  record.field("single_connection", single_connection);
}

std::expected<SpeedTestVaylDexParameters, SpeedTestFault> SpeedTestVaylDexParameters::create(
    const settings::SpeedTestServersSettings& servers, std::optional<secret::Text> credential,
    bool single_connection) {
  if (servers.throughput_base_url.empty()) {
    return std::unexpected(SpeedTestFault::no_throughput_url);
  }
  if (servers.turn_server_host_with_port.empty()) {
    return std::unexpected(SpeedTestFault::no_turn_server);
  }
  SpeedTestVaylDexParameters parameters{
      .throughput_base_url = servers.throughput_base_url,
      .turn_server_host_with_port = servers.turn_server_host_with_port,
      .single_connection = single_connection};
  if (credential) {
    auto parts = SpeedTestTURNCredParam::parse_turn_credentials(credential->reveal());
    if (!parts) return std::unexpected(parts.error());
    parameters.turn_credentials = TurnCredential{*std::move(credential)};
  } else if (servers.turn_cred_request_url) {
    parameters.turn_credentials = TurnRequestUrl{*servers.turn_cred_request_url};
  } else {
    return std::unexpected(SpeedTestFault::no_turn_credentials);
  }
  parameters.latency_probe_timeout =
      dynamic_timeouts::get(dynamic_timeouts::TimeoutKind::speed_test_latency_probe);
  return parameters;
}

std::vector<std::string> SpeedTestVaylDexParameters::get_vayl_dex_arguments() const {
  auto timeout = std::chrono::duration_cast<std::chrono::milliseconds>(latency_probe_timeout);
  std::vector<std::string> arguments = {"speed-test",
                                        "-b",
                                        throughput_base_url,
                                        "-t",
                                        turn_server_host_with_port,
                                        "--latency-probe-timeout-ms",
                                        std::to_string(timeout.count())};
  if (const auto* request = std::get_if<TurnRequestUrl>(&turn_credentials)) {
    arguments.insert(arguments.end(), {"-u", request->url});
  } else {
    arguments.insert(arguments.end(), {"-c", "-"});
  }
  if (single_connection) arguments.emplace_back("--single-connection");
  return arguments;
}

secret::Text SpeedTestVaylDexParameters::get_vayl_dex_input() const {
  const auto* credential = std::get_if<TurnCredential>(&turn_credentials);
  return credential ? credential->text : secret::Text();
}

}  // namespace dex_commands
