/*
 * Asks for a new registration when a change of settings or of the network may alter which
 * endpoints the service grants. The actor keeps the last configuration and registration, both
 * refreshed by messages, and compares each new configuration with the one it replaces. Both
 * handlers ask through request_registration_fetch, which does nothing without acceleration
 * settings. A settings change is then logged with the time the former endpoints had lasted.
 */
#include "actor_global_acceleration/global_acceleration_actor.h"

#include "actor_global_acceleration/changes.h"
#include "bus/send.h"
#include "events/log.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"

namespace actor_global_acceleration {

using async::Task;
using network_info::NetworkChangeDisposition;

GlobalAccelerationActor::GlobalAccelerationActor(
    const async::WatchReceiver<registration::RegistrationState>& registration,
    const settings::ConfigurationReceiver& configuration)
    : Actor(bus::ActorName::GlobalAcceleration),
      configuration_(configuration.value()),
      registration_(registration.value()) {
  LOG_DEBUG("Initializing Global Acceleration actor");
  inbox.handle(this, &GlobalAccelerationActor::on_settings_changed);
  inbox.handle(this, &GlobalAccelerationActor::on_network_info_changed);
  inbox.handle(
      [this](const registration::RegistrationChanged& update) { registration_ = update.state; });
}

Task<> GlobalAccelerationActor::on_settings_changed(settings_manager::SettingsChanged update) {
  // Both configurations are held in locals, so the comparisons after the co_awaits still use this
  // pair, even if configuration_ should be replaced meanwhile.
  const auto before = std::exchange(configuration_, update.configuration);
  const auto after = configuration_;
  if (needs_fetch(*before, *after)) {
    LOG_DEBUG("Triggering fetch after settings change");
    co_await request_registration_fetch();
  }
  // Covers the main switch, which needs_fetch does not look at. An update that meets both
  // conditions asks twice.
  if (after->global_acceleration &&
      settings::is_switched_on(*before) != settings::is_switched_on(*after))
    co_await request_registration_fetch();

  const async::Instant now = async::now();
  // Has to be computed before decision_since_ moves, or the log would get zero for a change of
  // endpoints. The cast drops fractions: 7.9 seconds become 7.
  const auto dwell = std::chrono::duration_cast<std::chrono::seconds>(now - decision_since_);
  // Restarts the period without a registration too, when nothing is logged, so a later dwell does
  // not reach back past this change.
  if (selects_other_endpoints(*before, *after)) decision_since_ = now;
  if (auto registration = registration_.get_registration())
    record_settings_change(*before, *after, registration->config.account.id(), dwell);
}

Task<> GlobalAccelerationActor::on_network_info_changed(network_info::NetworkInfoChanged update) {
  if (!configuration_->global_acceleration) co_return;
  // The loop goes on after a match: SsidChanged together with CaptiveNetworkDetected asks twice.
  for (NetworkChangeDisposition change : update.changes.dispositions) {
    switch (change) {
      case NetworkChangeDisposition::PrimaryInterfacesChanged:
      case NetworkChangeDisposition::Ipv4PrimaryInterfaceChanged:
      case NetworkChangeDisposition::Ipv6PrimaryInterfaceChanged:
      case NetworkChangeDisposition::SsidChanged:
      case NetworkChangeDisposition::CaptiveNetworkDetected:
        LOG_DEBUG("Triggering fetch after network change").with("change", change);
        co_await request_registration_fetch();
        break;
      default:
        break;
    }
  }
}

// Requests that come within a few seconds lead to one fetch.
Task<> GlobalAccelerationActor::request_registration_fetch() const {
  // Can be reached from a settings change as well: dropping an override makes needs_fetch true
  // even if there were no acceleration settings at all.
  if (!configuration_->global_acceleration) {
    LOG_DEBUG("No GA config, skipping fetch");
  } else if (!co_await bus::send(registration::ForceFetchRegistration{})) {
    LOG_ERROR("Failed to request registration config fetch").with("err", "there is no bus");
  }
}

}  // namespace actor_global_acceleration
