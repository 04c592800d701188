/*
 * Writes arguments in the notation of usage lines and answers what help and completion ask of a
 * command tree. The lookups return pointers into the tree, or to the two built-in options, so the
 * command must outlive them and its vectors must not change meanwhile.
 */
#include "command_line/command.h"

#include <fmt/format.h>

#include <algorithm>

namespace command_line {

std::string Argument::to_text() const {
  // For a positional argument the brackets depend on `required` alone; `takes` plays no part.
  if (!is_option())
    return required ? fmt::format("<{}>", value_name) : fmt::format("[{}]", value_name);
  switch (takes) {
    case Takes::nothing:
      return fmt::format("--{}", long_name);
    case Takes::at_most_one:
      return fmt::format("--{} [{}]", long_name, value_name);
    case Takes::one:
      return fmt::format("--{} <{}>", long_name, value_name);
    case Takes::one_or_more:
      return fmt::format("--{} <{}>...", long_name, value_name);
    case Takes::any_number:
      return fmt::format("--{} [{}]...", long_name, value_name);
  }
  // Each enumerator returns above. A new one needs its own case, as arriving here is undefined
  // behaviour.
  std::unreachable();
}

Argument flag(Argument option) {
  option.takes = Takes::nothing;
  return option;
}

const Command* Command::find(std::string_view subcommand) const {
  // Hidden subcommands are found too.
  auto found = std::ranges::find(subcommands, subcommand, &Command::name);
  return found == subcommands.end() ? nullptr : &*found;
}

std::vector<const Argument*> Command::listed_options() const {
  std::vector<const Argument*> listed;
  for (const Argument& argument : arguments)
    if (argument.is_option() && !argument.hidden) listed.push_back(&argument);
  // The list is therefore never empty, which usage() allows for when it counts the options.
  listed.push_back(&help_option());
  if (!version.empty()) listed.push_back(&version_option());
  return listed;
}

std::vector<const Argument*> Command::listed_positionals() const {
  std::vector<const Argument*> listed;
  for (const Argument& argument : arguments)
    if (!argument.is_option() && !argument.hidden) listed.push_back(&argument);
  return listed;
}

const Argument& help_option() {
  // Static, because listed_options() hands out its address.
  static const Argument option = flag({
      .long_name = "help",
      .short_name = 'h',
      .help = "Print help; --help says more than -h",
  });
  return option;
}

const Argument& version_option() {
  static const Argument option =
      flag({.long_name = "version", .short_name = 'V', .help = "Print the version"});
  return option;
}

}  // namespace command_line
