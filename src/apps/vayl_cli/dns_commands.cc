#include "vayl_cli/commands.h"
#include "vayl_cli/connection_output.h"
#include "vayl_ipc/answers.h"

namespace vayl_cli {
namespace {

Command fallback_command() {
  auto list = [](const auto& domains) { return list_output("Fallback domains:", domains); };
  auto add = [](Run* run, std::string domain) {
    return run->order(request::AddFallbackDomain{{domain, "CLI add"}});
  };
  auto remove = [](Run* run, std::string domain) {
    return run->order(request::ClearFallbackDomain{{.value = domain}});
  };
  return group("fallback", "Configure fallback domains",
               list_add_remove_reset(shows(request::GetFallbackDomains{}, list), add, remove,
                                     orders(request::RestoreDefaultFallbackDomains{})));
}

Task<CliResult> set_gateway_id(Run* run, std::string text) {
  auto id = settings::GatewayID::of(text);
  if (!id) return fails_with(CliError::invalid_input(id.error()));
  return run->order(request::SetGatewayId{*id});
}

}  // namespace

Command dns_command() {
  using enum settings::Families;
  return group(
      "dns", "Configure DNS settings",
      {group("endpoint", "Configure a custom DNS Over HTTPS server endpoint",
             set_or_reset_address(sends<request::SetDohEndpoint>,
                                  orders(request::ClearDohEndpoint{}))),
       fallback_command(),
       command(
           "families", "Configure Families Mode settings (Consumer only)",
           one_of<settings::Families>("MODE", {{"full", Full}, {"malware", Malware}, {"off", Off}}),
           sends<request::SetFamiliesMode>),
       group("gateway-id", "Force the app to use the specified Gateway ID for DNS queries",
             {command("set", "Set an override", positional("PARAM"), set_gateway_id),
              command("reset", "Remove any configured override",
                      orders(request::SetGatewayId{settings::GatewayID()}))}),
       command("log", "Enable/Disable DNS logging", enable_or_disable(),
               sends<request::SetEnableDnsLogs>),
       command("stats", "Retrieve DNS stats for the current connection",
               shows(request::GetVaylDnsStats{}, dns_stats_output)),
       command("default-fallbacks", "Display which DNS servers are being used for default fallback",
               shows(request::GetDefaultDnsFallbacks{}, default_fallbacks_output))});
}

}  // namespace vayl_cli
