/*
 * Holds requests back until the actor's loop releases them, and decides for each answer whether
 * its handler may see it. The wrapper that add builds in the header runs screen first: no status
 * from it lets the handler have the answer, while a status goes to the waiting client in the
 * handler's place.
 */
#include "actor_configuration/api_requests.h"

#include "events/log.h"
#include "stats/recorder.h"

namespace actor_configuration {

using api_request::ApiRequestError;

void ApiRequests::send_all() {
  // Empties the list before the first call, so that each request is sent once and one added
  // meanwhile waits for the next round.
  for (auto& send : std::exchange(unsent_, {})) send();
}

std::optional<IpcStatus> ApiRequests::screen(std::string_view name,
                                             const api_endpoints::RequestTraits& traits,
                                             const uuid::Uuid& request_id,
                                             const ApiRequestError* failure) const {
  const auto* session = std::get_if<api_session::AnySessionContext>(&traits.session_ctx);
  // A request without a session, or one that expects a mismatch, passes whatever registration is
  // active.
  if (!session || traits.expect_registration_mismatch || state_.is_active(session->reg_id)) {
    if (failure && is_cancelled(*failure))
      LOG_DEBUG("API request cancelled (superseded by CancelExisting)");
    return std::nullopt;
  }
  stats::StatisticsRecorder::counter_with_label(
      "config_api_resp_num_reg_id_mismatch", "configuration_actor", {"request", std::string(name)})
      .increment();
  LOG_WARN("Ignoring API actor response for request with mismatched registration ID")
      .with("request_type", name)
      .with("request_id", request_id);
  // A request that has failed tells its caller more: its failure may have ended the registration.
  return failure ? IpcStatus::of(*failure) : IpcStatus::RegistrationMismatch;
}

Task<IpcResponse> ApiRequests::ready(IpcResponse response) { co_return response; }

Task<> ApiRequests::finish(Task<IpcResponse> handling, Responder respond) {
  auto response = co_await std::move(handling);
  // A request that was spawned has no client, so its responder is empty and the response is
  // dropped.
  if (respond) respond(std::move(response));
}

bool is_cancelled(const ApiRequestError& error) {
  return std::holds_alternative<api_request::Cancelled>(error);
}

std::optional<registration::RegistrationInvalidatedReason> invalidation_in(
    const ApiRequestError& error) {
  const auto* refusal = std::get_if<api_request::ForceNoRetry>(&error);
  if (!refusal) return std::nullopt;
  return std::get<api_request::DetectedInvalidatedRegistration>(refusal->reason).reason;
}

}  // namespace actor_configuration
