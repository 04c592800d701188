#pragma once

#include <cstddef>
#include <string_view>

namespace text {

namespace detail {

// The compiler spells a value that has a name as `Level::trace`, and any other as `(Level)5`.
template <class E, E value>
consteval bool has_name() {
  return !std::string_view(__PRETTY_FUNCTION__).contains("value = (");
}

template <class E, std::size_t first = 0>
consteval std::size_t count_values() {
  if constexpr (has_name<E, static_cast<E>(first)>()) {
    return count_values<E, first + 1>();
  } else {
    return first;
  }
}

}  // namespace detail

// How many values an enumeration has that are numbered from 0 on. Its underlying type must be
// fixed, as in `enum Kind : std::uint8_t`.
template <class E>
inline constexpr std::size_t value_count = detail::count_values<E>();

// A row for each value of an enumeration, in their order; most often its name:
//
//   constexpr text::EnumTable<Level> names{{"TRACE", "DEBUG", "INFO", "WARN", "ERROR"}};
//   return names[level];
//
// A table only compiles with as many rows as there are values, so that nobody can add one and
// forget its text here.
template <class E, class Row = const char*>
class EnumTable {
 public:
  template <std::size_t size>
  consteval EnumTable(const Row (&rows)[size]) {
    static_assert(size == value_count<E>, "each value of the enumeration needs a row");
    for (std::size_t i = 0; i < size; ++i) rows_[i] = rows[i];
  }

  constexpr const Row& operator[](E value) const { return rows_[static_cast<std::size_t>(value)]; }

  constexpr const Row* begin() const { return rows_; }
  constexpr const Row* end() const { return rows_ + value_count<E>; }

 private:
  Row rows_[value_count<E>]{};
};

}  // namespace text
