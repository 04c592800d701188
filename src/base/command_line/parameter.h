// Arguments whose values have a type. The parser refuses what does not read, so that asking for a
// value afterwards cannot fail.

#pragma once

#include <algorithm>
#include <concepts>
#include <expected>
#include <limits>

#include "command_line/command.h"
#include "text/displayable.h"

namespace command_line {

// A value, or what is wrong with its text.
template <class T>
using Read = std::expected<T, std::string>;

// Decimal, also with zeros or a "+" before it.
Read<std::uint64_t> read_number(std::string_view word, std::uint64_t least, std::uint64_t most);

// Any text, an unsigned number, or what has from_text().
template <class T>
Read<T> read(std::string_view word) {
  if constexpr (std::same_as<T, std::string>) {
    return std::string(word);
  } else if constexpr (std::unsigned_integral<T>) {
    auto number = read_number(word, 0, std::numeric_limits<T>::max());
    if (!number) return std::unexpected(number.error());
    return static_cast<T>(*number);
  } else {
    auto value = T::from_text(word);
    if (!value) return std::unexpected(std::string(text::of(value.error())));
    return *value;
  }
}

template <class T>
class Parameter : public Argument {
 public:
  struct Named {
    std::string_view word;
    T value;
    std::string_view help = {};
  };

  explicit Parameter(Argument argument, Read<T> (*reader)(std::string_view) = read<T>)
      : Argument(std::move(argument)), reader_(reader) {
    objection = [reader](std::string_view word) {
      auto value = reader(word);
      return value ? std::nullopt : std::optional(value.error());
    };
  }

  // One of these words, in their letter case.
  Parameter(Argument argument, std::initializer_list<Named> named)
      : Argument(std::move(argument)), named_(named) {
    for (const Named& one : named) choices.push_back({one.word, one.help});
  }

  // The value of a word that the parser has accepted.
  T value_of(std::string_view word) const {
    return reader_ ? *reader_(word) : std::ranges::find(named_, word, &Named::word)->value;
  }

 private:
  Read<T> (*reader_)(std::string_view) = nullptr;
  std::vector<Named> named_;
};

}  // namespace command_line
