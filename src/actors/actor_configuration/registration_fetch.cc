/*
 * Decides when the registration is fetched again, sends the request and takes the answer into the
 * state. The handlers either ask times_ for a later fetch or call flush, which fetches at once
 * unless the registration is frozen or gone. Each fetch has a number: on_fetched takes in the
 * answer first, then the deliver callback plans retries, answers the waiting clients and tells the
 * rotation, all of it only for the latest number. The keys noted with the request show whether a
 * rotation has overtaken the answer.
 */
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

RegistrationFetch::RegistrationFetch(State& state, ApiRequests& api, ActiveRegistration& active,
                                     KeyRotation& rotation, bus::Inbox& inbox)
    : state_(state), api_(api), active_(active), rotation_(rotation) {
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

// ---- Reasons to fetch ----

void RegistrationFetch::on_force_fetch(registration::ForceFetchRegistration) {
  if (state_.is_frozen_for("ForceFetchRegistration") || !state_.any_registration()) return;
  times_.request();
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
  // The name is stored even while the registration is frozen, so that the next request carries it.
  // Two updates that both name "office" cause one fetch, since the second finds its own name.
  if (std::exchange(state_.alternate_network, update.name) == update.name) return;
  LOG_INFO("Detected alternate network").with("name", update.name);
  flush();
}

void RegistrationFetch::on_connection_in_progress(daemon_status::ConnectionInProgress) {
  auto active = state_.any_registration();
  // RefreshInProgress is not Registered, so further attempts to connect start no second refresh
  // while one is running.
  if (!state_.is<Registered>() || !active->config.needs_refresh()) return;
  // A service that has just failed to answer is left alone for a while. It is asked once about each
  // rotation without an answer, since that may be what keeps the device from connecting.
  const bool has_lost_answer =
      std::exchange(lost_answers_, rotation_.lost_answers()) != rotation_.lost_answers();
  // The exchange has noted the count by now, also when this returns. With 0 noted and 1 counted
  // one fetch gets through; the next attempt compares 1 with 1 and is held back again.
  if (times_.is_too_soon() && !has_lost_answer) return;
  LOG_INFO("Detected registration needs refresh")
      .with("reg.config.valid_until", active->config.valid_until);
  // While frozen, flush fetches nothing, so there would be no fetch to end the state
  // RefreshInProgress.
  if (!state_.is_frozen) state_.set_silently(RefreshInProgress{active});
  flush();
}

void RegistrationFetch::on_virtual_network_refused(
    const registration::VirtualNetworkRefused& command) {
  // The command may be about a registration that has been replaced since; a fetch for the present
  // one would tell nothing about it.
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
    // Queued before the fetch starts. Whichever fetch is the latest when it ends answers this
    // client together with the others.
    waiting_.push_back(std::move(respond));
    fetch(*active);
  });
}

void RegistrationFetch::flush() {
  times_.plan_next_check();
  if (state_.is_frozen) {
    LOG_DEBUG("Skipping registration fetch while registration is frozen");
    times_.skip();
  } else if (auto active = state_.any_registration()) {
    fetch(*active);
  } else {
    times_.clear();
  }
}

// ---- Fetching ----

void RegistrationFetch::fetch(const Registration& registration) {
  LOG_DEBUG("Fetching registration config").with("id", registration.secrets.registration_id);
  // This fetch covers whatever was due, so a forced one that still waits for its ten seconds does
  // not follow it.
  times_.clear();
  const std::uint64_t number = ++fetches_;
  // Noted now, because a rotation may change the keys before the answer comes.
  KeysWhenAsked keys{registration.secrets.public_key, rotation_.keys_in_doubt()};
  api_.call(Request{api_session::session_of(registration), state_.alternate_network},
            [this, number, keys = std::move(keys)](auto answered) {
              return on_fetched(std::move(answered), number, keys);
            })
      .deliver([this, number](const IpcResponse& response) {
        // If fetch 2 has replaced fetch 1, the callback of 1 ends here and its client stays in
        // waiting_ until 2 is done.
        if (number != fetches_) return;
        // A failure is retried only while there is a registration; otherwise the retry would come
        // due with nothing to fetch.
        if (response.is_success()) {
          times_.end_retries();
        } else if (state_.any_registration()) {
          times_.retry();
        }
        answer_clients(response);
        // Told after failures too. A successful answer has been applied by then, so the rotation
        // finds the keys that it has brought.
        rotation_.on_registration_fetched();
      });
}

void RegistrationFetch::answer_clients(const IpcResponse& response) {
  // The list is emptied before the first call, so that a request made in the course of it joins a
  // new list and not the one being walked.
  for (Responder& respond : std::exchange(waiting_, {})) respond(response);
}

Task<IpcResponse> RegistrationFetch::on_fetched(Answered<Request> answered, std::uint64_t number,
                                                KeysWhenAsked keys) {
  if (!answered.result) {
    const auto& error = answered.result.error();
    // Cancelled alone is not enough: if no newer fetch has begun, nobody else would end the
    // refresh, and it has to end here.
    bool is_superseded = is_cancelled(error) && number != fetches_;
    if (!is_superseded) times_.set_last_was_useless(true);
    // If the service has refused the registration, a command of its own ends it, unless a freeze
    // drops that.
    bool is_going = invalidation_in(error) && !state_.is_frozen;
    if (!is_superseded && !is_going)
      state_.end_refresh(due_for_refresh(*state_.any_registration()));
    co_return IpcStatus::of(error);
  }
  auto status = co_await apply_fetched(*std::move(answered.result), std::move(keys));
  // Read again after the wait, since applying the answer may have replaced the registration.
  const auto active = state_.any_registration();
  // One that is still due would be fetched again with each attempt to connect.
  times_.set_last_was_useless(status != IpcStatus::Success || active->config.needs_refresh());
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
  // An answer written before a rotation took effect would bring the old key back. It is left
  // aside, and the client still hears of success.
  if (is_outdated(*updated, keys.in_force)) co_return IpcStatus::Success;
  // Drops the spare keys of lost rotations: if one of them had arrived, the service would name its
  // key.
  std::erase_if(updated->secrets.spare_keys, [&](const auto& spare) {
    // Keeps the spare that the answer names, as that is the key to use from now on, and any spare
    // that was not yet in doubt when the request was made: this answer proves nothing about it.
    return spare.public_key != updated->config.own_public_key &&
           std::ranges::count(keys.in_doubt, spare.public_key) > 0;
  });
  auto status = co_await active_.take_answer(*updated);
  auto configured = state_.settings()->vayl_tunnel_protocol;
  auto registered = updated->config.tunnel_key_data.tunnel_type;
  // If the settings say Wireguard and the service has registered Masque, for example, another
  // rotation asks for the configured one. Not after a failure, when the answer has not been taken
  // in.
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
  if (update.changes.contains(PrimaryInterfacesChanged) || update.changes.contains(SsidChanged))
    times_.restart_checks();
}

// Between two attempts the status is Unable and then, for a moment, Disconnected. The same statuses
// last while nothing is tried, which is why checks wait for the next attempt.
void RegistrationFetch::on_status_changed(const daemon_status::StatusChanged& update) {
  const auto& status = update.status;
  times_.follow_attempts(std::holds_alternative<daemon_status::Connecting>(status));
  // Disconnected alone does not count as rest, because it also appears between two attempts; the
  // connection has to be switched off as well.
  const bool is_switched_off = std::holds_alternative<daemon_status::Disconnected>(status) &&
                               !settings::is_switched_on(*state_.settings());
  if (is_switched_off || std::holds_alternative<daemon_status::Connected>(status))
    times_.restart_checks();
}

}  // namespace actor_configuration
