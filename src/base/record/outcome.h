// For tests: what becomes of a text that is read as a T, in one comparable text.

#pragma once

#include <string>
#include <string_view>

#include "record/record.h"

namespace record {

// The record written again, or the error.
template <class T>
std::string rewritten(std::string_view json) {
  auto value = from_json<T>(json);
  return value ? to_json(*value) : value.error().to_text();
}

// The record's text for logs, or the error.
template <class T>
std::string shown(std::string_view json) {
  auto value = from_json<T>(json);
  return value ? to_debug(*value) : value.error().to_text();
}

}  // namespace record
