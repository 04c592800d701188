/*
 * Decides for each request whether it is sent, skipped or made to wait for a like one, and sees
 * that its outcome gets back to the asker. spawn_request() makes the checks; a request that passes
 * them enters in_flight_ and runs as a task in tasks_. When that task ends, on_ended() takes out
 * the calls that hang on it and passes them through handle_response() to answer(), unless the
 * persistence manager keeps the request for a later replay. Calls and tasks are tied together only
 * by the task id in answering_task.
 */
#include "actor_api/api_handler.h"

#include <algorithm>

#include "actor_api/statistics.h"
#include "async/time.h"
#include "bus/send.h"
#include "events/log.h"
#include "events/span.h"
#include "registration/messages.h"

// Opens a log span, so that each line in this scope says which request it is about.
#define REQUEST_SPAN(pending)           \
  SPAN_INFO(span, "api_request")        \
      .with("request_id", (pending).id) \
      .with("request", (pending).request.name())

namespace actor_api {
namespace {

using namespace api_request;
using api_client::ApiActorResponse;
using api_endpoints::ApiRequest;
using machine::WakeState;

// Permanent, because a retry could not change these verdicts.
std::unexpected<BackoffError> failure(ApiRequestError error) {
  return std::unexpected<BackoffError>(Permanent{std::move(error)});
}

// Compares the name and the session, not the parameters. find_equivalent() asks is_equivalent()
// for the rest.
bool share_endpoint(const ApiRequest& a, const ApiRequest& b) {
  return a.name() == b.name() && a.session_ctx() == b.session_ctx();
}

std::optional<registration::RegistrationInvalidatedReason> invalidation_in(
    const RequestOutcome& outcome) {
  // A ForceNoRetry is taken to carry a DetectedInvalidatedRegistration; std::get throws if it
  // holds another alternative.
  auto* final = outcome ? nullptr : std::get_if<ForceNoRetry>(&outcome.error().error());
  if (!final) return std::nullopt;
  return std::get<DetectedInvalidatedRegistration>(final->reason).reason;
}

// A request can succeed and still be answered with an error, when its result does not read as the
// expected type. So answer() judges success by the response, not by the outcome.
ApiActorResponse response_of(const ApiRequest& request, const RequestOutcome& outcome) {
  if (!outcome) return {std::unexpected(outcome.error().error())};
  auto answer = request.read_answer(outcome->answer.result);
  if (!answer) return {std::unexpected(JsonResponseConversion{answer.error().to_text()})};
  return {
      std::move(*answer),
      {.page_response_info = outcome->answer.page, .attempt_context = outcome->attempt_context}};
}

// Answers hold tokens, unless their kind says otherwise.
std::string result_text(const ApiRequest& request, const RequestOutcome& outcome,
                        const ApiRequestError* error) {
  // The error goes first: when there is one, the outcome may hold no answer to print.
  if (error) return "Err(" + to_debug(*error) + ")";
  return request.config().log_response ? "Ok(" + outcome->answer.result.to_json() + ")" : "Ok";
}

void log_completion(const Finished& finished, const RequestOutcome& outcome, bool was_waiting) {
  auto only_if = [](bool condition, auto value) {
    return condition ? std::optional(std::move(value)) : std::nullopt;
  };
  const auto rate_limit = finished.status.rate_limit_status();
  std::vector<std::string> errors;
  // The history is logged only from two errors on, so a request that failed once and then
  // succeeded shows none.
  for (const auto& attempt : finished.status.error_history())
    errors.push_back(to_debug(attempt.error()));

  LOG_INFO("Request completed in {}ms", finished.elapsed.count())
      .with("result", result_text(finished.request, outcome, finished.error))
      .with("rate_limit_status", only_if(rate_limit.num_times_rate_limited > 0, rate_limit))
      .with("error_history", only_if(errors.size() >= 2, errors))
      .with("wake_state_during_request",
            only_if(finished.wake_state == WakeState::Asleep, finished.wake_state))
      .with("awaiting_existing", only_if(was_waiting, true));
}

}  // namespace

// ---- Admission ----

void ApiHandler::spawn_request(Pending pending) {
  using enum ApiRequestSkippedReason;
  // The order of the checks decides which error the asker gets. An update in progress outranks a
  // refused session, and that outranks a rate limit. Only a request that passes all three is
  // compared with the running ones.
  if (package_update_ == machine::PackageUpdateState::InProgress) {
    LOG_WARN("Rejecting API request as package update in progress")
        .with("request_id", pending.id)
        .with("request_name", pending.request.name());
    return skip(std::move(pending), Skipped{PackageUpdateInProgress});
  }
  if (has_refused_session(pending.request))
    return skip(std::move(pending),
                ForceNoRetry{DetectedInvalidatedRegistration{refusal_->reason}});
  if (meets_rate_limit(pending)) return skip(std::move(pending), Skipped{RateLimitedEndpoint});

  // Waiting calls are never found here, so a third equal request hangs on the running call and not
  // on the second.
  if (ApiCall* existing = find_equivalent(pending.request)) {
    switch (pending.request.config().conflict_policy) {
      case ConflictPolicy::Permissive:
      // Sent side by side with the existing one. For FirstSuccessWins, answer() settles the race
      // later.
      case ConflictPolicy::FirstSuccessWins:
        break;
      case ConflictPolicy::Restrictive:
        return skip(std::move(pending), Skipped{RestrictiveConflictPolicy});
      case ConflictPolicy::AbortExisting:
        LOG_DEBUG("Aborting existing request due to conflict")
            .with("existing_id", existing->pending.id);
        // The existing call is not answered here. It gets its Cancelled from on_ended() once its
        // task has ended.
        abort(*existing);
        break;
      case ConflictPolicy::Coalesce:
        LOG_DEBUG("Coalescing request with existing in-flight request")
            .with("existing_id", existing->pending.id)
            .with("request_id", pending.id);
        REQUEST_SPAN(pending);
        // A waiting call has no task and a status of its own that no task updates. Taking over the
        // id is enough for on_ended() to find it.
        in_flight_.emplace_back(new_call(std::move(pending), ApiCall::waiting)).answering_task =
            existing->answering_task;
        return;
    }
  }
  // Comes after all the ways to skip or wait, so that a kept request leaves its queue only to
  // travel with one that is really sent.
  persistence_.batch_request(pending);
  start(std::move(pending));
}

// Probes pass the same checks as new requests. Where a batching kind has two requests kept, the
// probe is one of them, and batch_request() then tries to merge the other into it.
void ApiHandler::replay() {
  for (Pending& pending : persistence_.extract_probes(active_reg_id_))
    spawn_request(std::move(pending));
}

// While the registration is active, the configuration actor has yet to hear of the refusal, or may
// not act upon it now. Then the next one has to tell it again. Another token is another chance.
bool ApiHandler::has_refused_session(const ApiRequest& request) const {
  // A request with another sort of session context has no registration to compare, and passes.
  const auto* session = std::get_if<api_session::AnySessionContext>(&request.session_ctx());
  return refusal_ && session && session->reg_id != active_reg_id_ &&
         session->reg_id == refusal_->session.reg_id &&
         session->api_token == refusal_->session.api_token;
}

bool ApiHandler::meets_rate_limit(const Pending& pending) const {
  // The flag is set and cleared by the running task through the shared status, so the endpoint
  // opens again as soon as that call succeeds, fails otherwise or ends.
  auto limited = std::ranges::find_if(in_flight_, [&](const ApiCall& call) {
    return call.status.is_rate_limited() && share_endpoint(call.pending.request, pending.request);
  });
  if (limited == in_flight_.end()) return false;
  // The policy of the new request counts, not that of the call that met the limit.
  const bool is_critical = std::holds_alternative<Critical>(pending.request.config().retry_policy);
  LOG_DEBUG("Endpoint is rate limited, {}", is_critical ? "allowing critical request to proceed."
                                                        : "skipping non-critical request.")
      .with("existing_id", limited->pending.id)
      .with("request_id", pending.id);
  return !is_critical;
}

auto ApiHandler::find_equivalent(const ApiRequest& request) -> ApiCall* {
  for (ApiCall& call : in_flight_) {
    const ApiRequest& other = call.pending.request;
    // An aborted call stays listed until its task ends. Matching it would make a new request wait
    // for an answer that is to be Cancelled.
    if (call.state == ApiCall::running && !call.is_aborted && share_endpoint(other, request) &&
        other.is_equivalent(request)) {
      return &call;
    }
  }
  return nullptr;
}

auto ApiHandler::new_call(Pending pending, ApiCall::State state) const -> ApiCall {
  LOG_INFO("Spawning request")
      .with("expiration_time", std::optional<timing::DateTime>(pending.expiration_time))
      .with("session_ctx", pending.request.session_ctx())
      .with("awaiting_existing", state == ApiCall::waiting);
  return {.pending = std::move(pending),
          .state = state,
          .spawn_time = async::wall_now(),
          .began = async::now(),
          .wake_state = wake_state_};
}

void ApiHandler::skip(Pending pending, ApiRequestError why) {
  // The span reads the request, so it has to be opened before the request is moved away. The call
  // itself never enters in_flight_.
  REQUEST_SPAN(pending);
  answer(new_call(std::move(pending), ApiCall::skipped), failure(std::move(why)));
}

void ApiHandler::start(Pending pending) {
  REQUEST_SPAN(pending);
  // The reference stays good while other calls come and go, since in_flight_ is a std::list.
  ApiCall& call = in_flight_.emplace_back(new_call(std::move(pending), ApiCall::running));
  // A request that was kept has had its retries. If it fails again, the next replay repeats it.
  const bool was_kept = call.pending.expiration_time.has_value();
  auto retries = was_kept ? NoRetry() : call.pending.request.config().retry_policy;
  call.answering_task = tasks_.spawn(
      "API request", execute(clients_, call.pending.request, std::move(retries), call.status));
}

// The call stays until its task has been seen to end.
void ApiHandler::abort(ApiCall& call) {
  // From now on find_equivalent() passes this call over, and on_ended() can tell an intended abort
  // from a task that broke down.
  call.is_aborted = true;
  tasks_.abort(call.answering_task);
}

void ApiHandler::abort_all() {
  // Waiting calls need the flag as well, although their task is the same: on_ended() looks at each
  // call's own flag.
  for (ApiCall& call : in_flight_) abort(call);
}

// ---- The way back ----

async::Task<> ApiHandler::on_ended(Ended ended) {
  std::list<ApiCall> calls;  // the task's own, then those that have waited for it
  // The calls are taken out before any is handled, because handling one can spawn requests and so
  // change in_flight_. The iterator moves on before the splice, which would otherwise carry it
  // into the other list.
  for (auto call = in_flight_.begin(); call != in_flight_.end();) {
    if (auto current = call++; current->answering_task == ended.id)
      calls.splice(calls.end(), in_flight_, current);
  }
  for (ApiCall& call : calls) {
    REQUEST_SPAN(call.pending);
    // This says only that the task ran to its end. Whether the request succeeded is told by the
    // outcome inside, which each call gets as a copy.
    if (ended.outcome) {
      co_await handle_response(std::move(call), *ended.outcome);
    } else {
      // Both are needed: a task that breaks down on its own after the abort counts as TaskFailed.
      // If it finished before the abort took hold, its outcome is used as usual.
      const bool is_cancelled = call.is_aborted && ended.outcome.error().aborted;
      answer(std::move(call), is_cancelled ? failure(Cancelled()) : failure(TaskFailed()));
    }
  }
}

async::Task<> ApiHandler::handle_response(ApiCall call, RequestOutcome outcome) {
  const auto reg_id = call.pending.request.session_ctx().reg_id();
  const auto reason = invalidation_in(outcome);
  // Without a registration id there is nobody to report, and the outcome is handled like any other
  // failure.
  if (reason && reg_id) {
    LOG_WARN("Detected invalidated registration. Notifying configuration actor.")
        .with("reg_id", *reg_id)
        .with("reason", *reason);
    const auto& session =
        std::get<api_session::AnySessionContext>(call.pending.request.session_ctx());
    refusal_ = {session, *reason};
    co_await bus::send(
        registration::DetectedInvalidatedRegistration{*reg_id, *reason, session.api_token});
  }
  // Tested before keeping, so a failed request of another registration is not kept, and even a
  // success is replaced by the error. Example: a request of registration A ends after B has become
  // active.
  if (is_for_another_registration(call.pending.request)) {
    LOG_WARN("Detected a registration mismatch.")
        .with("reg_id_of_request", reg_id)
        .with("active_reg_id", active_reg_id_);
    outcome = failure(RegistrationMismatch());
  } else if (!outcome) {
    // An empty result means that the request was kept, together with its reply. Otherwise it comes
    // back and is answered now.
    auto not_kept = persistence_.persist_request(std::move(call.pending), outcome.error());
    if (!not_kept) co_return;
    call.pending = std::move(*not_kept);
  }
  // Copied, since answer() consumes the call.
  const auto probe = call.pending.is_probe ? std::optional(call.pending.request) : std::nullopt;
  answer(std::move(call), std::move(outcome));
  if (!probe || reason) co_return;  // requests of a registration that goes are dropped
  // A probe that was kept again has returned above, so the rest of its kind stays kept as well.
  // The requests released here are no probes and release nothing in turn.
  for (Pending& kept : persistence_.extract_kind_of(*probe)) spawn_request(std::move(kept));
}

bool ApiHandler::is_for_another_registration(const ApiRequest& request) const {
  const auto reg_id = request.session_ctx().reg_id();
  // With no active registration, each request that has a registration id counts as one for
  // another, unless its traits expect that.
  return reg_id && reg_id != active_reg_id_ && !request.traits().expect_registration_mismatch;
}

void ApiHandler::answer(ApiCall call, RequestOutcome outcome) {
  const ApiRequest& request = call.pending.request;
  ApiActorResponse response = response_of(request, outcome);
  response.context.request_id = call.pending.id;
  if (call.state != ApiCall::skipped) response.context.session_ctx = request.session_ctx();

  // Holds a pointer into the response, so logging and statistics must be done before the response
  // is moved into the reply.
  const Finished finished{
      .request = request,
      .was_admitted = call.state != ApiCall::skipped,
      .error = response.result ? nullptr : &response.result.error(),
      .status = call.status,
      .wake_state = call.wake_state == WakeState::Asleep ? WakeState::Asleep : wake_state_,
      .elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(async::now() - call.began),
  };
  log_completion(finished, outcome, call.state == ApiCall::waiting);
  if (response.result && request.config().conflict_policy == ConflictPolicy::FirstSuccessWins) {
    // The answered call has already left in_flight_, so a match is a different call.
    if (ApiCall* rival = find_equivalent(request)) {
      LOG_DEBUG("Aborting concurrent request; first successful response received.")
          .with("existing_req_id", rival->pending.id);
      abort(*rival);
    }
  }
  // A waiting call caused no traffic of its own; the call it waited for is the one counted.
  if (call.state != ApiCall::waiting) collect_stats(finished);
  call.pending.reply.send(std::move(response));
}

// ---- What the actor is told, and asked ----

void ApiHandler::set_registration(std::optional<identifiers::RegistrationId> active,
                                  RegistrationIds stored) {
  active_reg_id_ = active;
  // The active registration is added here, so its kept requests survive even if the caller does
  // not list it.
  if (active) stored.insert(*active);
  persistence_.retain(std::move(stored));
}

void ApiHandler::set_power_status(machine::PowerStatus status) {
  wake_state_ = status == machine::PowerStatus::Suspend ? WakeState::Asleep : WakeState::Awake;
}

api_client::InFlightRequests ApiHandler::in_flight_requests() const {
  api_client::InFlightRequests listed;
  for (const ApiCall& call : in_flight_) {
    listed.requests.push_back({call.pending.id, call.pending.request, call.status, call.spawn_time,
                               call.began, call.wake_state});
  }
  return listed;
}

}  // namespace actor_api
