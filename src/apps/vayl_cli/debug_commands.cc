#include "async/blocking.h"
#include "device_posture/report.h"
#include "network_info/network_info.h"
#include "network_info/tunnel_interface.h"
#include "paths/paths.h"
#include "vayl_cli/capture_commands.h"
#include "vayl_cli/connection_output.h"
#include "vayl_cli/sign_in.h"
#include "vayl_db/dump.h"

namespace vayl_cli {
namespace {

Command access_reauth_command() {
  const Argument entra = flag(
      {.long_name = "entra",
       .help = "Request an Entra token silently through the desktop GUI, using the registration's "
               "Entra application. Requires the device credential authentication policy"});
  auto issued = [](const uuid::Uuid& id) {
    return CliOutput{"SSO token request issued: " + id.to_text(),
                     json::Object{{"id", json_of(id)}}};
  };
  return command("access-reauth", "Force refresh authentication with Quorvane Access", {entra},
                 [=](Run* run) {
                   return run->given.has(entra) ? run->ask(request::DebugRequestSsoToken{}, issued)
                                                : reauthenticate(run);
                 });
}

CliOutput alternate_network(const std::string& name) {
  if (name.empty()) return {"<None>", json::Object{{"network", nullptr}}};
  return CliOutput::keyed("network", name);
}

Task<CliResult> show_network(Run* run) {
  auto tunnel = co_await async::blocking([] { return network_info::VaylTunnelInterface::find(); });
  auto show = [tunnel](const std::string& answer) -> CliResult {
    auto network = record::from_json<network_info::NetworkInfo>(answer);
    if (!network) return std::unexpected(CliError::invalid_json_output(network.error()));
    return network_output(*network, tunnel);
  };
  co_return co_await run->ask(request::GetNetworkInfo{}, show);
}

CliResult posture_output(const std::string& answer) {
  auto report = device_posture::read_report(answer.empty() ? "[]" : answer);
  if (!report) return std::unexpected(CliError::invalid_json_output(report.error()));
  std::string text;
  for (const auto& result : *report) text += result.to_text() + '\n';
  return CliOutput{text, json_of(*report, wire_form<device_posture::ReportablePostureResult>)};
}

Command posture_command() {
  const Argument at_once =
      flag({.long_name = "run",
            .short_name = 'r',
            .help = "Run posture checks immediately instead of showing cached results"});
  auto show = [=](Run* run) {
    constexpr auto format = vayl_ipc::DevicePostureOutputFormat::Json;
    return run->given.has(at_once) ? run->ask(request::RunDevicePosture{format}, posture_output)
                                   : run->ask(request::GetDevicePosture{format}, posture_output);
  };
  return command("posture", "Display the most recent device posture information", {at_once}, show);
}

Task<CliResult> print_database(Run*) {
  auto dump = co_await async::blocking([] { return vayl_db::dump(paths::vayl_db_path()); });
  if (!dump) co_return std::unexpected(CliError::failed_to_read_vayl_db(dump.error().to_text()));
  co_return CliOutput::plain(*dump);
}

Command high_timeouts_command() {
  using request::SetHighTimeouts;
  return explained(
      group("high-timeouts", "Enable, disable, or reset high (relaxed) connection timeouts",
            {command("enable", "Enable high (relaxed) connection timeouts",
                     orders(SetHighTimeouts{true})),
             command("disable", "Disable high (relaxed) connection timeouts",
                     orders(SetHighTimeouts{false})),
             command("reset", "Reset to use the default timeout profile",
                     orders(SetHighTimeouts{std::nullopt}))}),
      "Enable, disable, or reset high (relaxed) connection timeouts.\n\n"
      "When enabled, all connection-related timeouts are increased to accommodate high-latency or "
      "high-loss networks. Reset clears the user override.");
}

Command power_state_command() {
  using machine::PowerStatus;
  const Parameter<PowerStatus> state(
      {.value_name = "STATE", .help = "Power state to inject. Omit to query current state"},
      {{"sleep", PowerStatus::Suspend, "Maps to `PowerStatus::Suspend`"},
       {"wake", PowerStatus::Wakeup, "Maps to `PowerStatus::Wakeup`"}});
  auto query_or_inject = [=](Run* run) {
    if (auto event = run->given.optional(state))
      return run->order(request::InjectPowerEvent{*event});
    return run->ask(request::GetPowerState{}, [](machine::WakeState current) {
      return CliOutput{std::string(record::display_of(current)),
                       json::Object{{"state", json_of(current)}}};
    });
  };
  return explained(
      command("power-state", "Query or inject the daemon's power state", {state}, query_or_inject),
      "Query or inject the daemon's power state\n\n"
      "With no argument, prints the daemon's last-observed wake state. With `sleep` or `wake`, "
      "publishes a synthetic power event directly onto the daemon's actor bus");
}

Task<CliResult> set_connectivity_checks(Run* run, bool enabled) {
  return run->order(request::SetDisableConnectivityChecks{!enabled});
}

Command frequent_stats_command() {
  return explained(command("frequent-connection-stats",
                           "Enable frequent connection stats for the QUIC connection for 1 hour",
                           orders(request::EnableFrequentConnectionStats{})),
                   "Enable frequent connection stats for the QUIC connection for 1 hour.\n\n"
                   "Can help debug any connection slowness issues");
}

Command renew_certificate_command() {
  return explained(
      command("renew-api-certificate",
              "Renew the mTLS API certificate for the current registration",
              orders(request::RenewApiCertificate{})),
      "Renew the mTLS API certificate for the current registration\n\n"
      "Requires a hardware-backed (Gatefold) registration. The existing hardware-backed key is "
      "reused; the server issues a fresh certificate bound to the same public key.");
}

}  // namespace

Command debug_command() {
  return group(
      "debug", "Debugging commands",
      {
          access_reauth_command(),
          command("alternate-network",
                  "Get the name of the currently detected alternate network, if any",
                  shows(request::GetAlternateNetwork{}, alternate_network)),
          command("connectivity-check", "Enable or disable connectivity checks",
                  enable_or_disable(), set_connectivity_checks),
          command("dex",
                  "Get the most recently uploaded DEX data. Returns the most recent test for each "
                  "dex metric",
                  shows(request::GetDexData{}, json_data)),
          command("network", "Display the current network information", show_network),
          hidden(command("panic", "Force a daemon panic - only works in debug mode",
                         orders(request::ForcePanic{}))),
          posture_command(),
          pcap_command(),
          speed_test_command(),
          hidden(command("task-dump", "Get a dump of the currently running async tasks",
                         shows(request::DumpTaskState{}, CliOutput::plain))),
          qlog_command(),
          hidden(log_filter_command()),
          hidden(command("upload-stats",
                         "A hidden debug command to manually trigger an uploading of the stats",
                         orders(request::UploadStats{}))),
          hidden(command("in-flight-requests",
                         "A hidden debug command to list in-flight API requests",
                         shows(request::InFlightRequests{}, CliOutput::plain))),
          hidden(
              command("print-db",
                      "Print the contents of the shared vayl.db database in human-readable format",
                      print_database)),
          frequent_stats_command(),
          high_timeouts_command(),
          hidden(power_state_command()),
          extra_command(),
          renew_certificate_command(),
      });
}

}  // namespace vayl_cli
