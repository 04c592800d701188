// Lifting the organisation's policy for a while.

#include <fmt/format.h>

#include "vayl_cli/commands.h"
#include "vayl_ipc/answers.h"

namespace vayl_cli {
namespace {

CliOutput override_status(std::uint64_t seconds) {
  return {seconds != 0 ? fmt::format("Override ends in {} seconds", seconds)
                       : "No override currently set",
          json::Object{{"set", seconds != 0}, {"ends_in_secs", seconds}}};
}

Task<CliResult> unlock(Run* run, std::uint32_t code) {
  return run->ask(request::OverrideCode{secret::Redacted<std::uint32_t>{code}},
                  [](std::uint64_t hours) {
                    return CliOutput{fmt::format("Override successful: {} hours", hours),
                                     json::Object{{"hours", hours}}};
                  });
}

Task<CliResult> generate_code(Run* run, std::uint32_t hours) {
  return run->ask(request::GetOverrideCode{hours}, [](const std::string& code) {
    return CliOutput{"Override code: " + code, json::Object{{"code", code}}};
  });
}

CliOutput local_network_access(std::uint64_t seconds) {
  const bool until_reconnection = seconds == std::numeric_limits<std::uint64_t>::max();
  std::string text = fmt::format("Local Network access ends in {} seconds", seconds);
  if (seconds == 0) text = "No current access to local network";
  if (until_reconnection) text = "Local Network access ends after the next reconnection";
  return {text, json::Object{{"allowed", seconds != 0},
                             {"ends_in_secs", seconds},
                             {"ends_after_reconnection", until_reconnection}}};
}

Command local_network_command() {
  using enum vayl_ipc::LocalNetworkAccessRequest;
  return group(
      "local-network", "Override settings to access the local area network",
      {command("allow", "Allow access to the local network, if permitted by settings",
               orders(request::ModifyLocalNetworkAccess{Allow})),
       command("show", "Return information about any currently applied local network access",
               shows(request::GetSecondsUntilLocalNetworkAccessEnd{}, local_network_access)),
       command("stop", "Stop any current local network access",
               orders(request::ModifyLocalNetworkAccess{StopCurrentAccess}))});
}

CliOutput uninstall_protection_status(const vayl_ipc::UninstallProtectionStatus& status) {
  const auto& grace = status.grace_period_remaining_seconds;
  return {fmt::format("Uninstall protection: {}\n{}", status.enabled ? "enabled" : "disabled",
                      grace ? fmt::format("Grace period remaining: {} seconds", *grace)
                            : "No active uninstall-protection grace period"),
          wire_form(status)};
}

Command unlock_uninstall_command() {
  const Parameter<std::uint32_t> device(
      {.long_name = "device", .value_name = "DEVICE", .help = "Device-level uninstall code"});
  const Parameter<std::string> account(
      {.long_name = "account", .value_name = "ACCOUNT", .help = "Account-level uninstall token"});
  auto present_credential = [=](Run* run) {
    using Unlock = request::UnlockUninstallProtection;
    if (auto code = run->given.optional(device))
      return run->order(Unlock{vayl_ipc::DeviceCode{secret::Redacted<std::uint32_t>{*code}}});
    return run->order(Unlock{vayl_ipc::AccountToken{secret::Text(run->given.one(account))}});
  };
  Command entry = command("unlock", "Temporarily authorize protected operations", {device, account},
                          present_credential);
  entry.alternatives = {.long_names = {device.long_name, account.long_name}, .only_one = true};
  entry.long_about =
      "Temporarily authorize protected operations\n\n"
      "On Windows, if the daemon cannot be reached, the credential is presented directly to the "
      "tamper-protection driver instead. This requires an elevated shell.";
  return entry;
}

}  // namespace

Command override_command() {
  const Parameter<std::uint32_t> code({.value_name = "CODE"});
  // "override CODE" is the older form of "override unlock CODE".
  Command entry = group(
      "override", "Allow temporary overrides of administrative settings",
      [code](Run* run) { return unlock(run, run->given.one(code)); },
      {command("show", "Return information about any currently applied administrative override",
               shows(request::GetOverrideEnd{}, override_status)),
       command("unlock", "Temporarily override policies that require the client to stay enabled",
               positional<std::uint32_t>("CODE"), unlock),
       hidden(command("generate",
                      "Generate admin override code for Guild account (requires admin permissions)",
                      positional<std::uint32_t>("HOURS"), generate_code)),
       local_network_command()});
  entry.arguments = {code};
  entry.needs = command_line::Needs::subcommand_or_argument;
  return entry;
}

Command uninstall_protection_command() {
  return group(
      "uninstall-protection", "Authorize protected uninstall, upgrade, or downgrade operations",
      {command("show", "Return the effective uninstall-protection state",
               shows(request::GetUninstallProtectionStatus{}, uninstall_protection_status)),
       unlock_uninstall_command()});
}

}  // namespace vayl_cli
