// Connecting, in which mode and whereto, and how it goes.

#include "daemon_status/daemon_status.h"
#include "settings/global_configuration.h"
#include "vayl_cli/commands.h"
#include "vayl_cli/connection_output.h"
#include "vayl_ipc/answers.h"

namespace vayl_cli {
namespace {

// The daemon is asked for the format that is wanted, rather than one answer being turned into the
// other. The JSON answer goes through json_data, so one that does not parse ends the command with
// an error, while the text is shown as it is.
Task<CliResult> show_statistics(Run* run) {
  using enum vayl_ipc::OutputFormat;
  if (run->options.json) return run->ask(request::GetStats{Json}, json_data);
  return run->ask(request::GetStats{Text}, CliOutput::plain);
}

// Neither option is required, so the query may go out without a filter or a grouping.
Command enhanced_statistics_command() {
  const Parameter<std::string> metric({.long_name = "metric",
                                       .short_name = 'm',
                                       .value_name = "METRIC",
                                       .help = "Filter metrics by name (fuzzy match)"});
  const Parameter<std::string> group_by(
      {.long_name = "group-by",
       .short_name = 'g',
       .value_name = "GROUP_BY",
       .help = "Group statistics by specified labels (comma-separated)",
       .repeats = true,
       .splits_at_commas = true});
  // The action captures both parameters by value: they are locals here, and it looks up their
  // values by them long after this function has returned.
  return command("enhanced", "Display enhanced histogram statistics with full distribution data",
                 {metric, group_by}, [=](Run* run) {
                   vayl_ipc::EnhancedStatsQuery query{.metric = run->given.optional(metric)};
                   // Without the option the field keeps its default, so no grouping is set in the
                   // query.
                   if (run->given.has(group_by)) query.group_by = run->given.all(group_by);
                   return run->ask(request::GetEnhancedStats{query}, CliOutput::plain);
                 });
}

// On a device that is not registered, the daemon keeps the order until that joins an organization.
Task<CliResult> connect(Run* run) {
  // The order is sent in either case. The registration decides only what is printed once it has
  // been accepted, so that the user learns why no connection follows.
  return run->order(
      request::SetAlwaysOn{true},
      run->is_registered == false
          ? CliOutput::keyed(
                "status",
                "The registration is missing. Run \"vayl-cli registration new\" first, "
                "and then connect again.")
          : CliOutput::success());
}

// The confirmation is worked out before the order is sent, from the configuration that the Run
// already holds. Without one it is plain success, since the tunnel protocol is then unknown.
// Switching to "proxy" over WireGuard with no organization gives both the warning and the hint on
// how to change the protocol.
Task<CliResult> set_mode(Run* run, vayl_ipc::OperationMode mode) {
  const bool is_proxy = mode == vayl_ipc::OperationMode::VaylProxy;
  CliOutput done = CliOutput::success();
  // A configuration without an organization counts as a consumer's.
  if (const auto& config = run->config)
    done = confirmation_for(is_proxy, (*config)->vayl_tunnel_protocol, !(*config)->organization);
  return run->order(request::SetMode{mode}, std::move(done));
}

}  // namespace

// The function `connect` already has the shape of an action and is passed as it is; it can't be
// made with orders, because its confirmation depends on the registration.
Command connect_command() {
  return command("connect", "Maintain a connection whenever possible", connect);
}

// The same request as for connecting, with the opposite value.
Command disconnect_command() {
  return command("disconnect", "Disconnect the client", orders(request::SetAlwaysOn{false}));
}

Command status_command() {
  return command("status", "Return the current connection status",
                 shows(request::GetDaemonStatus{}, status_output));
}

Command mode_command() {
  using enum vayl_ipc::OperationMode;
  // The first item of each entry is the word to type and the second is what set_mode receives, so
  // set_mode has no text to compare. Changing a word breaks the scripts that use it; changing its
  // help does not.
  const auto mode = one_of<vayl_ipc::OperationMode>(
      "MODE", {{"vayl", Vayl, "Establish a tunnel and use normal UDP DNS proxying"},
               {"doh", DnsOverHttps, "Do not establish a tunnel. Only proxy DNS over DoH"},
               {"vayl+doh", VaylWithDnsOverHttps, "Establish a tunnel and use DoH for DNS"},
               {"dot", DnsOverTls, "Do not establish a tunnel. Only proxy DNS over DoT"},
               {"vayl+dot", VaylWithDnsOverTls, "Establish a tunnel and use DoT for DNS"},
               {"proxy", VaylProxy, "Establish a tunnel for use in a SOCKS5 proxy"},
               {"tunnel_only", TunnelOnly, "Establish a tunnel and do not proxy DNS"}});
  return command("mode", "Set the client's general operating mode", mode, set_mode);
}

// On port 0 the proxy would listen wherever the system likes, and nobody would find it.
command_line::Read<std::uint16_t> read_port(std::string_view word) {
  // The upper bound is the largest value that 16 bits hold, so the cast below keeps the number
  // whole: 65535 stays 65535, where 65536 would have become 0.
  auto port = command_line::read_number(word, 1, 65535);
  if (!port) return std::unexpected(port.error());
  return static_cast<std::uint16_t>(*port);
}

Command proxy_command() {
  // With read_port as its reader, the parameter applies the range while the word is read, and the
  // request gets a finished number.
  const Parameter<std::uint16_t> port({.value_name = "PORT", .required = true}, read_port);
  return group("proxy", "Configure proxy mode settings",
               {command("port", "Override the listening port for proxy mode (127.0.0.1:{port})",
                        port, sends<request::SetVaylProxyPort>)});
}

// The groups nest, so the full form is "api endpoint set ADDRESS" or "api endpoint reset". Setting
// and resetting are two different requests here, unlike for the environment below.
Command api_command() {
  return group("api", "Allow overriding Quorvane API address",
               {group("endpoint", "Set an override endpoint for the VAYL API",
                      set_or_reset_address(sends<request::SetVaylOverrideIp>,
                                           orders(request::ClearVaylOverrideIp{})))});
}

// Both subcommands send SetComplianceEnvironment. Resetting sends it with no value, which is not
// the same as setting "Normal": that is an override too.
Command environment_command() {
  using enum settings::ComplianceEnvironment;
  const auto environment = one_of<settings::ComplianceEnvironment>(
      "ENVIRONMENT",
      {{"Normal", Normal, "Use the normal environment for API and Tunnel communications"},
       {"FedRAMP-High", FedrampHigh,
        "Use the FedRAMP High environment for API and Tunnel communications"}});
  return group("environment", "Configure the VAYL Client's compliance environment",
               {command("set",
                        "Set the client's compliance environment. If that changes, the "
                        "registration is deleted, which ends the protection",
                        environment, sends<request::SetComplianceEnvironment>),
                command("reset",
                        "Reset the client's compliance environment override. If the environment "
                        "changes, the registration is deleted, which ends the protection",
                        orders(request::SetComplianceEnvironment{std::nullopt}))});
}

Command global_acceleration_command() {
  using enum settings::GlobalAccelerationOverride;
  using Override = request::SetGlobalAccelerationOverride;
  // The three overrides are one request with different values, and "clear" sends it empty. A new
  // override needs a value in the enum and an entry here.
  return group(
      "global-acceleration", "View or configure Global Acceleration (Tessaline) status",
      {command("status", "View the status of Global Acceleration",
               shows(request::GetGlobalAccelerationStatus{}, global_acceleration_output)),
       group(
           "override", "Override the connection endpoint",
           {command("anycast", "Force a connection to the nearest Quorvane ingress",
                    orders(Override{Anycast})),
            command("global-acceleration",
                    "Force a connection to the configured Global Acceleration (Tessaline) ingress",
                    orders(Override{GlobalAcceleration})),
            command("clear", "Inherit the automatically detected Global Acceleration status",
                    orders(Override{std::nullopt}))})});
}

// "stats" alone runs show_statistics, while "stats enhanced" runs the action of the subcommand,
// which has options of its own.
Command stats_command() {
  return group("stats", "Display statistics for Quorvane VAYL", show_statistics,
               {enhanced_statistics_command()});
}

}  // namespace vayl_cli
