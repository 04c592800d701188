// The failures of an exchange with the service, and the decisions that follow from them.

#pragma once

#include <optional>
#include <string>
#include <variant>

#include "api_endpoints/request.h"
#include "api_request/request_status.h"
#include "error/io_error.h"
#include "http/status.h"
#include "http_client/error.h"
#include "json/error.h"
#include "tpm/tpm_error.h"

namespace api_transport {

// Why a client could not be created.
struct ClientCreationError {
  std::string text;
  std::optional<tpm::TpmError> tpm = {};  // when it is the hardware key's fault

  const std::string& to_text() const { return text; }
  // The error for the sender of the request. If the hardware key is gone, it says that the
  // registration is invalid.
  api_request::ApiRequestError to_request_error() const;
};

// An answer with a status other than a success.
struct ApiFailure {
  http::StatusCode code;
  std::optional<api_request::VaylApiErrorMessage> message = {};  // the first of its errors
  std::optional<std::chrono::nanoseconds> retry_after = {};
};
struct UrlParse {
  url::SyntaxError error;
};
struct AccessAuthError {
  std::string text;
};
struct InvalidResponse {};
struct AccessJwtNotIssued {};

enum class ApiFailureRequiredAction : std::uint8_t {
  RegenerateKeys,
  RemoveDeviceIdentifiers,
  DeleteRegistration,
  RegistrationRevoked,
};
ENUMERATION(ApiFailureRequiredAction);

struct VaylApiError
    : std::variant<ApiFailure, http_client::Error, json::Error, error::IoError, UrlParse,
                   ClientCreationError, AccessAuthError, InvalidResponse, AccessJwtNotIssued> {
  using variant::variant;

  std::string to_text() const;
  bool is_timeout() const;
  bool is_retryable() const;
  // The action that the API's error code demands from the daemon.
  std::optional<ApiFailureRequiredAction> required_action() const;
};

// The pause that a Retry-After header asks for, if it can be read and is not over.
std::optional<std::chrono::nanoseconds> parse_retry_after(std::string_view value,
                                                          timing::WallTime now);

// Whether to retry `request` after this failure. The request's own rules come first, and may change
// `next` for the retry.
api_request::BackoffError evaluate_vayl_api_error(const api_endpoints::ApiRequest& request,
                                                  api_endpoints::Attempt& next,
                                                  const VaylApiError& error);

}  // namespace api_transport
