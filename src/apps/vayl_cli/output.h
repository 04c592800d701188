#pragma once

#include <optional>
#include <ranges>
#include <string>

#include "json/value.h"
#include "record/record.h"
#include "text/displayable.h"

namespace vayl_cli {

// One output of the client, as a text for people and as JSON for scripts.
struct CliOutput {
  std::string text;
  json::Value json;

  static CliOutput success();
  static CliOutput plain(std::string text);     // as JSON a string
  static CliOutput as_json(json::Value value);  // for people too
  // The text, which in JSON stands alone in an object.
  static CliOutput keyed(std::string key, std::string text);

  // One of the two forms, with one line feed and no other white space at its end.
  std::string format(bool as_json, json::Layout layout) const;
};

// A record as it is written on the socket.
template <class Record>
json::Value wire_form(const Record& record) {
  return json::Value::parse(record::to_json(record)).value();
}

// A value as scripts get it: by its text if it has one, null if it is not set.
template <class T>
json::Value json_of(const T& value) {
  if constexpr (std::constructible_from<json::Value, const T&>) {
    return json::Value(value);
  } else if constexpr (std::is_enum_v<T>) {
    return record::text_of(value);
  } else if constexpr (text::HasText<T>) {
    return value.to_text();
  } else if constexpr (std::ranges::range<T>) {
    json::Array array;
    for (const auto& element : value) array.push_back(json_of(element));
    return array;
  } else {
    return value ? json_of(*value) : json::Value();
  }
}

template <class Range, class Form>
json::Array json_of(const Range& values, Form form) {
  json::Array array;
  for (const auto& value : values) array.emplace_back(form(value));
  return array;
}

// An entry of the split tunnel or of the fallback domains.
json::Value described(json::Value value, const std::optional<std::string>& description);

}  // namespace vayl_cli
