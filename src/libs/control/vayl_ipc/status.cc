#include "vayl_ipc/status.h"

#include "api_request/api_request_error.h"
#include "http/status.h"
#include "vayl_ipc/vocabulary.h"

namespace vayl_ipc {

DESCRIBE_RECORD(ApiFailure) {
  record.field("code", code);
  record.field("message", message);
}

DESCRIBE_RECORD(InvalidCode) { record.field("retry_in_secs", retry_in_secs); }
DESCRIBE_RECORD(TooManyAttempts) { record.field("duration_secs", duration_secs); }

DESCRIBE_UNION(AdminOverrideError) {
  choice.variant<InvalidCode>("InvalidCode");
  choice.variant<TooManyAttempts>("RateLimited").named("RateLimited");
}
DESCRIBE_RECORD(AdminOverrideFailure) { record.field("error", error); }

DESCRIBE_UNION(UninstallProtectionError) {
  choice.variant<InvalidAccountToken>("InvalidAccountToken");
  choice.variant<InvalidCode>("InvalidDeviceCode").named("InvalidDeviceCode");
  choice.variant<TooManyAttempts>("RateLimited").named("RateLimited");
}
DESCRIBE_RECORD(UninstallProtectionFailure) { record.field("error", error); }

DESCRIBE_ENUMERATION(TargetApiError) {
  enumeration.value<TargetApiError::TargetApiTimeout>(
      "TargetApiTimeout", "The service took too long to list the targets.");
  enumeration.value<TargetApiError::TooManyTargets>(
      "TooManyTargets", "There are too many targets to list. Narrow the search with a filter.");
}

namespace {

using detail::Vocabulary;

// The device API's own numbers for failures.
constexpr std::uint64_t too_many_devices = 1056;
constexpr std::uint64_t invalid_claim = 2001;

const Vocabulary& vocabulary() {
  static const auto& statuses = *new Vocabulary({
#define STATUS(Name, tag, Detail, sentence) Vocabulary::variant<Detail>(#Name, tag),
#include "vayl_ipc/statuses.inc"
#undef STATUS
  });
  return statuses;
}

constexpr std::string_view sentences[] = {
#define STATUS(Name, tag, Detail, sentence) sentence,
#include "vayl_ipc/statuses.inc"
#undef STATUS
};

std::string try_again_in(std::uint64_t seconds) {
  return "Try again in " + std::to_string(seconds) + (seconds == 1 ? " second." : " seconds.");
}

struct Explain {
  std::string operator()(const InvalidCode& error) const {
    return "The code is not valid. " + try_again_in(error.retry_in_secs);
  }
  std::string operator()(const TooManyAttempts& error) const {
    return "Too many attempts. " + try_again_in(error.duration_secs);
  }
  std::string operator()(InvalidAccountToken) const { return "The account token is not valid."; }
};

}  // namespace

ApiFailure ApiFailure::of(const api_request::ApiRequestError& error) {
  if (const auto* answer = std::get_if<api_request::ApiError>(&error))
    return {answer->status_code, answer->message ? answer->message->message : std::nullopt};
  if (const auto* failure = std::get_if<api_request::HttpClientError>(&error))
    return {failure->status_code, std::nullopt};
  return {};
}

std::optional<std::string_view> ApiFailure::canonical_reason() const {
  return code ? http::StatusCode(*code).canonical_reason() : std::nullopt;
}

IpcStatus::IpcStatus(Code code) : tagged_{code, nullptr} {
  if (auto make = vocabulary()[code].make) tagged_.value = make();
}
IpcStatus::IpcStatus(ApiFailure detail)
    : tagged_{ApiError, std::make_shared<ApiFailure>(std::move(detail))} {}
IpcStatus::IpcStatus(AdminOverrideFailure detail)
    : tagged_{AdminOverride, std::make_shared<AdminOverrideFailure>(std::move(detail))} {}
IpcStatus::IpcStatus(UninstallProtectionFailure detail)
    : tagged_{UninstallProtection,
              std::make_shared<UninstallProtectionFailure>(std::move(detail))} {}
IpcStatus::IpcStatus(TargetApiError detail)
    : tagged_{TargetApi, std::make_shared<TargetApiError>(detail)} {}
IpcStatus::IpcStatus(PcapFailure detail)
    : tagged_{FailedToStartPcap, std::make_shared<PcapFailure>(std::move(detail))} {}
IpcStatus::IpcStatus(LongestOverride detail)
    : tagged_{FailedToGenerateOverrideCode, std::make_shared<LongestOverride>(detail)} {}

IpcStatus IpcStatus::of(const api_request::ApiRequestError& error) {
  namespace api = api_request;
  auto is = [&]<class... Kinds>(const Kinds&...) {
    return (std::holds_alternative<Kinds>(error) || ...);
  };
  if (const auto* answer = std::get_if<api::ApiError>(&error); answer && answer->message) {
    if (answer->message->code == too_many_devices) return ApiErrorTooManyDevices;
    if (answer->message->code == invalid_claim) return ApiErrorInvalidClaim;
  }
  if (const auto* skipped = std::get_if<api::Skipped>(&error)) {
    return skipped->reason == api::ApiRequestSkippedReason::PackageUpdateInProgress
               ? PackageUpdateInProgress
               : RateLimited;
  }
  if (const auto* access = std::get_if<api::AccessRequestFailed>(&error)) {
    if (access->is_timeout) return Timeout;
  }
  if (is(api::Timeout{}, api::ChannelTimeout{})) return Timeout;
  if (is(api::RateLimited{}, api::MaxRateLimitAttemptsReached{})) return RateLimited;
  if (is(api::RegistrationMissing{})) return MissingRegistration;
  if (is(api::RegistrationMismatch{})) return RegistrationMismatch;
  if (is(api::RegistrationTypeMismatch{}, api::MissingAccountId{})) return InvalidAccountType;
  if (is(api::ForceNoRetry{})) return ApiErrorInvalidRegistration;
  if (is(api::ActiveUserQueryFailed{})) return NoActiveUser;
  if (is(api::JsonResponseConversion{}, api::ExpectedArrayResponse{},
         api::MissingPageResponseInfo{}))
    return InvalidApiResponse;
  return ApiFailure::of(error);
}

const record::Type& IpcStatus::record_type() { return vocabulary(); }

std::string_view IpcStatus::variant_name() const { return vocabulary()[code()].name; }

std::string IpcStatus::to_text() const {
  std::string text(sentences[code()]);
  if (const auto* api = detail<ApiFailure>()) {
    if (api->code) text += " (" + http::StatusCode(*api->code).to_text() + ")";
    return text + (api->message ? ": " + *api->message : ".");
  }
  if (const auto* refused = detail<AdminOverrideFailure>())
    return std::visit(Explain(), refused->error);
  if (const auto* refused = detail<UninstallProtectionFailure>())
    return std::visit(Explain(), refused->error);
  if (const auto* error = detail<TargetApiError>()) return std::string(record::display_of(*error));
  if (const auto* failure = detail<PcapFailure>()) return text + ": " + failure->reason;
  if (const auto* longest = detail<LongestOverride>()) {
    return "You can only request an override code for up to " +
           std::to_string(longest->seconds / 3600) + " hours";
  }
  return text;
}

}  // namespace vayl_ipc
