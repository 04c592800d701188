#include "vayl_cli/program.h"

#include <atomic>

#include "command_line/completions.h"
#include "product/version.h"
#include "registration/registration_info.h"
#include "vayl_cli/commands.h"
#include "vayl_cli/listening.h"

namespace vayl_cli {
namespace {

Command completions_command() {
  using command_line::Shell;
  return command("generate-completions",
                 "Generate completions for a given shell and print to stdout",
                 one_of<Shell>("SHELL", {{"bash", Shell::bash},
                                         {"elvish", Shell::elvish},
                                         {"fish", Shell::fish},
                                         {"powershell", Shell::powershell},
                                         {"zsh", Shell::zsh}}),
                 [](Run* run, Shell shell) {
                   run->console.output(command_line::completions(command_tree(), shell));
                   return ends_with(std::nullopt);
                 });
}

Task<CliResult> result_of(const command_line::Invocation* invocation, terminal::Console console) {
  const auto options = GlobalOptions::of(*invocation);
  auto client = co_await vayl_ipc::AsyncIpcClient::connect();
  if (!client)
    co_return std::unexpected(CliError::failed_to_connect_to_daemon(client.error().to_text()));
  client->set_timeout(options.ipctimeout);

  // Before the first request: a daemon that is lost earlier fails that one, so that nobody waits
  // for an end that has passed.
  const auto end_of_listening = options.listen ? listen(*client, console, options.json) : nullptr;

  auto config = co_await client->send(request::GetAppSettings{});
  if (!config && !config.error().status())
    co_return std::unexpected(CliError::ipc_error(config.error()));
  auto registration = co_await client->send(request::GetRegistrationInfo{});

  using Config = decltype(Run::config);
  Run run{*invocation,
          console,
          options,
          *client,
          config ? Config(*config) : std::unexpected(CliError::ipc(config.error())),
          registration ? std::optional(registration->has_value()) : std::nullopt};
  CliResult result = co_await std::any_cast<const Action&>(invocation->command().action)(&run);
  if (result && end_of_listening) co_await end_of_listening->notified();
  co_return result;
}

}  // namespace

Command command_tree() {
  Command program{.name = "vayl-cli",
                  .about = "CLI to the VAYL service daemon",
                  .arguments = GlobalOptions::arguments(),
                  .version = product::version,
                  .lists_tree = true};
  for (auto make : {api_command,      connect_command,
                    debug_command,    disconnect_command,
                    dns_command,      environment_command,
                    hostname_command, mdm_command,
                    mode_command,     override_command,
                    proxy_command,    registration_command,
                    settings_command, status_command,
                    target_command,   trusted_command,
                    tunnel_command,   uninstall_protection_command,
                    vnet_command,     completions_command,
                    stats_command,    global_acceleration_command,
                    certs_command}) {
    program.subcommands.push_back(make());
  }
  return program;
}

Task<int> carry_out(command_line::Invocation invocation, terminal::Console console) {
  const bool as_json = GlobalOptions::of(invocation).json;
  // Whoever prints it, and on whichever thread: output that is lost is a failure.
  auto is_lost = std::make_shared<std::atomic<bool>>(false);
  console.output = [is_lost, write = console.output](std::string_view text) {
    if (!write(text)) *is_lost = true;
    return !*is_lost;
  };

  const CliResult result = co_await result_of(&invocation, console);
  if (!result) {
    console.error(result.error().output().format(as_json, json::Layout::pretty));
    co_return CliError::exit_status;
  }
  if (*result) console.output((*result)->format(as_json, json::Layout::pretty));
  co_return *is_lost ? CliError::exit_status : 0;
}

}  // namespace vayl_cli
