#include "text/indented.h"

namespace text {

namespace {

bool opens(char c) { return c == '{' || c == '[' || c == '('; }
bool closes(char c) { return c == '}' || c == ']' || c == ')'; }

// The text in double quotes that `rest` begins with, if it is closed.
std::size_t quoted_size(std::string_view rest) {
  for (std::size_t i = 1; i < rest.size(); ++i) {
    if (rest[i] == '\\') {
      ++i;
    } else if (rest[i] == '"') {
      return i + 1;
    }
  }
  return rest.size();
}

// The address in square brackets, with the port after it, that `rest` begins with; else 0.
std::size_t socket_address_size(std::string_view rest) {
  auto end = rest.find_first_not_of("0123456789abcdef:.", 1);
  bool is_one = end != rest.npos && rest.substr(end).starts_with("]:");
  return is_one ? end + 2 : 0;
}

void drop_spaces(std::string_view& rest) {
  while (rest.starts_with(' ')) rest.remove_prefix(1);
}

}  // namespace

std::string indented(std::string_view debug) {
  std::string text;
  std::size_t depth = 0;
  auto break_line = [&] { text += '\n' + std::string(4 * depth, ' '); };
  while (!debug.empty()) {
    char c = debug.front();
    std::size_t size = c == '"' ? quoted_size(debug) : c == '[' ? socket_address_size(debug) : 1;
    if (size > 1 || c == '"') {
      text += debug.substr(0, size);
      debug.remove_prefix(size);
      continue;
    }
    if (closes(c) && depth > 0) {
      while (text.ends_with(' ')) text.pop_back();
      if (!text.ends_with(',')) text += ',';
      --depth;
      break_line();
    }
    text += c;
    debug.remove_prefix(1);
    if (opens(c)) {
      drop_spaces(debug);
      if (!debug.empty() && closes(debug.front())) {  // there is nothing inside
        text += debug.front();
        debug.remove_prefix(1);
        continue;
      }
      ++depth;
      break_line();
    } else if (c == ',' && depth > 0) {
      drop_spaces(debug);
      break_line();
    }
  }
  return text;
}

}  // namespace text
