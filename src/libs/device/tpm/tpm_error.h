#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>

namespace tpm {

// A failed operation on a hardware key.
struct TpmError {
  enum class Kind : std::uint8_t {
    Busy,  // the same call may succeed when it is made again
    KeyAlreadyExists,
    NotFound,
    UnavailableBackend,
    PermissionDenied,
    InvalidInput,
    EncodingFailure,
    CorruptKey,
    BackendFailure,
  };

  Kind kind = Kind::BackendFailure;
  std::string message = {};              // of InvalidInput, EncodingFailure and BackendFailure
  std::optional<std::string> code = {};  // of BackendFailure

  std::string to_text() const;
  std::string to_debug() const;
  bool operator==(const TpmError&) const = default;
};

template <class T = void>
using Result = std::expected<T, TpmError>;

inline std::unexpected<TpmError> fail(TpmError::Kind kind, std::string message = {},
                                      std::optional<std::string> code = {}) {
  return std::unexpected(TpmError{kind, std::move(message), std::move(code)});
}

}  // namespace tpm
