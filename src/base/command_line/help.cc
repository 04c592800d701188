/*
 * Composes help pages from strings, with no state between calls. help() puts the description, the
 * usage and the sections one after the other, and a section without lines disappears together with
 * its heading. Lists are first gathered as entries, then laid out in two columns, or for the full
 * help of arguments as a name with indented paragraphs below it.
 */
#include "command_line/help.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "terminal/ansi.h"

namespace command_line {
namespace {

using terminal::bold;
using terminal::underlined;

// The name is kept without style, because in_columns() measures it.
struct Entry {
  std::string name;
  std::string text;
};

std::string heading(std::string_view text) { return bold(underlined(text)); }

std::string section(std::string_view title, const std::string& lines) {
  return lines.empty() ? "" : fmt::format("\n{}\n{}", heading(title), lines);
}

// Each on a line, the texts below each other.
std::string in_columns(const std::vector<Entry>& entries) {
  std::size_t width = 0;
  for (const Entry& entry : entries) width = std::max(width, entry.name.size());
  std::string lines;
  for (const auto& [name, text] : entries) {
    lines += "  " + bold(name);
    // Padding follows the plain name, since the bytes of a style take no room on the screen. With
    // "run" and "status" the width is 6, so "run" gets 5 spaces and "status" 2. An entry without
    // text gets none, which avoids blanks at the end of the line.
    if (!text.empty()) lines += std::string(width - name.size() + 2, ' ') + text;
    lines += '\n';
  }
  return lines;
}

std::string indented(std::string_view text) {
  std::string lines;
  while (!text.empty()) {
    std::string_view line = text.substr(0, text.find('\n'));
    // The last line may have no line break, and the minimum then keeps the view within its bounds.
    // Each round removes at least one character, so the loop ends.
    text.remove_prefix(std::min(text.size(), line.size() + 1));
    lines += line.empty() ? "\n" : fmt::format("        {}\n", line);
  }
  return lines;
}

std::string subcommand_list(const Command& command) {
  std::vector<Entry> entries;
  for (const Command& inner : command.subcommands)
    if (!inner.hidden) entries.push_back({std::string(inner.name), std::string(inner.about)});
  return in_columns(entries);
}

std::string name_of(const Argument& argument) {
  if (!argument.is_option()) return argument.to_text();
  // Four spaces stand in for "-q, ", so that the long names line up.
  if (argument.short_name == 0) return "    " + argument.to_text();
  return fmt::format("-{}, {}", argument.short_name, argument.to_text());
}

// The help text of an argument, then its default, its alias and its choices.
std::vector<std::string> paragraphs_on(const Argument& argument, Length length) {
  const bool is_full = length == Length::full;
  std::vector<std::string> paragraphs;
  paragraphs.emplace_back(is_full && !argument.long_help.empty() ? argument.long_help
                                                                 : argument.help);
  if (!argument.defaults.empty())
    paragraphs.push_back(fmt::format("[default: {}]", fmt::join(argument.defaults, " ")));
  if (!argument.alias.empty()) paragraphs.push_back(fmt::format("[alias: --{}]", argument.alias));
  if (!argument.choices.empty() && is_full) {
    std::vector<Entry> entries;
    for (auto [word, text] : argument.choices)
      entries.push_back({std::string(word), std::string(text)});
    // These lines are indented twice: by two spaces here and by eight more in argument_list().
    paragraphs.push_back("Possible values:\n" + in_columns(entries));
  } else if (!argument.choices.empty()) {
    paragraphs.push_back(fmt::format("[possible values: {}]", words_of(argument.choices)));
  }
  // An argument without a help text would otherwise begin with a stray separator when the
  // paragraphs are joined.
  std::erase(paragraphs, "");
  return paragraphs;
}

std::string argument_list(const std::vector<const Argument*>& arguments, Length length) {
  std::vector<Entry> entries;
  for (const Argument* argument : arguments) {
    const auto paragraphs = paragraphs_on(*argument, length);
    // The brief form has to stay on one line for the columns, so a space joins the paragraphs
    // there instead of a blank line.
    entries.push_back(
        {name_of(*argument),
         fmt::to_string(fmt::join(paragraphs, length == Length::full ? "\n\n" : " "))});
  }
  if (length == Length::brief) return in_columns(entries);

  std::string lines;
  for (const auto& [name, text] : entries)
    lines += fmt::format("{}  {}\n{}", lines.empty() ? "" : "\n", bold(name), indented(text));
  return lines;
}

std::string tree(const Command& program) {
  std::string lines = heading("Subcommands:\n\n");
  std::string_view separator;
  for (const Command& command : program.subcommands) {
    if (command.hidden) continue;
    // The first command shown gets the empty separator and leaves a line break for those after it.
    // Hidden ones are passed over before this, so they add no blank line.
    lines += fmt::format("{}{}:\n", std::exchange(separator, "\n"), bold(command.name));
    lines += command.subcommands.empty() ? fmt::format("  {}\n", command.about)
                                         : subcommand_list(command);
  }
  return lines;
}

}  // namespace

std::string usage(const Command& command, std::string_view path) {
  std::string start = bold(path);
  // --help is in the list for every command, so only a second option is worth announcing;
  // --version counts as one.
  if (command.listed_options().size() > 1) start += " [OPTIONS]";
  std::string arguments;
  // The names "all" and "path" become <--all|--path>.
  if (const auto& names = command.alternatives.long_names; !names.empty())
    arguments += fmt::format(" <--{}>", fmt::join(names, "|--"));
  for (const Argument* positional : command.listed_positionals())
    arguments += " " + positional->to_text();

  if (!command.subcommands.empty()) {
    // The two forms exclude each other and get a line each. With a file argument: "Usage: tool
    // [OPTIONS] <FILE>", then "tool [OPTIONS] <COMMAND>" below it, where seven spaces match the
    // width of "Usage: ".
    if (command.needs == Needs::subcommand_or_argument) arguments += "\n       " + start;
    arguments += command.needs == Needs::nothing ? " [COMMAND]" : " <COMMAND>";
  }
  return fmt::format("{} {}{}\n", heading("Usage:"), start, arguments);
}

std::string help(const Command& command, std::string_view path, Length length) {
  const bool is_full = length == Length::full;
  std::string page(is_full && !command.long_about.empty() ? command.long_about : command.about);
  page += "\n\n" + usage(command, path);
  page += section("Commands:", subcommand_list(command));
  page += section("Arguments:", argument_list(command.listed_positionals(), length));
  page += section("Options:", argument_list(command.listed_options(), length));
  if (is_full && command.lists_tree) page += "\n" + tree(command);
  return page;
}

std::string version(const Command& program, Length length) {
  std::string lines = fmt::format("{} {}\n", program.name, program.version);
  if (length == Length::full && !program.version_details.empty())
    lines += fmt::format("{}\n", program.version_details);
  return lines;
}

std::string words_of(const std::vector<Choice>& choices) {
  std::string words;
  for (const Choice& choice : choices) words.append(words.empty() ? "" : ", ").append(choice.word);
  return words;
}

}  // namespace command_line
