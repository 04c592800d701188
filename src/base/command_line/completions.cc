// Every script holds the same table, from each command to what may follow it, and does the same: it
// follows the typed words as far as they name commands, and offers that row.

#include "command_line/completions.h"

#include <fmt/format.h>

#include <algorithm>

#include "text/enum_table.h"

namespace command_line {
namespace {

// The word is owned because options get their dashes here; the help stays a view into the command
// tree.
struct Offer {
  std::string word;
  std::string_view help;
};

// One command: `path` is the words typed to reach it, such as "serve run", and serves as the key
// by which the scripts look up the offers.
struct Row {
  std::string path;
  std::vector<Offer> offers;
};

// Adds the row of a command, then those of its subcommands, depth first. Since --help is listed
// for each command, no row is without offers.
void collect(const Command& command, const std::string& path, std::vector<Row>& rows) {
  auto& offers = rows.emplace_back(path).offers;
  for (const Command& inner : command.subcommands)
    if (!inner.hidden) offers.push_back({std::string(inner.name), inner.about});
  for (const Argument* positional : command.listed_positionals())
    for (auto [word, help] : positional->choices) offers.push_back({std::string(word), help});
  for (const Argument* option : command.listed_options()) {
    // The braces make a string of two characters, such as "-q".
    if (option->short_name != 0) offers.push_back({{'-', option->short_name}, option->help});
    for (std::string_view name : {option->long_name, option->alias})
      if (!name.empty()) offers.push_back({fmt::format("--{}", name), option->help});
  }
  // Must come last: the recursion appends to `rows`, which may move them and leave `offers`
  // dangling.
  for (const Command& inner : command.subcommands)
    collect(inner, fmt::format("{} {}", path, inner.name), rows);
}

// In single quotes, inside which the shells differ only in how they write a quote and a backslash.
std::string quoted(std::string_view text, Shell shell) {
  // The text it's becomes 'it'\''s' for bash and zsh, 'it\'s' for fish and 'it''s' for elvish and
  // PowerShell. A backslash is doubled for fish alone.
  std::string result = "'";
  for (char c : text) {
    if (shell == Shell::fish && (c == '\'' || c == '\\')) {
      result += '\\';
    } else if (c == '\'') {
      result += shell == Shell::bash || shell == Shell::zsh ? R"('\')" : "'";
    }
    result += c;
  }
  return result + "'";
}

// The scripts take {program}, its {name} in identifiers, and the {table}. A row takes its {path}
// and {offers}; an offer its {word}, its {help}, and {both} with a colon between.
struct Dialect {
  // All three are format strings for fmt, so a brace meant for the shell is written twice.
  std::string_view script;
  std::string_view row;
  std::string_view offer;
};

// Also for bash 3, which a Mac comes with.
constexpr Dialect bash = {
    R"(_{name}_offers() {{
  case $1 in
{table}    *) return 1 ;;
  esac
}}

_{name}() {{
  local command={program} word offers
  for word in "${{COMP_WORDS[@]:1:COMP_CWORD-1}}"; do
    _{name}_offers "$command $word" && command="$command $word"
  done
  _{name}_offers "$command"
  COMPREPLY=($(compgen -W "${{offers[*]}}" -- "${{COMP_WORDS[COMP_CWORD]}}"))
}}

complete -F _{name} {program}
)",
    "    {path}) offers=({offers} ) ;;\n", " {word}"};

// _describe expects word and help joined by a colon, hence {both}. For "serve run " with the
// cursor after it, CURRENT is 3 and the loop sees "run" alone: the program and the word being
// typed are left out. Options are dropped unless that word begins with a dash.
constexpr Dialect zsh = {
    R"(#compdef {program}

_{name}_offers() {{
  case $1 in
{table}    *) return 1 ;;
  esac
}}

_{name}() {{
  local command={program} word
  local -a offers
  for word in "${{(@)words[2,CURRENT-1]}}"; do
    _{name}_offers "$command $word" && command="$command $word"
  done
  _{name}_offers "$command"
  [[ $PREFIX == -* ]] || offers=(${{offers:#-*}})
  _describe "$command" offers
}}

compdef _{name} {program}
# Found in $fpath, this file is run when there is something to complete already.
if [[ $zsh_eval_context[-1] == loadautofunc ]]; then _{name} "$@"; fi
)",
    "    {path}) offers=({offers}\n    ) ;;\n", "\n      {both}"};

// printf repeats its format for each pair of arguments, which gives lines of word, tab and help,
// the form in which fish takes descriptions. While following the path only the status of the
// offers function counts, so its output is discarded.
constexpr Dialect fish = {
    R"(function __{name}_offers
  switch $argv[1]
{table}    case '*'
      return 1
  end
end

function __{name}
  set -l path {program}
  for word in (commandline -opc)[2..]
    __{name}_offers "$path $word" >/dev/null; and set path "$path $word"
  end
  if string match -q -- '-*' (commandline -ct)
    __{name}_offers $path
  else
    __{name}_offers $path | string match -v -- '-*'
  end
end

complete -c {program} -f -a '(__{name})'
)",
    "    case {path}\n      printf '%s\\t%s\\n'{offers}\n", " \\\n        {word} {help}"};

// The table is a map from path to a list of pairs. The slice [1..-1] leaves out the program and
// the last word, which is still being typed.
constexpr Dialect elvish = {
    R"(set edit:completion:arg-completer[{program}] = {{|@words|
  var offers = [
{table}  ]
  var command = {program}
  for word $words[1..-1] {{
    if (has-key $offers $command' '$word) {{ set command = $command' '$word }}
  }}
  for offer $offers[$command] {{
    edit:complex-candidate $offer[0] &display=$offer[0]'  '$offer[1]
  }}
}}
)",
    "    &{path}=[{offers}\n    ]\n", "\n      [{word} {help}]"};

// The loop stops at the element that reaches the cursor, as that word is being completed and is
// not yet part of the path. CompletionResult refuses an empty tooltip, so an offer without help
// shows its word instead.
constexpr Dialect powershell = {
    R"(Register-ArgumentCompleter -Native -CommandName '{program}' -ScriptBlock {{
  param($wordToComplete, $commandAst, $cursorPosition)
  $offers = @{{
{table}  }}
  $command = '{program}'
  foreach ($element in $commandAst.CommandElements | Select-Object -Skip 1) {{
    if ($element.Extent.EndOffset -ge $cursorPosition) {{ break }}
    if ($offers.ContainsKey("$command $element")) {{ $command = "$command $element" }}
  }}
  foreach ($offer in $offers[$command]) {{
    if (-not $offer.Word.StartsWith($wordToComplete)) {{ continue }}
    $tip = if ($offer.Help) {{ $offer.Help }} else {{ $offer.Word }}
    [System.Management.Automation.CompletionResult]::new(
      $offer.Word, $offer.Word, 'ParameterValue', $tip)
  }}
}}
)",
    "    {path} = @({offers}\n    )\n", "\n      @{{ Word = {word}; Help = {help} }}"};

const Dialect& dialect_of(Shell shell) {
  // The pointers stand in the order of Shell's enumerators, and a new shell needs its place in
  // both.
  static constexpr text::EnumTable<Shell, const Dialect*> dialects{
      {&bash, &elvish, &fish, &powershell, &zsh}};
  return *dialects[shell];
}

}  // namespace

// Fills the templates from the inside out: offers into rows, rows into the table, the table into
// the script. Inserted text is not read as a format again, so braces in a help text come out as
// they are.
std::string completions(const Command& program, Shell shell) {
  const Dialect& dialect = dialect_of(shell);
  std::vector<Row> rows;
  collect(program, std::string(program.name), rows);

  std::string table;
  for (const Row& row : rows) {
    std::string offers;
    for (const auto& [word, help] : row.offers) {
      // Without a help text there is no colon either.
      const std::string both = help.empty() ? word : fmt::format("{}:{}", word, help);
      // Each dialect gets all three arguments and uses those it names; bash takes just the word.
      // The format is chosen at run time, so fmt cannot check it during compilation.
      offers +=
          fmt::format(fmt::runtime(dialect.offer), fmt::arg("word", quoted(word, shell)),
                      fmt::arg("help", quoted(help, shell)), fmt::arg("both", quoted(both, shell)));
    }
    table += fmt::format(fmt::runtime(dialect.row), fmt::arg("path", quoted(row.path, shell)),
                         fmt::arg("offers", offers));
  }

  // A dash has no place in every shell's identifiers: "my-tool" gives functions such as
  // _my_tool_offers, while {program} keeps the name as typed.
  std::string name(program.name);
  std::ranges::replace(name, '-', '_');
  return fmt::format(fmt::runtime(dialect.script), fmt::arg("program", program.name),
                     fmt::arg("name", name), fmt::arg("table", table));
}

}  // namespace command_line
