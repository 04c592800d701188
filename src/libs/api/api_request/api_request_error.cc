/*
 * Gives an API error its outward forms: a sentence for people, labels for metrics, and a described
 * form for debug output. The sentence comes from a visitor with one overload for each alternative,
 * the labels from a table read by the variant's index, and the described form from the blocks in
 * between. The forms are linked: several sentences embed the debug form of a member, and the label
 * of a skipped request is the described name of its reason. A new alternative therefore needs an
 * overload, a table entry at the right position and a line in the union's description.
 */
#include "api_request/api_request_error.h"

#include <fmt/format.h>

#include <array>

#include "record/describe.h"
#include "stats/key.h"

namespace api_request {
namespace {

// By the order of the variants.
constexpr std::array kinds = {
    "api_client_error",
    "channel_closed",
    "channel_timeout",
    "json_response_conversion",
    "cancelled",
    "rate_limited",
    "max_rate_limit_attempts_reached",
    "registration_missing",
    "skipped",
    "force_retry",
    "force_no_retry",
    "registration_type_mismatch",
    "missing_account_id",
    "api_token_missing",
    "task_failed",
    "api_error",
    "http_client_error",
    "timeout",
    "registration_mismatch",
    "infallible_error",
    "expected_array_response",
    "missing_page_response_info",
    "access_request_failed",
    "active_user_query_failed",
    "other",
};
// Catches a missing or surplus name, but not two names in the wrong order: those would compile and
// label errors wrongly.
static_assert(kinds.size() == std::variant_size_v<ApiRequestError::variant>);

// std::visit needs an overload for each alternative, so an error without a text does not compile.
struct Text {
  std::string operator()(const ApiClientError& e) const { return "API client error: " + e.error; }
  std::string operator()(const ChannelClosed&) const {
    return "API response receiver error: channel closed";
  }
  // The debug form picks the unit: 1500 ms reads as "1.5s".
  std::string operator()(const ChannelTimeout& e) const {
    return "Timed out waiting to receive a response after " + record::to_debug(e.timeout);
  }
  std::string operator()(const JsonResponseConversion& e) const {
    return "Failed to convert API response to expected type: " + e.error;
  }
  std::string operator()(const Cancelled&) const { return "Request was cancelled"; }
  std::string operator()(const RateLimited&) const { return "Request was rate limited"; }
  // The maximum is a std::uint8_t, which fmt prints as a number; appended to a string it would
  // become a character.
  std::string operator()(const MaxRateLimitAttemptsReached& e) const {
    return fmt::format(
        "Request will not be processed as it has reached the max number of rate limit attempts of "
        "{}",
        e.maximum);
  }
  std::string operator()(const RegistrationMissing&) const { return "Registration missing"; }
  // Uses the debug form, such as RateLimitedEndpoint, while the metric label has
  // rate_limited_endpoint for the same reason.
  std::string operator()(const Skipped& e) const {
    return "Request was skipped due to: " + to_debug(e.reason);
  }
  std::string operator()(const ForceRetry&) const {
    return "Request will be retried due to custom retry decision";
  }
  // The reason is a union, so its text nests: DetectedInvalidatedRegistration(Revoked).
  std::string operator()(const ForceNoRetry& e) const {
    return "Request will NOT be retried due to custom retry decision: " + to_debug(e.reason);
  }
  std::string operator()(const RegistrationTypeMismatch& e) const {
    return fmt::format("Registration type mismatch: expected: {}, actual: {}", to_debug(e.expected),
                       to_debug(e.actual));
  }
  std::string operator()(const MissingAccountId&) const {
    return "Gatefold request requires a known account id";
  }
  std::string operator()(const ApiTokenRequired&) const { return "API token required"; }
  std::string operator()(const TaskFailed&) const { return "Task failed to complete"; }
  // The description is optional and its debug form shows that: a bare 500 reads "API request
  // failed with 500 (None)", one with a description has Some(...) in the brackets.
  std::string operator()(const ApiError& e) const {
    return fmt::format("API request failed with {} ({})", e.status_code,
                       record::to_debug(e.message));
  }
  // Leaves out the status code, which reaches the metrics through labels() instead.
  std::string operator()(const HttpClientError& e) const {
    return fmt::format("HTTP client error: '{}'", e.error);
  }
  std::string operator()(const Timeout&) const { return "Request timed out"; }
  std::string operator()(const RegistrationMismatch&) const {
    return "API Response will not be sent to the caller due to registration mismatch";
  }
  std::string operator()(const InfallibleError&) const { return "This error should not be seen."; }
  // Reads "Received: None" when the error holds no response.
  std::string operator()(const ExpectedArrayResponse& e) const {
    return "Expected an array response for paginated request. Received: " +
           record::to_debug(e.response);
  }
  std::string operator()(const MissingPageResponseInfo&) const {
    return "The API response did not contain pagination information.";
  }
  // Does not tell a timeout from other failures; that is only in `is_timeout`.
  std::string operator()(const AccessRequestFailed& e) const {
    return "Access request failed: " + e.message;
  }
  std::string operator()(const ActiveUserQueryFailed& e) const {
    return "Active user query failed: " + e.message;
  }
  std::string operator()(const Other& e) const { return "Other error: " + e.message; }
};

}  // namespace

// Serves reading as well as debug output. The order matters, because the record may also come as
// an array: [1000,"text"] gives code 1000 and message "text". The code is required, the message is
// not.
DESCRIBE_RECORD(VaylApiErrorMessage) {
  record.field("code", code);
  record.field("message", message);
}

// labels() reports these names as the value of `error`, so renaming one starts a new series in the
// metrics.
DESCRIBE_ENUMERATION(ApiRequestSkippedReason) {
  enumeration.value<ApiRequestSkippedReason::RestrictiveConflictPolicy>(
      "restrictive_conflict_policy");
  enumeration.value<ApiRequestSkippedReason::RateLimitedEndpoint>("rate_limited_endpoint");
  enumeration.value<ApiRequestSkippedReason::PackageUpdateInProgress>("package_update_in_progress");
}

// The member pointer makes the reason itself the content of the variant, without a field name.
DESCRIBE_UNION(NoRetryReason) {
  choice.variant<DetectedInvalidatedRegistration>("DetectedInvalidatedRegistration",
                                                  &DetectedInvalidatedRegistration::reason);
}

// These names appear in the sentence about a type mismatch.
DESCRIBE_ENUMERATION(RegistrationType) {
  enumeration.value<RegistrationType::Consumer>("Consumer");
  enumeration.value<RegistrationType::Gatefold>("Gatefold");
}

DESCRIBE_RECORD(RegistrationTypeMismatch) {
  record.field("expected", expected);
  record.field("actual", actual);
}

DESCRIBE_RECORD(ApiError) {
  record.field("status_code", status_code);
  record.field("message", message);
}

DESCRIBE_RECORD(HttpClientError) {
  record.field("status_code", status_code);
  record.field("error", error);
  // The described form thus carries the status code and the error only; code that decides on
  // repeating has to read the member itself.
  record.leave_out(may_have_arrived);
}

DESCRIBE_RECORD(AccessRequestFailed) {
  record.field("message", message);
  record.field("is_timeout", is_timeout);
}

// An alternative given with a member pointer is described by that one value, as in
// Skipped(RateLimitedEndpoint). One without a pointer is either empty or has a RECORD of its own.
DESCRIBE_UNION(ApiRequestError) {
  choice.variant<ApiClientError>("ApiClientError", &ApiClientError::error);
  choice.variant<ChannelClosed>("ChannelClosed");
  choice.variant<ChannelTimeout>("ChannelTimeout", &ChannelTimeout::timeout);
  choice.variant<JsonResponseConversion>("JsonResponseConversion", &JsonResponseConversion::error);
  choice.variant<Cancelled>("Cancelled");
  choice.variant<RateLimited>("RateLimited");
  choice.variant<MaxRateLimitAttemptsReached>("MaxRateLimitAttemptsReached",
                                              &MaxRateLimitAttemptsReached::maximum);
  choice.variant<RegistrationMissing>("RegistrationMissing");
  choice.variant<Skipped>("Skipped", &Skipped::reason);
  choice.variant<ForceRetry>("ForceRetry");
  choice.variant<ForceNoRetry>("ForceNoRetry", &ForceNoRetry::reason);
  choice.variant<RegistrationTypeMismatch>("RegistrationTypeMismatch");
  choice.variant<MissingAccountId>("MissingAccountId");
  choice.variant<ApiTokenRequired>("ApiTokenRequired");
  choice.variant<TaskFailed>("TaskFailed");
  choice.variant<ApiError>("ApiError");
  choice.variant<HttpClientError>("HttpClientError");
  choice.variant<Timeout>("Timeout");
  choice.variant<RegistrationMismatch>("RegistrationMismatch");
  choice.variant<InfallibleError>("InfallibleError");
  choice.variant<ExpectedArrayResponse>("ExpectedArrayResponse", &ExpectedArrayResponse::response);
  choice.variant<MissingPageResponseInfo>("MissingPageResponseInfo");
  choice.variant<AccessRequestFailed>("AccessRequestFailed");
  choice.variant<ActiveUserQueryFailed>("ActiveUserQueryFailed", &ActiveUserQueryFailed::message);
  choice.variant<Other>("Other", &Other::message);
}

// std::visit accepts a class derived from std::variant, so no cast to the base is needed.
std::string ApiRequestError::to_text() const { return std::visit(Text(), *this); }

// Puts the `error` label first and then the codes that are known. An ApiError with status 403 and
// code 1000 gives error=api_error, http_status=403 and vdapi_error_code=1000.
std::vector<stats::Label> ApiRequestError::labels() const {
  // The index is the position in the variant's list: ApiError is at 15, and kinds[15] is
  // "api_error". The name need not resemble the type: ApiTokenRequired, at 13, is reported as
  // "api_token_missing".
  std::string_view kind = kinds[index()];
  // Skipped requests are told apart by their reason, so the table's own "skipped" is not reported.
  if (const auto* skipped = std::get_if<Skipped>(this)) kind = record::text_of(skipped->reason);
  // The text is fixed, whatever the reason holds. A second alternative in NoRetryReason would be
  // reported under this name too until it is told apart here.
  if (std::holds_alternative<ForceNoRetry>(*this)) kind = "detected_invalidated_registration";
  std::vector<stats::Label> labels = {{"error", std::string(kind)}};
  if (const auto* api = std::get_if<ApiError>(this)) {
    labels.push_back({"http_status", std::to_string(api->status_code)});
    // The API's own code, beside the HTTP status and only if the failure came with a description.
    if (api->message) labels.push_back({"vdapi_error_code", std::to_string(api->message->code)});
  }
  // Without a status the `error` label stands alone. An error is either an ApiError or an
  // HttpClientError, so `http_status` is never added twice.
  if (const auto* http = std::get_if<HttpClientError>(this); http && http->status_code) {
    labels.push_back({"http_status", std::to_string(*http->status_code)});
  }
  return labels;
}

}  // namespace api_request
