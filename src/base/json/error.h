#pragma once

#include <string>

namespace json {

// Why a text, or the value in it, could not be read, and where reading stopped.
struct Error {
  std::string message;
  // The line and the column in bytes, from 1 on; zero when the value was not read from a text.
  unsigned line = 0;
  unsigned column = 0;

  std::string to_text() const;  // "<message> at line <line> column <column>"

  friend bool operator==(const Error&, const Error&) = default;
};

}  // namespace json
