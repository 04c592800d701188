/*
 * Moves the end time of a log later through a settings mutator and puts the former value back,
 * with before_ and during_ as the record of what was changed.
 */
#include "actor_debugging/timed_log.h"

#include "settings/global_configuration.h"

namespace actor_debugging {

async::Task<bool> TimedLog::extend(settings_manager::VaylSettingsManager settings,
                                   async::Duration length) {
  before_ = during_ = (*settings.configuration().value()).*setting_;
  auto end = async::wall_now() + length;
  // A log that runs until 13:00 needs no change for an end at 12:10; during_ then equals before_,
  // so restore() does nothing.
  if (before_.time >= end) co_return true;
  during_ = {end};
  co_return (co_await settings.update_user_prefs_with(mutator_(during_))).has_value();
}

async::Task<bool> TimedLog::restore(settings_manager::VaylSettingsManager settings) {
  if (during_ == before_ || (*settings.configuration().value()).*setting_ != during_)
    co_return true;
  settings::FutureSystemTime until = before_.enabled() ? before_ : settings::FutureSystemTime();
  co_return (co_await settings.update_user_prefs_with(mutator_(until))).has_value();
}

}  // namespace actor_debugging
