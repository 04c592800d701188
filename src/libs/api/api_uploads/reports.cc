/*
 * Uploads crash events and structured log lines. A crash report picks its path and its
 * authentication from how complete its session is, so that it can be sent even without
 * credentials. Structured logs can be merged while they wait, up to a fixed number of records.
 * Both take an empty answer as success.
 */
#include "api_uploads/reports.h"

#include "api_endpoints/wording.h"

namespace api_uploads {

using namespace api_endpoints;

namespace {

// A device that does not reach the service for long keeps the newest records only.
constexpr std::size_t most_waiting_logs = 1000;

// None for a session that cannot authenticate.
std::optional<std::string> authenticated_path(const api_session::MaybeSessionContext& context) {
  // Null if the context holds another alternative than a full session.
  auto* session = std::get_if<api_session::AnySessionContext>(&context);
  if (!session || !session->api_token || !session->account_id) return std::nullopt;
  // Only a team's registration has its account in the path; any other uses the common path, though
  // it needs an account ID as well.
  if (!session->reg_id.is_team()) return "v1/crashreport";
  return "v1/accounts/" + session->account_id->to_text() + "/crashreport";
}

// Keeps the key in the body with a null value when the text is unknown.
json::Value or_null(const std::optional<std::string>& text) {
  return text ? json::Value(*text) : json::Value();
}

}  // namespace

// Without a registration a report goes to the consumers' host. That is outside of FedRAMP High,
// which the log lines of a crash event must not leave.
RequestTraits CrashReport::traits() const {
  const bool stays_in_fedramp =
      !session_ctx.reg_id() &&
      session_ctx.compliance() == settings::ComplianceEnvironment::FedrampHigh;
  // The authentication method and the path in `to_endpoint` both depend on `authenticated_path`.
  // They have to agree: the token goes with the authenticated paths, and without one the report
  // takes the unauthenticated path.
  return {
      .session_ctx = session_ctx,
      .auth_method =
          authenticated_path(session_ctx) ? std::optional(AuthMethod::ExpandedToken) : std::nullopt,
      .api_endpoint = stays_in_fedramp ? std::optional(ApiEndpoint::Gatefold) : std::nullopt,
      .config = {.retry_policy = NoRetry(),
                 .timeout = std::chrono::seconds(30),
                 .conflict_policy = ConflictPolicy::Restrictive},
  };
}

Endpoint CrashReport::to_endpoint(const Attempt&) const {
  return {
      .method = Method::post(),
      .path = authenticated_path(session_ctx).value_or("v1/crashreport_unauthenticated"),
      .body = json_body(json::Object{{"event", event},
                                     {"platform", platform},
                                     {"panic_message", or_null(panic_message)},
                                     {"os_version", or_null(os_version)},
                                     {"os_version_extra", or_null(os_version_extra)},
                                     {"source", record::text_of(source)}}),
  };
}

// Compares only the "event_id" of the events; the platform, message and session do not matter. A
// report without an ID is equivalent to no other, so two such reports are never taken for the
// same.
bool CrashReport::is_equivalent(const CrashReport& other) const {
  const json::Value* id = event.find("event_id");
  const json::Value* other_id = other.event.find("event_id");
  return id && other_id && *id == *other_id;
}

Read<Done> CrashReport::read_answer(const json::Value& result) {
  return read_null(result, "unit struct CrashReportResponse");
}

// `batch` relies on `batch_with` below, which does the merging.
RequestTraits StructuredLogsRequest::traits() const {
  return {.session_ctx = session_ctx,
          .expect_registration_mismatch = true,
          .config = {.retry_policy = BestEffort(),
                     .persistence = PersistencePolicy{.batch = true},
                     .log_request = true}};
}

Endpoint StructuredLogsRequest::to_endpoint(const Attempt&) const {
  return {.method = Method::post(),
          .path = path_of("v0/{reg}/observe_events", session_ctx),
          .body = json_body(json::Value(logs))};
}

// This request is the older one, so its lines come first. With 700 lines here and 500 newer ones
// the sum is 1200, and the first 200 are dropped to leave 1000.
std::optional<StructuredLogsRequest> StructuredLogsRequest::batch_with(
    const StructuredLogsRequest& newer) const {
  // A copy, so neither request changes. The session of the older request is kept and that of the
  // newer one ignored.
  StructuredLogsRequest both = *this;
  both.logs.insert(both.logs.end(), newer.logs.begin(), newer.logs.end());
  if (both.logs.size() > most_waiting_logs) {
    // The oldest lines are at the front. The size check above is needed because with fewer lines
    // than the limit this end would lie before the beginning. The cast gives the signed type that
    // iterator arithmetic uses.
    both.logs.erase(both.logs.begin(),
                    both.logs.end() - static_cast<std::ptrdiff_t>(most_waiting_logs));
  }
  return both;
}

Read<Done> StructuredLogsRequest::read_answer(const json::Value& result) {
  return read_null(result, "unit struct StructuredLogsResponse");
}

}  // namespace api_uploads
