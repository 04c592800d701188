/*
 * Loads a plug-in at run time, so that the app also starts where it is missing, and watches the
 * descriptor that it returns. Qt's loop then calls read(), which tells the app. Without the
 * plug-in there is one warning and no events.
 */
#include "desktop/system_recovery.h"

#include <dlfcn.h>

#include "events/log.h"
#include "paths/bundle.h"
#include "sysrecover/sysrecover.h"

namespace desktop {

SystemRecovery::SystemRecovery(state::Events<>& recovery) : recovery_(recovery) {
  // Not closed again, since `read_` points into it.
  void* plugin = ::dlopen(paths::bundled_library("sysrecover").c_str(), RTLD_NOW | RTLD_LOCAL);
  const auto start = reinterpret_cast<decltype(&sysrecover_start)>(
      plugin ? ::dlsym(plugin, "sysrecover_start") : nullptr);
  read_ = reinterpret_cast<decltype(&sysrecover_read)>(plugin ? ::dlsym(plugin, "sysrecover_read")
                                                              : nullptr);
  // Started only if it can be read as well; a missing function counts like a failed start.
  const int descriptor = start && read_ ? start() : -1;
  if (descriptor < 0) {
    LOG_WARN("The app does not hear when the system has recovered");
    return;
  }
  readable_.emplace(descriptor, QSocketNotifier::Read);
  QObject::connect(&*readable_, &QSocketNotifier::activated, &*readable_, [this] { read(); });
}

void SystemRecovery::read() {
  const int has_recovered = read_();
  // Below zero the source has failed and would keep waking the loop; zero means there is nothing
  // to tell.
  if (has_recovered < 0) readable_->setEnabled(false);
  if (has_recovered > 0) recovery_.tell();
}

}  // namespace desktop
