/*
 * Puts together the entries of the command table as plain values; no request is sent while they
 * are built, as the actions run later, when they are handed a Run. The short forms fill in the
 * fields of Command and leave the rest at their defaults, and the last two functions build sets of
 * subcommands that differ from use to use only in their actions.
 */
#include "vayl_cli/commands.h"

namespace vayl_cli {

// The action keeps its own copy of the request, as it runs after this function has returned.
// Callers come through orders, which admits only requests without an answer, so plain success is
// all there is to show.
Action orders_any(vayl_ipc::IpcRequest request) {
  return [request](Run* run) {
    return run->exchange(request, Run::confirmation(CliOutput::success()));
  };
}

Command command(std::string_view name, std::string_view about, Action action) {
  return command(name, about, std::vector<Argument>(), std::move(action));
}

Command command(std::string_view name, std::string_view about, std::vector<Argument> arguments,
                Action action) {
  return {
      .name = name, .about = about, .arguments = std::move(arguments), .action = std::move(action)};
}

Command group(std::string_view name, std::string_view about, std::vector<Command> subcommands) {
  return {.name = name, .about = about, .subcommands = std::move(subcommands)};
}

Command group(std::string_view name, std::string_view about, Action alone,
              std::vector<Command> subcommands) {
  // The action and Needs::nothing set this apart from the other group, which leaves both fields
  // alone.
  return {.name = name,
          .about = about,
          .subcommands = std::move(subcommands),
          .needs = command_line::Needs::nothing,
          .action = std::move(alone)};
}

// Takes and returns the command by value, so it can be wrapped around any expression that makes
// one.
Command hidden(Command command) {
  command.hidden = true;
  return command;
}

Command explained(Command command, std::string_view long_about) {
  command.long_about = long_about;
  return command;
}

Parameter<bool> enable_or_disable() {
  return one_of<bool>("ENABLED", {{"enable", true}, {"disable", false}});
}

Parameter<ip::Address> ip_address() {
  return positional<ip::Address>("ADDRESS", "A valid IPv4 or IPv6 address");
}

// Adding and removing get the given word as a string after the Run; listing and resetting take no
// argument and so come as finished actions.
std::vector<Command> list_add_remove_reset(Action list, TextAction add, TextAction remove,
                                           Action reset) {
  return {
      command("list", "List hosts in the split tunnel configuration", std::move(list)),
      command("add", "Add a host to the split tunnel configuration (Consumer only)",
              positional("ADD"), add),
      command("remove", "Remove a host from the split tunnel configuration (Consumer only)",
              positional("REMOVE"), remove),
      command("reset", "Reset hosts in the split tunnel configuration (Consumer only)",
              std::move(reset)),
  };
}

// `set` gets the argument as an ip::Address, not as text, which lets sends<R> fit here for a
// request whose value is an address.
std::vector<Command> set_or_reset_address(Task<CliResult> (*set)(Run*, ip::Address), Action reset) {
  return {
      command("set", "Set an override IP to use for the Quorvane API IP", ip_address(), set),
      command("reset", "Remove any configured override IP for the Quorvane API", std::move(reset)),
  };
}

}  // namespace vayl_cli
