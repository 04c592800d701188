#pragma once

#include <cstdint>

#include "error/error.h"

namespace error {

enum class IoKind : std::uint8_t {
  not_found,
  permission_denied,
  already_exists,
  connection_refused,
  connection_reset,
  connection_aborted,
  broken_pipe,
  host_unreachable,
  network_unreachable,
  address_not_available,
  would_block,
  timed_out,
  interrupted,
  out_of_memory,
  invalid_input,   // what the caller asked for makes no sense
  invalid_data,    // what was read makes no sense
  unexpected_end,  // of what was read
  write_zero,      // nothing more can be written
  other,
};
std::string_view to_text(IoKind kind);
// For functions that otherwise fail with the system's errors.
std::error_code make_error_code(IoKind kind);

// A failed operation on a file, a socket or a process: the system's own error, or one that is told
// in the same terms so that callers handle them alike.
class IoError {
 public:
  IoError(std::error_code code);         // "No such file or directory (os error 2)"
  IoError(IoKind kind) : kind_(kind) {}  // "timed out"
  IoError(IoKind kind, Error cause) : kind_(kind), cause_(std::move(cause)) {}

  IoKind kind() const { return kind_; }
  int code() const { return code_; }  // the system's number (errno), or 0
  const Error* cause() const { return cause_.outermost_ ? &cause_ : nullptr; }

  std::string to_text() const;
  std::string to_debug() const;  // IoError(not found, "No such file or directory (os error 2)")

 private:
  IoKind kind_;
  int code_ = 0;
  Error cause_;
};

template <class T = void>
using IoResult = std::expected<T, IoError>;

}  // namespace error

template <>
struct std::is_error_code_enum<error::IoKind> : std::true_type {};
