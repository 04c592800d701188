/*
 * Takes back the user's access to the local network once a status update shows that the connection
 * has ended, unless the access was granted for a number of minutes.
 */
#include "actor_configuration/lan_access.h"

#include "events/log.h"
#include "settings/global_configuration.h"

namespace actor_configuration {

using settings::LanAllowType;

namespace {

bool ends_connection(const daemon_status::DaemonStatus& status) {
  if (std::holds_alternative<daemon_status::Unable>(status)) return true;
  const auto* disconnected = std::get_if<daemon_status::Disconnected>(&status);
  if (!disconnected) return false;
  const auto* change = std::get_if<daemon_status::SettingsChanged>(&disconnected->reason);
  // A settings change that carries no previous settings counts as an end, just like a
  // disconnection for another reason.
  if (!change || !change->previous) return true;

  // Granting the access makes the tunnel reconnect, which must not take it back.
  const auto& before = **change->previous;
  const auto& now = *change->current;
  // With lan_access_time none before and set now, the change is the grant and the access stays.
  // From set to none, or with another setting changed, it is an end; equal settings are not.
  bool is_the_grant = before.lan_access_time.is_none() && !now.lan_access_time.is_none();
  return !is_the_grant && before != now;
}

}  // namespace

LanAccess::LanAccess(State& state, bus::Inbox& inbox) : state_(state) {
  inbox.handle(this, &LanAccess::on_status_changed);
}

async::Task<> LanAccess::on_status_changed(daemon_status::StatusChanged update) {
  auto settings = state_.settings();
  if (settings->lan_access_time.is_none() || !ends_connection(update.status)) co_return;
  const auto& minutes = settings->lan_allow_settings.minutes;
  if (minutes && minutes->get().kind() == LanAllowType::ForDuration) co_return;
  if (auto ended = co_await state_.manager.allow_lan_access(LanAllowType::not_allowed()); !ended)
    LOG_WARN("Failed to revert LAN access setting on disconnect").with("err", ended.error());
}

}  // namespace actor_configuration
