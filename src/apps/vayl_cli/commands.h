// The commands. Each is one entry in a *_commands.cc: its name, its help, its arguments and what it
// does.
//
//   command("rotate-keys", "Generate a new key-pair", orders(request::RotateKeys{})),
//   command("stats", "Retrieve the stats", shows(request::GetVaylStats{}, tunnel_stats_output)),
//   command("port", "Override the port", positional<std::uint16_t>("PORT"),
//           sends<request::SetVaylProxyPort>),

#pragma once

#include "vayl_cli/run.h"

namespace vayl_cli {

using command_line::Argument;
using command_line::Command;
using command_line::flag;
using command_line::Parameter;

// ---- The families ----

Command api_command();  // connection_commands.cc
Command connect_command();
Command disconnect_command();
Command environment_command();
Command global_acceleration_command();
Command mode_command();
Command proxy_command();
Command stats_command();
Command status_command();

Command override_command();  // override_commands.cc
Command uninstall_protection_command();

Command certs_command();  // registration_commands.cc
Command registration_command();
Command vnet_command();

Command mdm_command();  // settings_commands.cc
Command settings_command();
Command trusted_command();

Command debug_command();
Command dns_command();
Command hostname_command();
Command target_command();
Command tunnel_command();

// ---- What a command does ----

using Action = std::function<Task<CliResult>(Run*)>;

Action orders_any(vayl_ipc::IpcRequest request);
template <vayl_ipc::Request R>
  requires std::is_void_v<typename R::Answer>
Action orders(R request) {
  return orders_any(std::move(request));
}

template <vayl_ipc::Request R, class Show>
Action shows(R request, Show show) {
  return [=](Run* run) { return run->ask(request, show); };
}

// Orders an R that carries the command's argument.
template <vayl_ipc::Request R>
Task<CliResult> sends(Run* run, decltype(R::value) value) {
  return run->order(R(std::move(value)));
}

// ---- Its entry ----

Command command(std::string_view name, std::string_view about, Action action);
Command command(std::string_view name, std::string_view about, std::vector<Argument> arguments,
                Action action);
// With one required argument, whose value `act` gets after the Run.
template <class T, class Act>
Command command(std::string_view name, std::string_view about, Parameter<T> parameter, Act act) {
  return command(name, about, std::vector<Argument>{parameter},
                 [=](Run* run) { return act(run, run->given.one(parameter)); });
}

Command group(std::string_view name, std::string_view about, std::vector<Command> subcommands);
// One that may also be given alone.
Command group(std::string_view name, std::string_view about, Action alone,
              std::vector<Command> subcommands);

Command hidden(Command command);
Command explained(Command command, std::string_view long_about);

// ---- Shapes that several commands have ----

template <class T = std::string>
Parameter<T> positional(std::string_view value_name, std::string_view help = {}) {
  return Parameter<T>({.value_name = value_name, .help = help, .required = true});
}
template <class T>
Parameter<T> one_of(std::string_view value_name,
                    std::initializer_list<typename Parameter<T>::Named> named) {
  return {{.value_name = value_name, .required = true}, named};
}
Parameter<bool> enable_or_disable();
Parameter<ip::Address> ip_address();

using TextAction = Task<CliResult> (*)(Run*, std::string);
std::vector<Command> list_add_remove_reset(Action list, TextAction add, TextAction remove,
                                           Action reset);
std::vector<Command> set_or_reset_address(Task<CliResult> (*set)(Run*, ip::Address), Action reset);

}  // namespace vayl_cli
