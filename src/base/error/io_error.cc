/*
 * Sorts error codes into a small set of kinds and puts them into words. A code becomes an IoError
 * in one of three ways: an errno keeps its number and later gets the system's message, a code of
 * the category defined here keeps just its kind, and one of another library keeps its message as
 * the cause. Showing the error then looks for the cause first, for the number next and for the
 * kind last.
 */
#include "error/io_error.h"

#include "text/quote.h"

namespace error {
namespace {

// Kinds as error codes, counted from 1 since 0 is no error.
class Kinds final : public std::error_category {
 public:
  const char* name() const noexcept override { return "io"; }
  std::string message(int value) const override { return std::string(to_text(kind(value))); }
  // Undoes the shift of make_error_code(): the kind numbered 0 travels as 1 and comes back as 1 -
  // 1.
  static IoKind kind(int value) { return static_cast<IoKind>(value - 1); }
};
// Categories are compared by address, so there must be just this one object, or codes made from
// kinds would not be known again.
const Kinds kinds;

IoKind kind_of(std::error_code code) {
  // These codes have to be caught first. Their default condition stays in their own category, and
  // the check below would make each of them "other".
  if (code.category() == kinds) return Kinds::kind(code.value());
  std::error_condition condition = code.default_error_condition();
  // The number means an errc only in the generic category. In another one the same number may
  // stand for something else, so it is not looked at.
  if (condition.category() != std::generic_category()) return IoKind::other;
  switch (static_cast<std::errc>(condition.value())) {
    case std::errc::no_such_file_or_directory:
      return IoKind::not_found;
    case std::errc::permission_denied:
    case std::errc::operation_not_permitted:
      return IoKind::permission_denied;
    case std::errc::file_exists:
      return IoKind::already_exists;
    case std::errc::connection_refused:
      return IoKind::connection_refused;
    case std::errc::connection_reset:
      return IoKind::connection_reset;
    case std::errc::connection_aborted:
      return IoKind::connection_aborted;
    case std::errc::broken_pipe:
      return IoKind::broken_pipe;
    case std::errc::host_unreachable:
      return IoKind::host_unreachable;
    case std::errc::network_unreachable:
      return IoKind::network_unreachable;
    case std::errc::address_not_available:
      return IoKind::address_not_available;
    case std::errc::resource_unavailable_try_again:
      return IoKind::would_block;
    case std::errc::timed_out:
      return IoKind::timed_out;
    case std::errc::interrupted:
      return IoKind::interrupted;
    case std::errc::not_enough_memory:
      return IoKind::out_of_memory;
    case std::errc::invalid_argument:
      return IoKind::invalid_input;
    default:
      return IoKind::other;
  }
}

// On POSIX systems both categories count by errno, so one number serves for either.
bool is_errno(std::error_code code) {
  return code.category() == std::system_category() || code.category() == std::generic_category();
}

}  // namespace

std::string_view to_text(IoKind kind) {
  switch (kind) {
    case IoKind::not_found:
      return "not found";
    case IoKind::permission_denied:
      return "permission denied";
    case IoKind::already_exists:
      return "already exists";
    case IoKind::connection_refused:
      return "connection refused";
    case IoKind::connection_reset:
      return "connection reset";
    case IoKind::connection_aborted:
      return "connection aborted";
    case IoKind::broken_pipe:
      return "broken pipe";
    case IoKind::host_unreachable:
      return "host unreachable";
    case IoKind::network_unreachable:
      return "network unreachable";
    case IoKind::address_not_available:
      return "address not available";
    case IoKind::would_block:
      return "operation would block";
    case IoKind::timed_out:
      return "timed out";
    case IoKind::interrupted:
      return "operation interrupted";
    case IoKind::out_of_memory:
      return "out of memory";
    case IoKind::invalid_input:
      return "invalid input";
    case IoKind::invalid_data:
      return "invalid data";
    case IoKind::unexpected_end:
      return "unexpected end of file";
    case IoKind::write_zero:
      return "write zero";
    case IoKind::other:
      return "other error";
  }
  // Kinds::kind() casts whatever number a code holds, so a value may name no kind. Its text is
  // empty.
  return "";
}

std::error_code make_error_code(IoKind kind) { return {static_cast<int>(kind) + 1, kinds}; }

Error::Error(std::error_code code) : Error(IoError(code)) {}

IoError::IoError(std::error_code code) : kind_(kind_of(code)) {
  if (is_errno(code)) {
    code_ = code.value();
  } else if (code.category() != kinds) {
    cause_ = code.message();
  }
}

std::string IoError::to_text() const {
  if (cause()) return cause_.to_text();
  if (code_ == 0) return std::string(error::to_text(kind_));
  return std::generic_category().message(code_) + " (os error " + std::to_string(code_) + ")";
}

std::string IoError::to_debug() const {
  std::string kind(error::to_text(kind_));
  // With neither a cause nor a number, to_text() would just repeat the kind, so "IoError(timed
  // out)" is enough.
  if (!cause() && code_ == 0) return "IoError(" + kind + ")";
  return "IoError(" + kind + ", " + text::quoted(to_text()) + ")";
}

}  // namespace error
