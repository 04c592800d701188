#pragma once

#include <string>

#include "record/record.h"

namespace json {
class Value;
}

namespace record {

// The differences on one line, for logs: {a: 1->2, b: Added: [2] , }. Arrays are compared place by
// place.
std::string diff_string(const json::Value& before, const json::Value& after);

// The same for what two values would be written as; empty when one cannot be written as JSON.
std::string diff_json(std::string_view before, std::string_view after);
template <class T>
std::string diff_string(const T& before, const T& after) {
  return diff_json(record::to_json(before), record::to_json(after));
}

}  // namespace record
