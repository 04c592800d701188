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
using registration::TunnelClientKeys;
using registration::TunnelClientPublicKey;

namespace {

constexpr std::size_t most_spare_keys = 4;
constexpr backoff::Exponential between_repairs{
    .min_delay = std::chrono::seconds(15), .max_delay = std::chrono::minutes(5), .jitter = true};
constexpr std::chrono::hours until_repairs_are_forgotten{1};
constexpr std::chrono::seconds longest_silence{3};

// Whether the service may have the new key without our having its answer.
bool is_in_doubt(const api_request::ApiRequestError& error) {
  const auto* failure = std::get_if<api_request::HttpClientError>(&error);
  return std::holds_alternative<api_request::Timeout>(error) ||
         (failure && failure->may_have_arrived);
}

}  // namespace

KeyRotation::KeyRotation(State& state, ApiRequests& api, ActiveRegistration& active,
                         bus::Inbox& inbox)
    : state_(state), api_(api), active_(active), repair_pauses_(between_repairs) {
  serve(inbox, this, &KeyRotation::on_rotate_keys);
}

// ---- Beginning ----

Task<> KeyRotation::spawn(registration::Registration registration,
                          std::optional<RegistrationTunnelKeys> keys) {
  Goal goal(registration.secrets.registration_id, keys.value_or(configured_keys()));
  if (auto running = latest(); running && running->goal == goal) co_return;
  if (auto request = Request::from_registration(registration, goal.second)) {
    co_await keep(request->secrets.keys);
    call(*std::move(request)).deliver(nullptr);
  } else {
    LOG_ERROR("Failed to construct rotate keys request").with("err", request.error());
  }
}

Task<> KeyRotation::renew() {
  auto active = state_.any_registration();
  if (!active->secrets.spare_keys.empty()) co_return;
  auto request = Request::from_registration(*active, configured_keys());
  if (!request) {
    LOG_ERROR("Failed to construct rotate keys request").with("err", request.error());
  } else if (co_await keep(request->secrets.keys)) {
    call(*std::move(request)).deliver(nullptr);
  } else {
    forget(request->secrets.keys.public_key);
  }
}

void KeyRotation::repair() {
  const auto now = async::now();
  if (now > earliest_repair_ + until_repairs_are_forgotten)
    repair_pauses_ = backoff::Delays(between_repairs);
  next_repair_ = std::max(now, earliest_repair_);
}

void KeyRotation::on_keys_confirmed(const RegistrationTunnelKeys& keys) {
  if (keys.tunnel_type == configured_keys().tunnel_type) next_repair_ = async::never;
}

Task<> KeyRotation::begin_repair() {
  next_repair_ = async::never;
  auto active = state_.any_registration();
  if (!active) co_return;
  earliest_repair_ = async::after(repair_pauses_.next().value());
  co_await spawn(*active);
}

// Stores a pair beside the one in force. If there are too many, the oldest whose rotation is over
// goes.
Task<bool> KeyRotation::keep(TunnelClientKeys keys) {
  auto changed = *state_.any_registration();
  auto& spare = changed.secrets.spare_keys;
  auto oldest =
      std::ranges::find_if(spare, [&](const auto& one) { return !is_running(one.public_key); });
  if (spare.size() >= most_spare_keys && oldest != spare.end()) spare.erase(oldest);
  spare.push_back(std::move(keys));
  co_return co_await active_.update(std::move(changed));
}

// Drops a spare pair that was not sent. The next change takes it out of the store.
void KeyRotation::forget(const TunnelClientPublicKey& key) {
  auto changed = std::make_shared<registration::Registration>(*state_.any_registration());
  std::erase_if(changed->secrets.spare_keys,
                [&](const auto& spare) { return spare.public_key == key; });
  state_.update_registration(std::move(changed));
}

bool KeyRotation::is_running(const TunnelClientPublicKey& key) const {
  return std::ranges::any_of(running_, [&](const auto& rotation) {
    auto running = rotation.lock();
    return running && running->key == key;
  });
}

std::vector<TunnelClientPublicKey> KeyRotation::keys_in_doubt() const {
  std::vector<TunnelClientPublicKey> keys;
  for (const auto& spare : state_.any_registration()->secrets.spare_keys) {
    if (!is_running(spare.public_key)) keys.push_back(spare.public_key);
  }
  return keys;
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
  if (!co_await keep(request->secrets.keys)) {
    forget(request->secrets.keys.public_key);
    co_return IpcStatus::StorageError;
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
  const auto active = state_.any_registration();
  const auto protocol = active->config.tunnel_key_data.tunnel_type;
  // An organisation's answer comes beside the tunnel, which works until the service has the new
  // key.
  if (protocol == settings::VaylTunnelProtocol::Wireguard && !active->config.organization())
    answer_due_ = async::after(longest_silence);
  return api_.call(std::move(request),
                   [this, running = std::move(running)](auto answered, Responder respond) mutable {
                     running.reset();
                     return conclude(std::move(answered), std::move(respond));
                   });
}

// ---- Ending ----

// Over WireGuard the new key ends the tunnel, and a consumer's answer with it.
Task<> KeyRotation::leave_silent_tunnel() {
  answer_due_ = async::never;
  if (!latest()) co_return;
  doubt_keys();
  co_await reconnect();
}

Task<> KeyRotation::conclude(Answered<Request> answered, Responder respond) {
  bool has_no_answer = !answered.result && is_in_doubt(answered.result.error());
  auto key = answered.request->secrets.keys.public_key;
  auto response = co_await on_answer(std::move(answered));
  if (has_no_answer && !response.is_success() && respond) {
    waiting_.emplace_back(std::move(respond), std::move(response), std::move(key));
    // A device that does not connect now would not fetch the registration by itself. If the actor's
    // queue is full, the client waits in vain.
    std::ignore = bus::try_send(registration::ForceFetchRegistration{});
  } else {
    if (respond) respond(response);
    if (!latest()) answer_clients(response);
  }
}

void KeyRotation::on_registration_fetched() {
  const bool is_repairing = latest() || next_repair_ <= async::now();
  if (!is_repairing) answer_clients(std::nullopt);
}

// A connection that stands is not made anew for another protocol, so no later attempt to connect
// would find the keys missing.
bool KeyRotation::is_protocol_due() const {
  const auto active = state_.any_registration();
  return active && !latest() &&
         active->config.tunnel_key_data.tunnel_type != configured_keys().tunnel_type;
}

void KeyRotation::answer_clients(const std::optional<IpcResponse>& response) {
  auto active = state_.any_registration();
  for (auto& [respond, failure, key] : std::exchange(waiting_, {})) {
    const bool has_succeeded = active && active->secrets.public_key == key;
    respond(response.value_or(has_succeeded ? IpcStatus::Success : failure));
  }
}

Task<IpcResponse> KeyRotation::on_answer(Answered<Request> answered) {
  if (!answered.result) {
    const auto& error = answered.result.error();
    const auto& key = answered.request->secrets.keys.public_key;
    // A fetch has told meanwhile that the service has the new keys.
    if (state_.any_registration()->secrets.public_key == key) co_return IpcStatus::Success;
    if (std::holds_alternative<api_request::Skipped>(error)) forget(key);
    if (!is_cancelled(error) && !invalidation_in(error)) {
      doubt_keys();
      if (is_protocol_due()) repair();
    }
    if (is_in_doubt(error)) co_await reconnect();
    co_return IpcStatus::of(error);
  }

  co_await use_token(answered.result->id, answered.result->token);
  IpcStatus status = IpcStatus::RegistrationMismatch;
  auto rotated_to = answered.request->tunnel_keys.tunnel_type;
  if (auto configured = configured_keys().tunnel_type; configured != rotated_to) {
    LOG_WARN("Discarding RotateKeys response for a superseded tunnel protocol")
        .with("rotated_to", rotated_to)
        .with("configured_protocol", configured);
    doubt_keys();
  } else {
    status = co_await apply(answered.request, *std::move(answered.result));
    if (status != IpcStatus::Success) {
      doubt_keys();
      const auto& key = answered.request->secrets.keys.public_key;
      if (state_.any_registration()->secrets.public_key != key) co_await reconnect();
      co_return status;
    }
  }
  co_await bus::send(registration::RotateKeysProcessed{state_.registration.value()});
  co_return status;
}

// Takes a new API token, whatever becomes of the rest of the answer: the service may refuse the old
// one from now on, and the device would count as deleted.
Task<> KeyRotation::use_token(std::string registration_id,
                              std::optional<identifiers::ApiToken> token) {
  auto changed = *state_.any_registration();
  auto& secrets = changed.secrets;
  if (!token || token == secrets.api_token || registration_id != secrets.registration_id.to_text())
    co_return;
  secrets.api_token = *token;
  co_await active_.update(std::move(changed));
}

Task<IpcStatus> KeyRotation::apply(std::shared_ptr<const Request> request,
                                   api_endpoints::VaylRegistrationResponse response) {
  auto inputs = request->secrets;
  if (response.fault) {
    LOG_WARN("Cannot read the RotateKeys response; only the keys change")
        .with("err", *response.fault);
    co_await use_keys_alone(std::move(request), std::move(response));
    co_return IpcStatus::InvalidApiResponse;
  }
  if (response.key != inputs.keys.public_key.to_text()) {
    LOG_WARN("RotateKeys response key mismatch with request public key");
    co_return IpcStatus::CriticalError;
  }
  const auto& account_id = request->context.account_id();
  if (!account_id) {
    LOG_WARN("RotateKeys response missing API token in request context");
    co_await use_keys_alone(std::move(request), std::move(response));
    co_return IpcStatus::CriticalError;
  }
  const auto as_read = response;
  auto pieces = VaylRegistrationResponseSecrets::from_response(response);
  std::visit([&](auto& account) { account.id = *account_id; }, response.account);
  auto config = std::move(response).into_registration_config(state_.config_name());
  if (!config) {
    LOG_ERROR("Failed to convert RotateKeys response to Registration").with("err", config.error());
    co_await use_keys_alone(std::move(request), as_read);
    co_return IpcStatus::CriticalError;
  }
  // The certificate and the token may have been renewed since the request was made.
  auto active = state_.any_registration();
  inputs.registration_persistence = active->secrets.registration_persistence;
  inputs.api_token = active->secrets.api_token;
  auto rotated = build_registration(*std::move(config), std::move(inputs), std::move(pieces));
  for (const auto& spare : active->secrets.spare_keys) {
    if (is_running(spare.public_key)) rotated.secrets.spare_keys.push_back(spare);
  }
  auto status = co_await active_.take_answer(std::move(rotated));
  if (status != IpcStatus::Success)
    LOG_WARN("RotateKeys update completed with non-success status").with("resp", status);
  co_return status;
}

// Brings the new keys into force with the registration as it is, because the service has answered.
// The old keys become spare ones, as it is not certain who has answered. Keys for another tunnel
// protocol need what the answer says of the edge; without that they stay spare ones.
Task<> KeyRotation::use_keys_alone(std::shared_ptr<const Request> request,
                                   api_endpoints::VaylRegistrationResponse response) {
  auto changed = *state_.any_registration();
  auto& [config, secrets, cache] = changed;
  const auto& keys = request->secrets.keys;
  if (!response.tunnel_key_data) response.tunnel_key_data = request->tunnel_keys;
  const bool is_whole = response.key == keys.public_key.to_text() && response.update_tunnel(config);
  if (!is_whole && config.tunnel_key_data.tunnel_type != request->tunnel_keys.tunnel_type)
    co_return;
  config.own_public_key = keys.public_key;
  std::erase_if(secrets.spare_keys,
                [&](const auto& spare) { return spare.public_key == keys.public_key; });
  secrets.spare_keys.emplace_back(secrets.public_key, secrets.secret_key);
  secrets.public_key = keys.public_key;
  secrets.secret_key = keys.secret_key;
  co_await active_.update(std::move(changed));
}

// The service may have the new key although its answer is lost. The tunnel has then ended without a
// word, and the fetch that accompanies the next attempt to connect finds that out.
void KeyRotation::doubt_keys() {
  if (state_.is<registration::Registered>())
    state_.set_silently(registration::Registered{due_for_refresh(*state_.any_registration())});
}

Task<> KeyRotation::reconnect() {
  ++lost_answers_;
  co_await bus::send(daemon_status::Reconnect{});
}

RegistrationTunnelKeys KeyRotation::configured_keys() const {
  return RegistrationTunnelKeys::for_protocol(state_.settings()->vayl_tunnel_protocol);
}

}  // namespace actor_configuration
