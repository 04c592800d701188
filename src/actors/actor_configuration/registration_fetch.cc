#include "actor_configuration/registration_fetch.h"

#include "actor_configuration/key_rotation.h"
#include "actor_configuration/virtual_networks.h"
#include "error/try.h"
#include "events/log.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"

namespace actor_configuration {

using api_endpoints::VaylRegistrationResponse;
using registration::RefreshInProgress;
using registration::Registered;
using registration::Registration;

constexpr std::chrono::seconds fetch_delay{10};
constexpr std::chrono::seconds until_key_check{10};
const backoff::Exponential between_retries = {
    .min_delay = std::chrono::minutes(1), .max_delay = std::chrono::hours(1), .jitter = true};

RegistrationFetch::Attempts::Attempts()
    : pauses(backoff::Exponential{.min_delay = std::chrono::seconds(30),
                                  .max_delay = std::chrono::hours(1),
                                  .jitter = true}) {}

RegistrationFetch::RegistrationFetch(State& state, ApiRequests& api, ActiveRegistration& active,
                                     KeyRotation& rotation, bus::Inbox& inbox)
    : state_(state), api_(api), active_(active), rotation_(rotation), retries_(between_retries) {
  inbox.handle(this, &RegistrationFetch::on_force_fetch);
  inbox.handle([this](registration::ForceFetchRegistrationImmediate) {
    if (!state_.is_frozen_for("ForceFetchRegistrationImmediate")) flush();
  });
  inbox.handle(this, &RegistrationFetch::on_pull_new_config);
  inbox.handle(this, &RegistrationFetch::on_alternate_network_changed);
  inbox.handle(this, &RegistrationFetch::on_connection_in_progress);
  inbox.handle(this, &RegistrationFetch::on_virtual_network_refused);
  inbox.handle(this, &RegistrationFetch::on_network_changed);
  inbox.handle(this, &RegistrationFetch::on_status_changed);
  serve(inbox, this, &RegistrationFetch::on_refresh_registration);
}

// ---- When ----

void RegistrationFetch::on_force_fetch(registration::ForceFetchRegistration) {
  if (state_.is_frozen_for("ForceFetchRegistration") || !state_.any_registration()) return;
  if (deadline_ == async::never) deadline_ = async::after(fetch_delay);
}

void RegistrationFetch::on_pull_new_config(registration::PullNewRegistrationConfig) {
  if (auto active = state_.any_registration()) {
    LOG_DEBUG("Pulling new registration config").with("id", active->secrets.registration_id);
    flush();
  } else {
    LOG_DEBUG("Cannot pull new config for missing registration");
  }
}

void RegistrationFetch::on_alternate_network_changed(
    const managed_networks::AlternateNetworkChanged& update) {
  if (std::exchange(state_.alternate_network, update.name) == update.name) return;
  LOG_INFO("Detected alternate network").with("name", update.name);
  flush();
}

void RegistrationFetch::on_connection_in_progress(daemon_status::ConnectionInProgress) {
  auto active = state_.any_registration();
  if (!state_.is<Registered>() || !active->config.needs_refresh()) return;
  // A service that has just failed to answer is left alone for a while. It is asked once about each
  // rotation without an answer, since that may be what keeps the device from connecting.
  const bool has_lost_answer =
      std::exchange(lost_answers_, rotation_.lost_answers()) != rotation_.lost_answers();
  if (attempts_.has_fetch_failed && attempts_.next_check != async::never &&
      async::now() < attempts_.next_check && !has_lost_answer)
    return;
  LOG_INFO("Detected registration needs refresh")
      .with("reg.config.valid_until", active->config.valid_until);
  if (!state_.is_frozen) state_.set_silently(RefreshInProgress{active});
  flush();
}

void RegistrationFetch::on_virtual_network_refused(
    const registration::VirtualNetworkRefused& command) {
  if (!is_active_registration(state_, command.registration_id)) return;
  LOG_WARN("The server refused the virtual network; fetching the registration again")
      .with("refused", command.refused);
  flush();
}

Served RegistrationFetch::on_refresh_registration(ConfigRequest<request::RefreshRegistration>) {
  CO_TRY(state_.ensure_not_frozen());
  auto active = state_.any_registration();
  if (!active) co_return IpcStatus::Success;
  co_return StateRequestOutcome([this, active](Responder respond) {
    waiting_.push_back(std::move(respond));
    fetch(*active);
  });
}

// A check waits for an attempt to connect. That may not come for long, as in a trusted network.
async::Instant RegistrationFetch::next_attempt() const {
  if (attempts_.next_check == async::never) return next_retry_;
  return is_connecting_ ? attempts_.next_check : std::max(attempts_.next_check, next_retry_);
}

void RegistrationFetch::flush() {
  deadline_ = async::never;
  if (attempts_.next_check != async::never)
    attempts_.next_check = async::after(attempts_.pauses.next().value());
  if (state_.is_frozen) {
    LOG_DEBUG("Skipping registration fetch while registration is frozen");
    if (next_retry_ != async::never) next_retry_ = async::after(retries_.next().value());
  } else if (auto active = state_.any_registration()) {
    fetch(*active);
  } else {
    next_retry_ = async::never;  // there is nothing left to fetch
  }
}

// ---- Fetching ----

void RegistrationFetch::fetch(const Registration& registration) {
  LOG_DEBUG("Fetching registration config").with("id", registration.secrets.registration_id);
  deadline_ = next_retry_ = async::never;
  const std::uint64_t number = ++fetches_;
  KeysWhenAsked keys{registration.secrets.public_key, rotation_.keys_in_doubt()};
  api_.call(Request{api_session::session_of(registration), state_.alternate_network},
            [this, number, keys = std::move(keys)](auto answered) {
              return on_fetched(std::move(answered), number, keys);
            })
      .deliver([this, number](const IpcResponse& response) {
        if (number != fetches_) return;
        follow_up(response.is_success());
        answer_clients(response);
        rotation_.on_registration_fetched();
      });
}

void RegistrationFetch::follow_up(bool has_succeeded) {
  if (has_succeeded) {
    retries_ = backoff::Delays(between_retries);
  } else if (state_.any_registration()) {
    next_retry_ = async::after(retries_.next().value());
  }
}

void RegistrationFetch::answer_clients(const IpcResponse& response) {
  for (Responder& respond : std::exchange(waiting_, {})) respond(response);
}

Task<IpcResponse> RegistrationFetch::on_fetched(Answered<Request> answered, std::uint64_t number,
                                                KeysWhenAsked keys) {
  if (!answered.result) {
    const auto& error = answered.result.error();
    bool is_superseded = is_cancelled(error) && number != fetches_;
    attempts_.has_fetch_failed |= !is_superseded;
    // If the service has refused the registration, a command of its own ends it, unless a freeze
    // drops that.
    bool is_going = invalidation_in(error) && !state_.is_frozen;
    if (!is_superseded && !is_going)
      state_.end_refresh(due_for_refresh(*state_.any_registration()));
    co_return IpcStatus::of(error);
  }
  auto status = co_await apply_fetched(*std::move(answered.result), std::move(keys));
  const auto active = state_.any_registration();
  // One that is still due would be fetched again with each attempt to connect.
  attempts_.has_fetch_failed = status != IpcStatus::Success || active->config.needs_refresh();
  state_.end_refresh(active);
  co_return status;
}

Task<IpcStatus> RegistrationFetch::apply_fetched(VaylRegistrationResponse response,
                                                 KeysWhenAsked keys) {
  auto updated = active_.updated_by(std::move(response));
  if (!updated) {
    LOG_WARN("Failed to convert API response to RegistrationConfig").with("err", updated.error());
    co_return IpcStatus::InvalidApiResponse;
  }
  if (is_outdated(*updated, keys.in_force)) co_return IpcStatus::Success;
  // Drops the spare keys of lost rotations: if one of them had arrived, the service would name its
  // key.
  std::erase_if(updated->secrets.spare_keys, [&](const auto& spare) {
    return spare.public_key != updated->config.own_public_key &&
           std::ranges::count(keys.in_doubt, spare.public_key) > 0;
  });
  auto status = co_await active_.take_answer(*updated);
  auto configured = state_.settings()->vayl_tunnel_protocol;
  auto registered = updated->config.tunnel_key_data.tunnel_type;
  if (status == IpcStatus::Success && configured != registered) {
    LOG_WARN("Registration tunnel protocol differs from settings. Rotating keys")
        .with("configured_protocol", configured)
        .with("registration_protocol", registered);
    rotation_.repair();
  }
  co_return status;
}

// ---- While the device cannot connect ----

void RegistrationFetch::on_network_changed(const network_info::NetworkInfoChanged& update) {
  using enum network_info::NetworkChangeDisposition;
  if (!update.changes.contains(PrimaryInterfacesChanged) && !update.changes.contains(SsidChanged))
    return;
  attempts_ = {};
  if (is_connecting_) attempts_.next_check = async::after(until_key_check);
}

// However often somebody asks, the next check is not put off.
void RegistrationFetch::hasten() {
  if (attempts_.next_check == async::never) return;
  attempts_.next_check = std::min(attempts_.next_check, async::after(until_key_check));
  attempts_.pauses = Attempts().pauses;
}

// Between two attempts the status is Unable and then, for a moment, Disconnected. The same statuses
// last while nothing is tried, which is why checks wait for the next attempt.
void RegistrationFetch::on_status_changed(const daemon_status::StatusChanged& update) {
  const auto& status = update.status;
  is_connecting_ = std::holds_alternative<daemon_status::Connecting>(status);
  const bool is_switched_off = std::holds_alternative<daemon_status::Disconnected>(status) &&
                               !settings::is_switched_on(*state_.settings());
  if (is_switched_off || std::holds_alternative<daemon_status::Connected>(status)) {
    attempts_ = {};
  } else if (is_connecting_ && attempts_.next_check == async::never) {
    attempts_.next_check = async::after(until_key_check);
  }
}

}  // namespace actor_configuration
