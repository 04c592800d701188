/*
 * Models the failures of an API request as a closed set: a small struct for each cause, gathered
 * in one variant that callers tell apart by type. Causes with details carry them as members with
 * defaults, so a caller may set just the ones it knows. The order of the variant's list matters,
 * because labels() finds the metric names by index.
 */
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "json/value.h"
#include "record/record.h"
#include "registration/missing_reason.h"

namespace stats {
// Only declared here; code that uses the result of labels() has to include stats/key.h.
struct Label;
}

namespace api_request {

// The device API's description of a failure.
struct VaylApiErrorMessage {
  std::uint64_t code = 0;
  // Empty when the API sends null or leaves the field out.
  std::optional<std::string> message;
  RECORD(VaylApiErrorMessage);
};

enum class ApiRequestSkippedReason : std::uint8_t {
  RestrictiveConflictPolicy,
  RateLimitedEndpoint,
  PackageUpdateInProgress,
};
ENUMERATION(ApiRequestSkippedReason);

struct DetectedInvalidatedRegistration {
  registration::RegistrationInvalidatedReason reason{};
};
// With a single alternative, a default NoRetryReason already stands for a detected invalidation.
struct NoRetryReason : std::variant<DetectedInvalidatedRegistration> {
  using variant::variant;
  UNION(NoRetryReason);
};

enum class RegistrationType : std::uint8_t { Consumer, Gatefold };
ENUMERATION(RegistrationType);

struct ApiClientError {
  std::string error;  // why there is no client for the request
};
struct ChannelClosed {};
struct ChannelTimeout {
  // Coarser units convert without loss, so callers may pass 1500ms as it is.
  std::chrono::nanoseconds timeout{};
};
struct JsonResponseConversion {
  std::string error;
};
struct Cancelled {};
struct RateLimited {};
struct MaxRateLimitAttemptsReached {
  // As wide as the limit in RetryPolicy, from 0 to 255.
  std::uint8_t maximum = 0;
};
struct RegistrationMissing {};
struct Skipped {
  ApiRequestSkippedReason reason{};
};
struct ForceRetry {};
struct ForceNoRetry {
  NoRetryReason reason;
};
struct RegistrationTypeMismatch {
  RegistrationType expected{};
  // Consumer, the first enumerator, unless it is set; the same holds for `expected`.
  RegistrationType actual{};
  RECORD(RegistrationTypeMismatch);
};
struct MissingAccountId {};
struct ApiTokenRequired {};
struct TaskFailed {};
struct ApiError {
  std::uint16_t status_code = 0;
  // Empty when no description came with the status.
  std::optional<VaylApiErrorMessage> message;
  RECORD(ApiError);
};
struct HttpClientError {
  // Empty when the failure brought no HTTP status.
  std::optional<std::uint16_t> status_code;
  std::string error;
  // The default is the cautious one: a request whose configuration has `repeats_unanswered` false
  // must not be sent again if it may have arrived.
  bool may_have_arrived = true;  // false if there was no connection
  RECORD(HttpClientError);
};
struct Timeout {};
struct RegistrationMismatch {};
struct InfallibleError {};
struct ExpectedArrayResponse {
  std::optional<json::Value> response;
};
struct MissingPageResponseInfo {};
struct AccessRequestFailed {
  std::string message;
  // Not part of the sentence from to_text(), so callers that care must look here.
  bool is_timeout = false;
  RECORD(AccessRequestFailed);
};
struct ActiveUserQueryFailed {
  std::string message;
};
struct Other {
  std::string message;
};

// Why a request to the device API has no answer.
struct ApiRequestError
    : std::variant<ApiClientError, ChannelClosed, ChannelTimeout, JsonResponseConversion, Cancelled,
                   RateLimited, MaxRateLimitAttemptsReached, RegistrationMissing, Skipped,
                   ForceRetry, ForceNoRetry, RegistrationTypeMismatch, MissingAccountId,
                   ApiTokenRequired, TaskFailed, ApiError, HttpClientError, Timeout,
                   RegistrationMismatch, InfallibleError, ExpectedArrayResponse,
                   MissingPageResponseInfo, AccessRequestFailed, ActiveUserQueryFailed, Other> {
  using variant::variant;
  UNION(ApiRequestError);

  std::string to_text() const;
  // The kind of the error and the codes that came with it, for metrics.
  std::vector<stats::Label> labels() const;
};

}  // namespace api_request
