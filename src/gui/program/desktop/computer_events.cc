/*
 * Passes the computer's sleeping and waking on to the app's events. A socket notifier on the
 * watch's descriptor calls read_power() from Qt's loop, so no thread is needed. If the watch
 * cannot start, the object stays idle after one warning.
 */
#include "desktop/computer_events.h"

#include "events/log.h"

namespace desktop {

ComputerEvents::ComputerEvents(state::Events<host::PowerEvent>& power)
    : power_(power), watch_(power::Watch::start()) {
  if (!watch_) {
    LOG_WARN("The app does not hear what happens to the computer").with("err", watch_.error());
    return;
  }
  readable_.emplace(watch_->descriptor(), QSocketNotifier::Read);
  QObject::connect(&*readable_, &QSocketNotifier::activated, &*readable_, [this] { read_power(); });
}

void ComputerEvents::read_power() {
  const auto events = watch_->read_events();
  // A descriptor that has failed may stay readable, and the notifier would then fire again and
  // again.
  if (!events) return readable_->setEnabled(false);
  for (const power::Event event : *events) {
    // Other kinds of event are read and dropped.
    if (event == power::Event::will_sleep) tell(host::PowerEvent::sleep, "goes to sleep");
    if (event == power::Event::has_powered_on) tell(host::PowerEvent::wake, "is awake");
  }
}

void ComputerEvents::tell(host::PowerEvent event, std::string_view words) {
  LOG_INFO("The computer {}", words);
  power_.tell(event);
}

}  // namespace desktop
