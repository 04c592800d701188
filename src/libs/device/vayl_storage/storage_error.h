#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>

#include "error/error.h"
#include "record/record.h"

namespace vayl_storage {

// Whose a registration is: the computer's, that of the time before a login, or one user's.
enum class RegistrationKind : std::uint8_t { System, PreLogin, MultiUser };
ENUMERATION(RegistrationKind);

struct SecretsWithoutConfig;  // registration_storage.h

struct StorageError {
  enum class Kind : std::uint8_t {
    Io,
    Json,
    JoinError,
    Keyring,  // also for an item that does not exist
    ActiveUserQuery,
    ApiError,
    Utf8,
    NotFound,
    RegistrationMismatch,
    ConfigFileMissing,
    ConfigFileCorrupted,
    ApiFetchFailed,
    MissingUserIdForMultiUserRegistration,
  };

  Kind kind;
  std::optional<error::Error> source = {};  // what the text ends with
  // Of ConfigFileMissing and ConfigFileCorrupted: enough to fetch the config again.
  std::shared_ptr<const SecretsWithoutConfig> found = {};

  std::string to_text() const;
  const error::Error* cause() const { return source ? &*source : nullptr; }
};

template <class T = void>
using Result = std::expected<T, StorageError>;

// return fail(StorageError::Kind::Io, written.error());
inline std::unexpected<StorageError> fail(StorageError::Kind kind, error::Error source) {
  return std::unexpected(StorageError{kind, std::move(source)});
}

}  // namespace vayl_storage
