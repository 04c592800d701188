// The settings, the managed configurations that they come from, and the networks that need no
// tunnel.

#include "settings/configuration_with_sources.h"
#include "settings/global_configuration.h"
#include "vayl_cli/commands.h"
#include "vayl_cli/settings_output.h"
#include "vayl_ipc/answers.h"

namespace vayl_cli {
namespace {

CliOutput mdm_configurations(const vayl_ipc::MdmConfigurations& configurations) {
  std::string text = "MDM Configurations:\n";
  if (configurations.active) text += "  Active: " + *configurations.active + "\n";
  text += "  Available:\n";
  for (const auto& name : configurations.available) text += "    " + name + "\n";
  return {text, wire_form(configurations)};
}

Task<CliResult> show_trusted_ssids(Run* run) {
  if (!run->config) return fails_with(run->config.error());
  const auto& names = (*run->config)->disable_for_networks;
  std::string text = "Trusted SSIDs:";
  // The newline goes before each name, so the text does not end with one: for the networks a and b
  // it is the heading, then a and b on lines of their own.
  for (const auto& name : names) text += "\n" + name;
  return ends_with(CliOutput{text, json_of(names)});
}

// R is the request that a valid name goes into: SetTrustedSSID to add, ClearTrustedSSID to remove.
// A name that TrustedSSID::of refuses ends the command as invalid input before anything is sent.
template <class R>
Task<CliResult> sends_ssid(Run* run, std::string name) {
  auto ssid = settings::TrustedSSID::of(name);
  if (!ssid) return fails_with(CliError::invalid_input(ssid.error()));
  return run->order(R{*ssid});
}

// Sends nothing: the trusted networks stay as they are, and the command ends as an error whose
// text names the alternatives.
Task<CliResult> reset_trusted_ssids(Run*) {
  return fails_with(CliError::not_yet_implemented(
      R"(Run "trusted ssid remove" for each SSID. "settings reset" clears them all, but it also )"
      "deletes the registration."));
}

// Uses the client directly instead of Run::order, which would turn a failure into CliError::ipc
// before its status could be examined.
Task<CliResult> refresh_policy(Run* run) {
  auto refreshed = co_await run->client.send(request::RefreshMdm{});
  if (refreshed) co_return CliOutput::success();
  // The pointer is null for an error without a status; that case, like statuses other than
  // OtherError, falls through to the general error below.
  const vayl_ipc::IpcStatus* status = refreshed.error().status();
  if (status && *status == vayl_ipc::IpcStatus::OtherError)
    co_return std::unexpected(CliError::unusable_policy());
  co_return std::unexpected(CliError::ipc(refreshed.error()));
}

}  // namespace

Command settings_command() {
  // One action serves both the group itself and its "list" command, so the two cannot drift apart.
  const Action list = shows(request::GetSettingsAndSources{}, settings_output);
  auto support_url = [](const std::string& url) { return CliOutput::keyed("url", url); };
  // The text is the bare word, such as true, while scripts get the object {"allowed":true}.
  auto mode_switch = [](bool allowed) {
    return CliOutput{allowed ? "true" : "false", json::Object{{"allowed", allowed}}};
  };
  return group(
      "settings", "Show or alter general application settings", list,
      {command("list", "Retrieve the current application settings", list),
       command("reset",
               "Restore settings to default and delete the registration, which ends the protection",
               orders(request::ResetSettings{})),
       command("support-url", "Get the support url for the current Guild organization",
               shows(request::GetSupportUrl{}, support_url)),
       command("mode-switch-allowed",
               "Outputs true if Guild users should be able to change connection mode, or false if "
               "not",
               shows(request::GetAllowModeSwitch{}, mode_switch))});
}

Command mdm_command() {
  // The name goes to the daemon as given and is not compared here with those that get-configs
  // lists. An error in the response becomes the command's result through Run::order.
  auto apply = [](Run* run, std::string name) {
    return run->order(request::SetMDMConfiguration{settings::NamedConfig{name}});
  };
  return group(
      "mdm", "MDM configs",
      {command("get-configs", "Show information about current MDM configurations",
               shows(request::GetMDMConfigurations{}, mdm_configurations)),
       command("set-config", "Apply config from configs found in MDM file", positional("CONFIG"),
               apply),
       command("refresh", "Immediately refresh MDM configuration from the local policy file",
               refresh_policy)});
}

// The handlers for ssid stand in the order that the helper's name gives: list, add, remove, reset.
// Add and remove have the same signature, so swapping them would still compile and would reverse
// what the two commands do.
Command trusted_command() {
  return group(
      "trusted",
      "Configure trusted networks where the client will be automatically disabled (Consumer only)",
      {group("ssid",
             "Configure trusted Wi-Fi networks for which the client will be automatically "
             "disconnected (Consumer only)",
             list_add_remove_reset(show_trusted_ssids, sends_ssid<request::SetTrustedSSID>,
                                   sends_ssid<request::ClearTrustedSSID>, reset_trusted_ssids)),
       command("ethernet", "Automatically disconnect on all ethernet networks (Consumer only)",
               enable_or_disable(), sends<request::SetDisableEthernet>),
       command("wifi", "Automatically disconnect on all Wi-Fi networks (Consumer only)",
               enable_or_disable(), sends<request::SetDisableWiFi>)});
}

}  // namespace vayl_cli
