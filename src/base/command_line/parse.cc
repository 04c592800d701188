/*
 * Reads a command line word by word against the tree of commands and gives either an Invocation or
 * a Farewell that ends the program. Parser hands each word to a subcommand, a positional or an
 * option, and TRY passes a Farewell straight out through run(). What a word means depends on the
 * innermost command, on how many positionals it has got and on whether "--" has gone by. A command
 * is finished, with its defaults filled in and its requirements checked, before a subcommand is
 * entered or when the words run out.
 */
#include "command_line/parse.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "command_line/help.h"
#include "error/try.h"
#include "text/utf8.h"

namespace command_line {

namespace {

using Step = std::expected<void, Farewell>;

bool looks_like_option(std::string_view word) { return word.size() > 1 && word[0] == '-'; }

// UTF-8 comes first, so an argument's own objection gets valid text only. Where there is such an
// objection it decides alone, and the choices are not looked at.
std::optional<std::string> objection_to(const Argument& argument, std::string_view word) {
  if (!text::is_utf8(word)) return "invalid UTF-8";
  if (argument.objection) return argument.objection(word);
  if (argument.choices.empty() || std::ranges::count(argument.choices, word, &Choice::word))
    return std::nullopt;
  return "expected one of " + words_of(argument.choices);
}

}  // namespace

// Walks down the tree, word by word.
class Parser {
 public:
  Parser(const Command& program, std::span<const std::string> words) : rest_(words) {
    enter(program);
  }

  std::expected<Invocation, Farewell> run() && {
    while (!rest_.empty()) TRY(take(next()));
    // This comes before finish_command(), so a bare "tool" gets brief help and not a complaint
    // about what is missing. The status stays at misuse.
    if (!command().subcommands.empty() && lacks_subcommand())
      return std::unexpected(Farewell{help(command(), path_, Length::brief)});
    TRY(finish_command());
    return std::move(invocation_);
  }

 private:
  const Command& command() const { return invocation_.command(); }
  Invocation::Given& given(const Argument& argument) { return invocation_.given_[argument.key()]; }

  std::string_view next() {
    std::string_view word = rest_.front();
    rest_ = rest_.subspan(1);
    return word;
  }

  void enter(const Command& inner) {
    invocation_.command_ = &inner;
    path_.append(path_.empty() ? "" : " ").append(inner.name);
    // Each argument gets an entry even if it is never given, as at() throws without one. An inner
    // argument with the key of an outer one starts afresh.
    for (const Argument& argument : inner.arguments) given(argument) = {};
    positionals_ = 0;
  }

  Step take(std::string_view word) {
    if (options_ended_ || !looks_like_option(word)) return take_plain(word);
    if (word == "--") return options_ended_ = true, Step();
    return word.starts_with("--") ? take_long(word.substr(2)) : take_letters(word.substr(1));
  }

  Step take_plain(std::string_view word) {
    const bool may_be_subcommand = !command().subcommands.empty() && positionals_ == 0;
    if (const Command* inner = may_be_subcommand ? command().find(word) : nullptr) {
      // The parser never goes back up, so the outer command is settled while command() still means
      // it.
      TRY(finish_command());
      return enter(*inner), Step();
    }
    if (may_be_subcommand && word == "help") return help_for_rest();

    std::size_t position = 0;
    for (const Argument& argument : command().arguments) {
      // Options leave position alone because || stops before the increment. With one positional
      // taken, the first compares 0 with 1 and is passed over, and the second compares 1 with 1
      // and gets the word.
      if (argument.is_option() || position++ != positionals_) continue;
      ++positionals_;
      ++given(argument).times;
      return take_value(argument, word);
    }
    return may_be_subcommand ? unknown_command(word) : misuse("unexpected argument '{}'", word);
  }

  Step take_long(std::string_view word) {
    const std::size_t sign = word.find('=');
    const std::string_view name = word.substr(0, sign);
    const Argument* option = find_option([name](const Argument& candidate) {
      return !name.empty() && (candidate.long_name == name || candidate.alias == name);
    });
    if (!option) return misuse("unknown option '--{}'", name);
    if (sign == word.npos) return take_option(*option, std::nullopt, Length::full);
    if (option->takes == Takes::nothing) return misuse("'--{}' takes no value", name);
    return take_option(*option, word.substr(sign + 1), Length::full);
  }

  // Letters are used up until one takes a value and gets the rest of the word. In "vp8" v is
  // counted and p gets "8"; in "p=8" the "=" is dropped; in "vp" nothing is left, so p turns to
  // the next word.
  Step take_letters(std::string_view letters) {
    while (!letters.empty()) {
      const Argument* option = find_option(
          [&](const Argument& candidate) { return candidate.short_name == letters[0]; });
      if (!option) return misuse("unknown option '-{}'", letters);
      letters.remove_prefix(1);
      if (option->takes != Takes::nothing && !letters.empty())
        return take_option(*option, letters.substr(letters[0] == '=' ? 1 : 0), Length::brief);
      TRY(take_option(*option, std::nullopt, Length::brief));
    }
    return {};
  }

  // The command's own options are tried first, so they may take over the names of the built-in
  // ones.
  const Argument* find_option(const auto& matches) const {
    for (const Argument& argument : command().arguments)
      if (argument.is_option() && matches(argument)) return &argument;
    if (matches(help_option())) return &help_option();
    if (!command().version.empty() && matches(version_option())) return &version_option();
    return nullptr;
  }

  // `attached` stood in the option's own word, and `form` is how the option was written.
  Step take_option(const Argument& option, std::optional<std::string_view> attached, Length form) {
    // The two built-in options are known by address, since a command may have an option of the
    // same name. Neither waits for the command to be complete.
    if (&option == &help_option()) return answer(help(command(), path_, form));
    if (&option == &version_option()) return answer(version(command(), form));
    // Counting precedes the value, so an option given without one still counts as given and gets
    // no defaults.
    if (++given(option).times > 1 && !option.repeats)
      return misuse("'{}' may be given only once", option.to_text());
    if (attached) return take_value(option, *attached);
    if (option.takes == Takes::nothing) return {};

    auto value_follows = [this] { return !rest_.empty() && !looks_like_option(rest_.front()); };
    const bool needs_value = option.takes == Takes::one || option.takes == Takes::one_or_more;
    if (!value_follows() && needs_value) return misuse("'{}' needs a value", option.to_text());
    // An option for several values takes all words up to the next one that looks like an option,
    // even those meant as positionals.
    while (value_follows()) {
      TRY(take_value(option, next()));
      if (option.takes == Takes::one || option.takes == Takes::at_most_one) break;
    }
    return {};
  }

  // Each piece is checked and stored by itself. "a," gives "a" and then "", since an empty rest is
  // still a value.
  Step take_value(const Argument& argument, std::string_view word) {
    for (;;) {
      const std::size_t comma = argument.splits_at_commas ? word.find(',') : word.npos;
      const std::string_view value = word.substr(0, comma);
      if (auto objection = objection_to(argument, value))
        return misuse("invalid value '{}' for '{}': {}", value, argument.to_text(), *objection);
      given(argument).words.emplace_back(value);
      if (comma == word.npos) return {};
      word.remove_prefix(comma + 1);
    }
  }

  bool lacks_subcommand() const {
    return command().needs == Needs::subcommand ||
           (command().needs == Needs::subcommand_or_argument && positionals_ == 0);
  }

  Step finish_command() {
    for (const Argument& argument : command().arguments) {
      if (given(argument).times > 0) continue;
      if (argument.required) return misuse("'{}' is required", argument.to_text());
      // times stays 0, so has() tells a default from a word that the user gave.
      given(argument).words = argument.defaults;
    }
    const auto& [names, only_one] = command().alternatives;
    const auto chosen = std::ranges::count_if(
        names, [this](std::string_view name) { return invocation_.given_.at(name).times > 0; });
    if (!names.empty() && chosen == 0)
      return misuse("'--{}' is required", fmt::join(names, "' or '--"));
    if (only_one && chosen > 1)
      return misuse("'--{}' exclude each other", fmt::join(names, "' and '--"));
    return {};
  }

  // Commands are entered without finish_command(), as "help send" must not ask for the file that
  // send requires.
  Step help_for_rest() {
    while (!rest_.empty()) {
      const std::string_view word = next();
      const Command* inner = command().find(word);
      if (!inner) return unknown_command(word);
      enter(*inner);
    }
    return answer(help(command(), path_, Length::full));
  }

  static Step answer(std::string text) { return std::unexpected(Farewell{std::move(text), 0}); }

  Step unknown_command(std::string_view word) const { return misuse("unknown command '{}'", word); }

  template <class... Parts>
  Step misuse(fmt::format_string<Parts...> what, Parts&&... parts) const {
    return std::unexpected(Farewell{fmt::format(
        "{} {}\n\n{}\nFor more information, try '{} --help'.\n", terminal::bold("error:"),
        text::lossy_utf8(fmt::format(what, std::forward<Parts>(parts)...)), usage(command(), path_),
        path_)});
  }

  std::span<const std::string> rest_;
  Invocation invocation_;
  std::string path_;             // the names of the commands so far
  std::size_t positionals_ = 0;  // that the innermost command has got
  bool options_ended_ = false;
};

int Farewell::print(const terminal::Console& console) const {
  const bool styled = status == 0 ? console.ansi.output : console.ansi.error;
  (status == 0 ? console.output : console.error)(styled ? text : terminal::without_styles(text));
  return status;
}

std::expected<Invocation, Farewell> parse(const Command& program,
                                          std::span<const std::string> words) {
  return Parser(program, words).run();
}

}  // namespace command_line
