#pragma once

#include <expected>
#include <map>
#include <span>

#include "command_line/command.h"
#include "command_line/parameter.h"
#include "terminal/console.h"

namespace command_line {

// A command line that is in order. It refers to the tree.
class Invocation {
 public:
  // The innermost one.
  const Command& command() const { return *command_; }

  // The functions below take an argument of that command or of one above it. If two arguments have
  // the same name, the inner one counts.
  std::size_t count(const Argument& option) const { return given_.at(option.key()).times; }
  bool has(const Argument& option) const { return count(option) > 0; }

  template <class T>
  std::vector<T> all(const Parameter<T>& parameter) const {
    std::vector<T> values;
    for (const auto& word : words(parameter)) values.push_back(parameter.value_of(word));
    return values;
  }
  template <class T>
  std::optional<T> optional(const Parameter<T>& parameter) const {
    if (words(parameter).empty()) return std::nullopt;
    return one(parameter);
  }
  // The value of a parameter that is required or has a default.
  template <class T>
  T one(const Parameter<T>& parameter) const {
    return parameter.value_of(words(parameter).at(0));
  }

 private:
  friend class Parser;
  struct Given {
    std::size_t times = 0;
    std::vector<std::string> words;
  };

  const std::vector<std::string>& words(const Argument& of) const {
    return given_.at(of.key()).words;
  }

  const Command* command_ = nullptr;
  std::map<std::string_view, Given> given_;
};

// The program has nothing to do but to say this: the help or version that was asked for, or what is
// wrong with the command line.
struct Farewell {
  static constexpr int misuse = 2;

  std::string text;  // with styles
  int status = misuse;

  // On the standard output, or after misuse on the standard error. Returns the status.
  int print(const terminal::Console& console) const;
};

// `words` are those after the program's name. Values follow their option as the next word or after
// a "="; letters may be joined, as in -vvt5; after "--" nothing is an option. "help COMMAND..." is
// "COMMAND... --help".
std::expected<Invocation, Farewell> parse(const Command& program,
                                          std::span<const std::string> words);

}  // namespace command_line
