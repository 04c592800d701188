/*
 * Turns what two system watches report through their descriptors into the app's events for sleep,
 * waking and recovery. Qt's notifiers call the read methods from the event loop when a descriptor
 * is readable, and those pass on what matters.
 */
#include "desktop/computer_events.h"

#include "events/log.h"

namespace desktop {

ComputerEvents::ComputerEvents(state::Events<host::PowerEvent>& power, state::Events<>& recovery)
    : power_(power),
      recovery_(recovery),
      power_watch_(power::Watch::start()),
      recovery_watch_(platform::RecoveryWatch::start()) {
  const auto listen = [](std::optional<QSocketNotifier>& readable, const auto& watch, auto read) {
    // A watch that could not start leaves its notifier empty; the app runs on without those
    // events.
    if (!watch) {
      LOG_WARN("The app does not hear what happens to the computer").with("err", watch.error());
      return;
    }
    readable.emplace(watch->descriptor(), QSocketNotifier::Read);
    QObject::connect(&*readable, &QSocketNotifier::activated, &*readable, read);
  };
  listen(power_readable_, power_watch_, [this] { read_power(); });
  listen(recovery_readable_, recovery_watch_, [this] { read_recovery(); });
}

void ComputerEvents::read_power() {
  const auto events = power_watch_->read_events();
  // The notifier fires as long as the descriptor is readable, so after a failed read it could fire
  // without end.
  if (!events) return power_readable_->setEnabled(false);
  for (const power::Event event : *events) {
    if (event == power::Event::will_sleep) tell(host::PowerEvent::sleep, "goes to sleep");
    if (event == power::Event::has_powered_on) tell(host::PowerEvent::wake, "is awake");
  }
}

void ComputerEvents::tell(host::PowerEvent event, std::string_view words) {
  LOG_INFO("The computer {}", words);
  power_.tell(event);
}

void ComputerEvents::read_recovery() {
  const auto has_recovered = recovery_watch_->has_recovered();
  if (!has_recovered) return recovery_readable_->setEnabled(false);
  if (*has_recovered) recovery_.tell();
}

}  // namespace desktop
