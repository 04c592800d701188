#pragma once

// Declares records, enumerations and unions that are described once, in a source file (see
// describe.h and README.md), and reads, writes, prints and compares them.

#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>

#include "json/error.h"
#include "json/writer.h"

namespace json {
class Document;
class Value;
}  // namespace json

namespace secret {
class Text;
}

namespace record {

class Enumeration;
class FieldList;
class Type;

using ReadError = json::Error;

// ---- Declaring. In a struct; it stays an aggregate and gets an operator== and a to_debug(), by
// which it can be logged. ----

#define RECORD(T)  \
  RECORD_VALUE(T); \
  void describe(::record::FieldList& record) const

// In a struct that derives from std::variant and has `using variant::variant;`. DESCRIBE_UNION
// defines what copies, moves and destroys it: with a few variants inside each other, each file that
// does would otherwise compile for seconds.
#define UNION(T)              \
  T();                        \
  T(const T&);                \
  T(T&&) noexcept;            \
  T& operator=(const T&);     \
  T& operator=(T&&) noexcept; \
  ~T();                       \
  RECORD_VALUE(T)

#define RECORD_VALUE(T)                                                              \
  [[maybe_unused]] friend bool operator==(const T& left_side, const T& right_side) { \
    return ::record::equal(record_type(), &left_side, &right_side);                  \
  }                                                                                  \
  [[maybe_unused]] friend std::string to_debug(const T& described) {                 \
    return ::record::to_debug(record_type(), &described);                            \
  }                                                                                  \
  static const ::record::Type& record_type()

// After an enumeration, in its namespace.
#define ENUMERATION(T)                                                                        \
  const ::record::Enumeration& record_type(const T*);                                         \
  [[maybe_unused]] inline std::string to_debug(T value) {                                     \
    return ::record::to_debug(::record::as_type(record_type(static_cast<const T*>(nullptr))), \
                              &value);                                                        \
  }                                                                                           \
  static_assert(true)

const Type& as_type(const Enumeration& enumeration);
std::string_view text_of(const Enumeration& type, std::int64_t value);
std::string_view display_of(const Enumeration& type, std::int64_t value);
bool has_number(const Enumeration& type, std::int64_t number);
std::optional<std::int64_t> number_of(const Enumeration& type, std::string_view text);

// ---- Using. T is a described type; with describe.h also a list or map of them, and more. ----

template <class T>
struct TypeOf {
  static const Type& get() { return T::record_type(); }
};

template <class T>
  requires std::is_enum_v<T>
struct TypeOf<T> {
  static const Type& get() { return as_type(record_type(static_cast<const T*>(nullptr))); }
};

bool read(const Type& type, const json::Document& document, void* value, ReadError& error);
bool read_json(const Type& type, std::string_view text, void* value, ReadError& error);
bool read_value(const Type& type, const json::Value& source, void* value, ReadError& error);
std::string to_json(const Type& type, const void* value, json::Layout layout);
std::expected<std::string, std::string> try_to_json(const Type& type, const void* value,
                                                    json::Layout layout);
secret::Text to_secret_json(const Type& type, const void* value);
std::string to_debug(const Type& type, const void* value);
bool equal(const Type& type, const void* a, const void* b);

// The whole text must be one value.
template <class T>
std::expected<T, ReadError> from_json(std::string_view text) {
  std::expected<T, ReadError> result;
  ReadError error;
  if (!read_json(TypeOf<T>::get(), text, &*result, error))
    result = std::unexpected(std::move(error));
  return result;
}

// From a value that was parsed before; errors have no position.
template <class T>
std::expected<T, ReadError> from_value(const json::Value& value) {
  std::expected<T, ReadError> result;
  ReadError error;
  if (!read_value(TypeOf<T>::get(), value, &*result, error))
    result = std::unexpected(std::move(error));
  return result;
}

// From any document, such as that of toml::parse().
template <class T>
std::expected<T, ReadError> from_document(const json::Document& document) {
  std::expected<T, ReadError> result;
  ReadError error;
  if (!read(TypeOf<T>::get(), document, &*result, error))
    result = std::unexpected(std::move(error));
  return result;
}

template <class T>
std::string to_json(const T& value, json::Layout layout = json::Layout::compact) {
  return to_json(TypeOf<T>::get(), &value, layout);
}

// For records with secrets: the text is wiped when it goes, and leaves no copy (secret/secret.h).
template <class T>
auto to_secret_json(const T& value) {
  return to_secret_json(TypeOf<T>::get(), &value);
}

// For records with values that may have no JSON form, where to_json() writes null: the error says
// why the first of them has none.
template <class T>
std::expected<std::string, std::string> try_to_json(const T& value,
                                                    json::Layout layout = json::Layout::compact) {
  return try_to_json(TypeOf<T>::get(), &value, layout);
}

// The text for logs: `PkixSni { tunnel: "a", proxy: "b" }`, with secrets hidden.
template <class T>
std::string to_debug(const T& value) {
  return to_debug(TypeOf<T>::get(), &value);
}

// The written text of an enumeration's value, and the one for people.
template <class T>
  requires std::is_enum_v<T>
std::string_view text_of(T value) {
  return text_of(record_type(static_cast<const T*>(nullptr)), static_cast<std::int64_t>(value));
}

template <class T>
  requires std::is_enum_v<T>
std::string_view display_of(T value) {
  return display_of(record_type(static_cast<const T*>(nullptr)), static_cast<std::int64_t>(value));
}

// The enumeration's value that this text is read as.
template <class T>
  requires std::is_enum_v<T>
std::optional<T> from_text(std::string_view text) {
  auto number = number_of(record_type(static_cast<const T*>(nullptr)), text);
  if (!number) return std::nullopt;
  return static_cast<T>(*number);
}

// The enumeration's value with this number, as messages without texts carry it.
template <class T>
  requires std::is_enum_v<T>
std::optional<T> from_number(std::int64_t number) {
  if (!has_number(record_type(static_cast<const T*>(nullptr)), number)) return std::nullopt;
  return static_cast<T>(number);
}

}  // namespace record
