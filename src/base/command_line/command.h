// A program's command line as data. Parsing (parse.h), help (help.h) and the scripts by which
// shells complete it (completions.h) follow from it.
//
//   const Parameter<std::uint16_t> port({.value_name = "PORT", .required = true});
//   const Argument quiet = flag({.long_name = "quiet", .short_name = 'q', .help = "Say less"});
//   const Command program{.name = "serve", .about = "Serves", .arguments = {port, quiet}};
//
//   auto invocation = parse(program, words);
//   if (invocation) listen(invocation->one(port), invocation->has(quiet));
//
// The texts are views: literals, or what outlives the tree.

#pragma once

#include <any>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace command_line {

// A word that an argument accepts.
struct Choice {
  std::string_view word;
  std::string_view help;
};

// The words after an option that are its values. Several reach up to the next option.
enum class Takes : std::uint8_t { nothing, at_most_one, one, one_or_more, any_number };

// An option; without a long name, one word that is known by its position.
struct Argument {
  std::string_view long_name;
  char short_name = 0;
  std::string_view alias;  // another long name
  std::string_view value_name;
  std::string_view help;
  std::string_view long_help;  // for --help, where it has more to say than -h
  Takes takes = Takes::one;
  bool required = false;
  bool repeats = false;
  bool splits_at_commas = false;
  bool hidden = false;                // works, and is never listed
  std::vector<std::string> defaults;  // its values when it is not given
  // A Parameter sets these two. The second says what is wrong with a value.
  std::vector<Choice> choices;
  std::function<std::optional<std::string>(std::string_view)> objection;

  bool is_option() const { return !long_name.empty(); }
  // Tells it from the other arguments of its command.
  std::string_view key() const { return is_option() ? long_name : value_name; }
  std::string to_text() const;  // --port <PORT>, <HOST>, [HOST]
};

// An option without a value.
Argument flag(Argument option);

// Options of which at least one must be given.
struct Alternatives {
  std::vector<std::string_view> long_names;
  bool only_one = false;
};

// What must follow a command that has subcommands.
enum class Needs : std::uint8_t {
  subcommand,
  subcommand_or_argument,  // and never both
  nothing,
};

struct Command {
  std::string_view name;
  std::string_view about;
  std::string_view long_about;  // for --help, where it has more to say than -h
  // Arguments are recognised before the subcommand, not after it.
  std::vector<Argument> arguments;
  Alternatives alternatives;
  std::vector<Command> subcommands;
  Needs needs = Needs::subcommand;
  bool hidden = false;  // works, and is never listed
  std::any action;      // the program's own: what it does for this command

  // Only for the program itself. A version adds -V and --version; the latter shows the details too.
  std::string_view version;
  std::string_view version_details;
  bool lists_tree = false;  // --help ends with the subcommands of its subcommands

  const Command* find(std::string_view subcommand) const;
  // Hidden arguments are left out; --help is added, and --version if the command has a version.
  std::vector<const Argument*> listed_options() const;
  std::vector<const Argument*> listed_positionals() const;
};

const Argument& help_option();
const Argument& version_option();

}  // namespace command_line
