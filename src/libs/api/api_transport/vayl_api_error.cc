/*
 * Classifies what can go wrong in an API exchange and decides whether to try again.
 * evaluate_vayl_api_error asks in a fixed order: first whether the registration is lost, then
 * whether the server wants a pause, then whether the request itself has another way to try, and
 * last the usual rule for the kind of error. The order matters, since an earlier answer hides the
 * later ones. is_retryable is a separate, simpler rule that this path does not consult.
 */
#include "api_transport/vayl_api_error.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <ctime>
#include <iomanip>
#include <sstream>

#include "backoff/backoff.h"
#include "events/log.h"
#include "record/describe.h"
#include "timing/duration.h"

namespace api_transport {
namespace {

using api_request::BackoffError;
using api_request::Permanent;
using api_request::Transient;
using registration::RegistrationInvalidatedReason;
using std::chrono::nanoseconds;

constexpr std::chrono::hours longest_pause(24);

// std::visit needs an overload for every alternative of VaylApiError, so a new alternative without
// a text here does not compile.
struct Text {
  std::string operator()(const ApiFailure& e) const {
    return fmt::format("http error {} : None , {}", e.code.to_text(), record::to_debug(e.message));
  }
  std::string operator()(const http_client::Error& e) const {
    return "http client error: " + e.to_text();
  }
  std::string operator()(const json::Error& e) const { return "JSON error: " + e.to_text(); }
  std::string operator()(const error::IoError& e) const { return "OS error: " + e.to_text(); }
  std::string operator()(const UrlParse& e) const {
    return fmt::format("Failed to parse URL: {}", to_text(e.error));
  }
  std::string operator()(const ClientCreationError& e) const {
    return "api client error: " + e.text;
  }
  std::string operator()(const AccessAuthError& e) const { return "access error: " + e.text; }
  std::string operator()(const InvalidResponse&) const { return "invalid response"; }
  std::string operator()(const AccessJwtNotIssued&) const {
    return "Access redirect did not include a JWT";
  }
};

api_request::ApiRequestError invalidated(RegistrationInvalidatedReason reason) {
  return api_request::ForceNoRetry{api_request::DetectedInvalidatedRegistration{reason}};
}

// Covers failures to connect and connections that broke later. A cause that is not an IoError
// counts as kind other, which leaves the decision to is_connect.
bool is_connection_like(const http_client::Error& error) {
  using enum error::IoKind;
  const auto* io = error.cause()->as<error::IoError>();
  const auto kind = io ? io->kind() : other;
  return error.is_connect() || kind == connection_reset || kind == connection_aborted ||
         kind == broken_pipe;
}

std::optional<ApiFailureRequiredAction> action_for(http::StatusCode status, std::uint64_t code) {
  using enum ApiFailureRequiredAction;
  // With a 401, any API code other than 2108 means deletion, including codes not known here. The
  // other statuses need an exact pair, so a 404 with an unlisted code asks for nothing.
  if (status == 401) return code == 2108 ? RegistrationRevoked : DeleteRegistration;
  if (status == 409 && code == 2081) return RegenerateKeys;
  if (status == 404 && code == 1006) return DeleteRegistration;
  if (status == 404 && code == 2500) return RemoveDeviceIdentifiers;
  return std::nullopt;
}

// RFC 2822, section 3.3, with the zone as a number or as one of the names of UTC.
std::optional<std::chrono::sys_seconds> parse_date(std::string_view text) {
  // Drops the optional weekday without checking it against the date.
  if (auto comma = text.find(','); comma != text.npos) text.remove_prefix(comma + 1);
  std::istringstream in{std::string(text)};
  std::tm fields{};
  std::string zone;
  if (!(in >> std::ws >> std::get_time(&fields, "%d %b %Y %H:%M:%S") >> zone)) return std::nullopt;
  // timegm takes the fields as UTC whatever the device's time zone is; the offset is applied
  // below.
  const std::chrono::sys_seconds time(std::chrono::seconds(timegm(&fields)));
  if (zone == "GMT" || zone == "UT" || zone == "UTC") return time;

  int digits = 0;
  const char* end = zone.data() + zone.size();
  if (zone.size() != 5 || (zone[0] != '+' && zone[0] != '-') ||
      std::from_chars(zone.data() + 1, end, digits).ptr != end) {
    return std::nullopt;
  }
  // For "+0530" digits is 530, which gives 5 * 60 + 30 = 330 minutes. A zone ahead of UTC is
  // subtracted, so 10:00 +0530 becomes 04:30 UTC.
  const std::chrono::minutes offset(digits / 100 * 60 + digits % 100);
  return zone[0] == '+' ? time - offset : time + offset;
}

// Lengthens a pause by up to a half, so that devices that were refused together do not return
// together.
nanoseconds stretched(nanoseconds pause) {
  // Capping before the multiplication keeps a huge value from the server from overflowing. A pause
  // of 60 s becomes 60 to 90 s, and the longest possible one is 36 hours.
  pause = std::min<nanoseconds>(pause, longest_pause);
  return backoff::random_between(pause, pause * 3 / 2);
}

// A 429 is always a rate limit, with or without a pause. A server error is one only if it names a
// pause: a 503 with 120 s waits 120 to 180 s, while a bare 503 is left to the later rules. On
// other statuses the header is logged and ignored.
std::optional<BackoffError> rate_limit_in(const ApiFailure& failure) {
  const bool may_ask_for_pause = failure.code == 429 || failure.code.is_server_error();
  if (failure.retry_after && may_ask_for_pause)
    return Transient{api_request::RateLimited(), stretched(*failure.retry_after)};
  if (failure.code == 429) return Transient{api_request::RateLimited(), std::nullopt};
  if (failure.retry_after) {
    LOG_WARN("Received a retry-after header for unexpected status code {}", failure.code.number())
        .with("retry_after", *failure.retry_after);
  }
  return std::nullopt;
}

BackoffError usual_decision(const VaylApiError& error) {
  if (auto* failure = std::get_if<ApiFailure>(&error)) {
    api_request::ApiError refused{failure->code.number(), failure->message};
    if (failure->code.is_server_error()) return Transient{refused, std::nullopt};
    return Permanent{refused};
  }
  if (auto* failure = std::get_if<http_client::Error>(&error)) {
    // Without the URL: clients are shown this text.
    api_request::HttpClientError failed{.error = failure->cause()->to_text(),
                                        .may_have_arrived = !failure->is_connect()};
    // Tested before the timeout, so an error that is both is reported as a connection failure and
    // keeps its text.
    if (is_connection_like(*failure)) return Transient{failed, std::nullopt};
    if (failure->is_timeout()) return Transient{api_request::Timeout(), std::nullopt};
    return Permanent{failed};
  }
  // Errors that arise on the device or in reading the answer, such as bad JSON, end the request.
  return Permanent{api_request::Other{error.to_text()}};
}

}  // namespace

api_request::ApiRequestError ClientCreationError::to_request_error() const {
  // A key that the TPM no longer has makes the stored registration useless, so this is reported as
  // an invalidated registration and not as a client error.
  if (tpm && tpm->kind == tpm::TpmError::Kind::NotFound)
    return invalidated(RegistrationInvalidatedReason::PersistenceMismatch);
  return api_request::ApiClientError{text};
}

DESCRIBE_ENUMERATION(ApiFailureRequiredAction) {
  using enum ApiFailureRequiredAction;
  enumeration.value<RegenerateKeys>("RegenerateKeys");
  enumeration.value<RemoveDeviceIdentifiers>("RemoveDeviceIdentifiers");
  enumeration.value<DeleteRegistration>("DeleteRegistration");
  enumeration.value<RegistrationRevoked>("RegistrationRevoked");
}

std::string VaylApiError::to_text() const { return std::visit(Text(), *this); }

bool VaylApiError::is_timeout() const {
  auto* failure = std::get_if<http_client::Error>(this);
  return failure && failure->is_timeout();
}

// Used for Access requests and by direct fetches. A change here does not alter the decisions of
// evaluate_vayl_api_error.
bool VaylApiError::is_retryable() const {
  if (auto* failure = std::get_if<ApiFailure>(this))
    return failure->code == 429 || failure->code.is_server_error();
  if (auto* failure = std::get_if<http_client::Error>(this))
    return failure->is_timeout() || is_connection_like(*failure);
  return std::holds_alternative<AccessJwtNotIssued>(*this);
}

// Only an error code of the API asks for an action. A mere status may come from any server on the
// way.
std::optional<ApiFailureRequiredAction> VaylApiError::required_action() const {
  auto* failure = std::get_if<ApiFailure>(this);
  // A bare 401 therefore leaves the registration alone and ends as an ordinary refusal.
  if (!failure || !failure->message) return std::nullopt;
  auto action = action_for(failure->code, failure->message->code);
  if (action) {
    LOG_DEBUG("API error code requires daemon action={}", *action)
        .with("status_code", failure->code.number())
        .with("error_message", *failure->message);
  }
  return action;
}

std::optional<nanoseconds> parse_retry_after(std::string_view value, timing::WallTime now) {
  // A plain number does not parse as a date, so trying the date first is unambiguous. A date in
  // the past counts as no header at all, and one equal to now as a pause of zero.
  if (auto date = parse_date(value)) {
    const timing::WallTime until = timing::DateTime(*date).time();
    if (until < now) return std::nullopt;
    return until - now;
  }
  // std::from_chars does not accept a leading plus, so "+120" is read as 120. Trailing characters,
  // an empty value or a number beyond 64 bits give nothing.
  if (value.starts_with('+')) value.remove_prefix(1);
  std::uint64_t seconds = 0;
  auto read = std::from_chars(value.data(), value.data() + value.size(), seconds);
  if (read.ec != std::errc() || read.ptr != value.end()) return std::nullopt;
  return timing::duration_of<std::chrono::seconds>(seconds);
}

BackoffError evaluate_vayl_api_error(const api_endpoints::ApiRequest& request,
                                     api_endpoints::Attempt& next, const VaylApiError& error) {
  const auto action = error.required_action();
  // Only the two actions that end the registration are settled here. The others go on through the
  // rules below, where the request sees their status and code.
  if (action == ApiFailureRequiredAction::RegistrationRevoked)
    return Permanent{invalidated(RegistrationInvalidatedReason::Revoked)};
  if (action == ApiFailureRequiredAction::DeleteRegistration)
    return Permanent{invalidated(RegistrationInvalidatedReason::ApiMismatch)};

  // Stays at its defaults when no answer came, which tells the request that there is no status or
  // code to judge by.
  api_endpoints::AttemptFailure said;
  if (auto* failure = std::get_if<ApiFailure>(&error)) {
    if (auto limited = rate_limit_in(*failure)) return *limited;
    said.status = failure->code.number();
    if (failure->message) said.error_code = failure->message->code;
  }
  // The request may adjust next for another kind of try, and its wish overrides the usual
  // decision, even for a status that would be permanent.
  if (request.compute_retry_decision(said, next))
    return Transient{api_request::ForceRetry(), std::nullopt};
  BackoffError decision = usual_decision(error);
  auto* failure = std::get_if<http_client::Error>(&error);
  const bool may_have_arrived = failure && !failure->is_connect();
  // A request that timed out after connecting may already have taken effect, so repeating it could
  // do the work twice. The error is kept but made Permanent unless the request allows repeats.
  if (may_have_arrived && !request.config().repeats_unanswered) return Permanent{decision.error()};
  return decision;
}

}  // namespace api_transport
