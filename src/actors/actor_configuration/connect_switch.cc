/*
 * Carries out a request to turn the user's switch on or off. The handler logs the request, then
 * changes the preference or the pause as the current policy allows. After a successful "on" it
 * also hurries the registration fetch and sends a Connect, whether or not a setting changed. A
 * refusal goes back to the client with neither.
 */
#include "actor_configuration/connect_switch.h"

#include "actor_configuration/registration_fetch.h"
#include "bus/send.h"
#include "daemon_status/messages.h"
#include "device_info/device_info.h"
#include "device_info/identity.h"
#include "events/log.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"
#include "settings_manager/mutators.h"
#include "timing/duration.h"

namespace actor_configuration {

ConnectSwitch::ConnectSwitch(State& state, RegistrationFetch& fetch, bus::Inbox& inbox)
    : state_(state), fetch_(fetch) {
  inbox.handle(this, &ConnectSwitch::on_set_always_on);
}

Task<vayl_ipc::Outcome<>> ConnectSwitch::on_set_always_on(SetAlwaysOn request) {
  // Comes before the decision, so that refused requests are logged too, with the organisation as
  // it was when the user asked.
  co_await audit(request);
  auto outcome = co_await set_always_on(request.always_on);
  // A switch that is on already changes no settings, which would begin the next attempt.
  if (outcome && request.always_on) {
    fetch_.hasten();
    co_await bus::send(daemon_status::Connect{});
  }
  co_return outcome;
}

Task<vayl_ipc::Outcome<>> ConnectSwitch::set_always_on(bool always_on) {
  auto settings = state_.settings();
  const auto& manager = state_.manager;
  if (settings->switch_locked) {
    const auto& emergency = settings->emergency_disconnect;
    // The locked position is on, unless an emergency disconnect is in force. With `disconnect`
    // true, "on" is refused, while "off" succeeds and changes nothing.
    const bool locked_position = !(emergency && emergency->disconnect);
    if (always_on != locked_position) co_return std::unexpected(vayl_ipc::IpcStatus::NotAuthorized);
    co_return {};
  }
  if (!settings->auto_connect) {
    co_return outcome_of(
        co_await manager.update_user_prefs_with(settings_manager::set_always_on(always_on)));
  }
  if (always_on) co_return outcome_of(co_await manager.pause(std::nullopt));
  // With `auto_connect` at 600, a second "off" after 200 seconds succeeds, but the pause still
  // ends 400 seconds later.
  if (!settings->unpause_time.expired()) co_return {};  // a pause is not prolonged
  co_return outcome_of(
      co_await manager.pause(timing::duration_of<std::chrono::seconds>(*settings->auto_connect)));
}

// Unknown values are logged as "none" or as empty text, so a missing serial number or registration
// does not keep the toggle from being logged.
Task<> ConnectSwitch::audit(SetAlwaysOn request) const {
  auto serial_number = co_await device_info::get_serial_number();
  auto organization = state_.settings()->organization;
  auto registration = state_.any_registration();
  LOG_INFO_TO("structlog", "User toggled the switch")
      .with("event", "UserToggledV0")
      .with("toggle", request.always_on ? "on" : "off")
      .with("vayl_colo", request.colo.value_or("none"))
      .with("vayl_metal", request.metal_id.value_or("none"))
      .with("account_name", organization ? organization->name : "")
      .with("account_id", registration ? registration->config.account.id().to_text() : "")
      .with("hostname", device_info::get_device_name().value_or(""))
      .with("serial_number", serial_number.value_or(""));
}

}  // namespace actor_configuration
