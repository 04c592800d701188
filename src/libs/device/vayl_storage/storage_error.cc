/*
 * Sorts storage failures by what they say about a registration, and words them for people. The
 * split between absence and silence matters to callers such as slots::load(), which drops a
 * deletion mark on absence but keeps it on silence.
 */
#include "vayl_storage/storage_error.h"

#include "error/io_error.h"
#include "record/describe.h"
#include "text/enum_table.h"

namespace vayl_storage {

DESCRIBE_ENUMERATION(RegistrationKind) {
  enumeration.value<RegistrationKind::System>("System");
  enumeration.value<RegistrationKind::PreLogin>("PreLogin");
  enumeration.value<RegistrationKind::MultiUser>("MultiUser");
}

bool StorageError::is_absence() const {
  const auto* answer = source ? source->as<error::IoError>() : nullptr;
  return kind == Kind::NotFound ||
         (kind == Kind::Keyring && answer && answer->kind() == error::IoKind::not_found);
}

bool StorageError::is_silence() const {
  // An IoError other than not_found. A Keyring error with a different source, or with none, is not
  // silence.
  return kind == Kind::Keyring && source && source->as<error::IoError>() && !is_absence();
}

std::string StorageError::to_text() const {
  // Indexed by Kind, so the order must match the enumeration. Entries that end in ": " expect a
  // source to follow.
  static constexpr text::EnumTable<Kind> texts{{
      "IO error: ",
      "JSON error: ",
      "Task join error: ",
      "Keyring error: ",
      "Active user query error: ",
      "API error: ",
      "UTF-8 decode error: ",
      "Secret not found",
      "Registration secrets and config do not match",
      "Registration config file missing",
      "Registration config file corrupted: ",
      "Failed to fetch registration config from API: ",
      "Multi-user registration requires a UserId",
  }};
  return texts[kind] + (source ? source->to_text() : "");
}

}  // namespace vayl_storage
