/*
 * Turns a place in a document's source into an error with line and column, and writes such errors
 * as text. Documents made from values get no position.
 */
#include "json/document.h"

#include <algorithm>

namespace json {

std::string Error::to_text() const {
  if (line == 0) return message;
  return message + " at line " + std::to_string(line) + " column " + std::to_string(column);
}

Error Document::error(std::string message, std::uint32_t place) const {
  Error error{.message = std::move(message)};
  if (format_ == Format::value) return error;
  std::string_view passed = source_.substr(0, place);
  error.line = static_cast<unsigned>(1 + std::ranges::count(passed, '\n'));
  // Counts the bytes between the last line break and the place. On the first line rfind() gives
  // npos, and adding 1 wraps it to 0.
  error.column = static_cast<unsigned>(passed.size() - (passed.rfind('\n') + 1));
  return error;
}

}  // namespace json
