// How values become JSON; private to this module. json::Writer would take five times as long, and
// this runs several times for each packet: keys are constants here, and no commas are tracked.
// Every member and element is followed by a comma, and a closing bracket takes back the last one.

#pragma once

#include <algorithm>
#include <charconv>
#include <concepts>
#include <variant>
#include <vector>

#include "qlog/text_out.h"
#include "qlog/values.h"

namespace qlog {

inline void close(TextOut& out, char bracket) {
  if (out.view().back() == ',') out.truncate(out.size() - 1);
  out.append(bracket);
}

template <std::unsigned_integral T>
void put(TextOut& out, T number) {
  if constexpr (std::same_as<T, bool>) {
    out.append(number ? "true" : "false");
  } else {
    char* at = out.reserve(20);
    out.keep(std::to_chars(at, at + 20, number).ptr);
  }
}
void put(TextOut& out, float number);
void put(TextOut& out, double number);
void put(TextOut& out, Text text);
void put(TextOut& out, HexSlice hex);

template <class... Forms>
void put(TextOut& out, const std::variant<Forms...>& choice) {
  std::visit([&](const auto& form) { put(out, form); }, choice);
}

template <class T>
void put(TextOut& out, List<T> list) {
  out.append('[');
  for (const T& element : list) {
    put(out, element);
    out.append(',');
  }
  close(out, ']');
}
template <class T>
void put(TextOut& out, const std::vector<T>& list) {
  put(out, List<T>(list));
}

// "name": for the identifier `name` or `name_`.
template <std::size_t size>
struct Key {
  consteval Key(const char (&name)[size]) : length(size + (name[size - 2] == '_' ? 1 : 2)) {
    text[0] = '"';
    std::copy_n(name, size, text + 1);
    text[length - 2] = '"';
    text[length - 1] = ':';
  }

  char text[size + 2]{};
  std::size_t length;
};

template <Key key, class T>
void put_member(TextOut& out, const T& value) {
  if constexpr (std::is_pointer_v<T> || requires { value.has_value(); }) {
    if (value) put_member<key>(out, *value);
  } else {
    out.append(Text(key.text, key.length));
    put(out, value);
    out.append(',');
  }
}

// The same JSON with a line for each member and element.
void put_pretty(TextOut& out, Text compact);

}  // namespace qlog

// Defines put() for a record, as an object of these members. OBJECT(LossCount, total, delta) is
//
//   void put(TextOut& out, const LossCount& record) {
//     out.append("{");
//     put_member<"total">(out, record.total);
//     put_member<"delta">(out, record.delta);
//     close(out, '}');
//   }
#define OBJECT(Record, ...) QLOG_OBJECT(Record, "{", __VA_ARGS__)
// The same for a form of a frame, which begins with its type.
#define FRAME(Record, type, ...) QLOG_OBJECT(Record, "{\"frame_type\":\"" type "\",", __VA_ARGS__)
// Defines put() for an enumeration whose values are written by their names.
#define NAMES(Enumeration, ...)                          \
  void put(TextOut& out, Enumeration value) {            \
    using enum Enumeration;                              \
    switch (value) { QLOG_EACH(QLOG_NAME, __VA_ARGS__) } \
  }

#define QLOG_OBJECT(Record, opening, ...)        \
  void put(TextOut& out, const Record& record) { \
    out.append(opening);                         \
    QLOG_EACH(QLOG_MEMBER, __VA_ARGS__)          \
    close(out, '}');                             \
  }
#define QLOG_MEMBER(name) put_member<#name>(out, record.name);
#define QLOG_NAME(name) \
  case name:            \
    return out.append("\"" #name "\"");

// Applies a macro to each of up to 32 arguments. QLOG_FIRST handles one argument and leaves a call
// of itself for the rest. A macro is not expanded within its own expansion, so that call stays as
// it is until the text is scanned again, which the nested QLOG_RESCAN do often enough.
#define QLOG_EACH(apply, ...) QLOG_RESCAN(QLOG_RESCAN(QLOG_FIRST(apply, __VA_ARGS__)))
#define QLOG_FIRST(apply, first, ...) \
  apply(first) __VA_OPT__(QLOG_REST QLOG_PARENS(apply, __VA_ARGS__))
#define QLOG_REST() QLOG_FIRST
#define QLOG_PARENS ()
#define QLOG_RESCAN(...) QLOG_RESCAN4(QLOG_RESCAN4(QLOG_RESCAN4(QLOG_RESCAN4(__VA_ARGS__))))
#define QLOG_RESCAN4(...) QLOG_SAME(QLOG_SAME(QLOG_SAME(QLOG_SAME(__VA_ARGS__))))
#define QLOG_SAME(...) __VA_ARGS__
