#include "actor_configuration/key_rotation.h"

#include <ranges>

#include "actor_configuration/active_registration.h"
#include "bus/send.h"
#include "daemon_status/messages.h"
#include "error/try.h"
#include "events/log.h"
#include "settings/global_configuration.h"

namespace actor_configuration {

using api_endpoints::VaylRegistrationResponseSecrets;
using registration::RegistrationTunnelKeys;

namespace {

// Whether the service may have the new key without our having its answer.
bool is_in_doubt(const api_request::ApiRequestError& error) {
  const auto* failure = std::get_if<api_request::HttpClientError>(&error);
  return std::holds_alternative<api_request::Timeout>(error) ||
         (failure && failure->may_have_arrived);
}

}  // namespace

KeyRotation::KeyRotation(State& state, ApiRequests& api, ActiveRegistration& active,
                         bus::Inbox& inbox)
    : state_(state), api_(api), active_(active) {
  serve(inbox, this, &KeyRotation::on_rotate_keys);
}

void KeyRotation::spawn(const registration::Registration& registration,
                        std::optional<RegistrationTunnelKeys> keys) {
  Goal goal(registration.secrets.registration_id, keys.value_or(configured_keys()));
  if (auto running = latest(); running && running->goal == goal) return;
  if (auto request = Request::from_registration(registration, goal.second)) {
    call(*std::move(request)).deliver(nullptr);
  } else {
    LOG_ERROR("Failed to construct rotate keys request").with("err", request.error());
  }
}

bool KeyRotation::is_bringing(const registration::TunnelClientPublicKey& key) const {
  return std::ranges::any_of(running_, [&](const auto& rotation) {
    auto running = rotation.lock();
    return running && running->key == key;
  });
}

auto KeyRotation::latest() const -> std::shared_ptr<const Running> {
  for (const auto& rotation : std::views::reverse(running_)) {
    if (auto running = rotation.lock()) return running;
  }
  return nullptr;
}

Served KeyRotation::on_rotate_keys(ConfigRequest<request::RotateKeys>) {
  CO_TRY(state_.ensure_not_frozen());
  auto active = CO_TRY(state_.ensure_registration());
  auto request = Request::from_registration(*active, configured_keys());
  if (!request) {
    LOG_ERROR("Failed to build rotate keys request").with("err", request.error());
    co_return IpcStatus::CriticalError;
  }
  request->retry_policy = api_request::NoRetry();
  co_return call(*std::move(request));
}

StateRequestOutcome KeyRotation::call(Request request) {
  request.alternate_network = state_.alternate_network;
  auto running = std::make_shared<const Running>(
      Goal(request.context.reg_id(), request.tunnel_keys), request.secrets.keys.public_key);
  std::erase_if(running_, [](const auto& rotation) { return rotation.expired(); });
  running_.push_back(running);
  return api_.call(std::move(request),
                   [this, running = std::move(running)](auto answered, Responder respond) mutable {
                     running.reset();
                     return conclude(std::move(answered), std::move(respond));
                   });
}

Task<> KeyRotation::conclude(Answered<Request> answered, Responder respond) {
  bool has_no_answer = !answered.result && is_in_doubt(answered.result.error());
  auto response = co_await on_answer(std::move(answered));
  if (has_no_answer && respond) {
    waiting_.emplace_back(std::move(respond), std::move(response));
    // A device that does not connect now would not fetch the registration by itself. If the actor's
    // queue is full, the client waits in vain.
    std::ignore = bus::try_send(registration::ForceFetchRegistration{});
  } else {
    if (respond) respond(response);
    if (!latest()) answer_clients(response);
  }
}

void KeyRotation::on_registration_fetched(bool is_current) {
  if (is_current) is_key_in_doubt_ = false;
  if (!latest()) answer_clients(std::nullopt);  // the service has the old key, or is silent
}

void KeyRotation::answer_clients(const std::optional<IpcResponse>& response) {
  for (auto& [respond, failure] : std::exchange(waiting_, {})) respond(response.value_or(failure));
}

Task<IpcResponse> KeyRotation::on_answer(Answered<Request> answered) {
  if (!answered.result) {
    const auto& error = answered.result.error();
    if (!is_cancelled(error) && !invalidation_in(error)) doubt_keys();
    if (is_in_doubt(error)) co_await reconnect();
    co_return IpcStatus::of(error);
  }

  IpcStatus status = IpcStatus::RegistrationMismatch;
  auto rotated_to = answered.request->tunnel_keys.tunnel_type;
  if (auto configured = configured_keys().tunnel_type; configured != rotated_to) {
    LOG_WARN("Discarding RotateKeys response for a superseded tunnel protocol")
        .with("rotated_to", rotated_to)
        .with("configured_protocol", configured);
  } else {
    status = co_await apply(answered.request, *std::move(answered.result));
    if (status != IpcStatus::Success) {
      doubt_keys();
      co_await reconnect();
      co_return status;
    }
  }
  co_await bus::send(registration::RotateKeysProcessed{state_.registration.value()});
  co_return status;
}

Task<IpcStatus> KeyRotation::apply(std::shared_ptr<const Request> request,
                                   api_endpoints::VaylRegistrationResponse response) {
  const auto& account_id = request->context.account_id();
  if (!account_id) {
    LOG_WARN("RotateKeys response missing API token in request context");
    co_return IpcStatus::CriticalError;
  }
  auto inputs = request->secrets;
  if (response.key != inputs.keys.public_key.to_text()) {
    LOG_WARN("RotateKeys response key mismatch with request public key");
    co_return IpcStatus::CriticalError;
  }
  auto pieces = VaylRegistrationResponseSecrets::from_response(response);
  std::visit([&](auto& account) { account.id = *account_id; }, response.account);
  auto config = std::move(response).into_registration_config(state_.settings()->config_name);
  if (!config) {
    LOG_ERROR("Failed to convert RotateKeys response to Registration").with("err", config.error());
    co_return IpcStatus::CriticalError;
  }
  // The certificate may have been renewed since the request was made.
  inputs.registration_persistence = state_.any_registration()->secrets.registration_persistence;

  auto status = co_await active_.take_answer(
      build_registration(*std::move(config), std::move(inputs), std::move(pieces)));
  if (status != IpcStatus::Success)
    LOG_WARN("RotateKeys update completed with non-success status").with("resp", status);
  co_return status;
}

// The service may have the new key although we have not, and the tunnel has ended then without a
// word. The fetch beside the next attempt to connect finds that out.
void KeyRotation::doubt_keys() {
  if (state_.is<registration::Registered>())
    state_.set_silently(registration::Registered{due_for_refresh(*state_.any_registration())});
}

Task<> KeyRotation::reconnect() {
  is_key_in_doubt_ = true;
  co_await bus::send(daemon_status::Reconnect{});
}

RegistrationTunnelKeys KeyRotation::configured_keys() const {
  return RegistrationTunnelKeys::for_protocol(state_.settings()->vayl_tunnel_protocol);
}

}  // namespace actor_configuration
