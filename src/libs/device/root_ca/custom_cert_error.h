/*
 * Gives the operations on root certificates one error type, which pairs the step that failed with
 * its cause, and a result type that carries it.
 */
#pragma once

#include <cstdint>
#include <expected>
#include <string>

#include "error/error.h"

namespace root_ca {

// A failed operation on the account's root certificates.
struct CustomCertError {
  enum class Kind : std::uint8_t {
    Pem,
    InstallFailed,
    RemovalFailed,
    FailedToRemoveInstalledCertDir,
    FailedToCreateTempFile,
    FailedToParseSavedCertificate,
    FailedToReadInstalledCerts,
  };

  Kind kind;
  error::Error source;

  std::string to_text() const;
  std::string to_debug() const;  // InstallFailed(...)
};

// `Result<>` carries no value, only success or the error.
template <class T = void>
using Result = std::expected<T, CustomCertError>;

}  // namespace root_ca
