#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>

#include "error/error.h"
#include "record/record.h"

namespace vayl_storage {

// The owner of a registration: the computer, the pre-login state, or one user.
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
  // Set for ConfigFileMissing and ConfigFileCorrupted, so that the config can be fetched again.
  std::shared_ptr<const SecretsWithoutConfig> found = {};

  // Whether there is no registration, or the keychain does not say whether there is one. A damaged
  // item is neither.
  bool is_absence() const;
  bool is_silence() const;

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
