/*
 * Sets up crash reporting and then the panic hook, in the same way for each kind of process; only
 * the event source differs.
 */
#include "panic_logger/panic_logger.h"

#include "panic_logger/panic_hook.h"

namespace panic_logger {

namespace {

CrashReporterGuard install_for(EventSource source) {
  // Crash reporting comes first, so that it is set up for any panic that the hook reports.
  auto guard = setup_crash_reporting(source);
  install_panic_hook();
  return guard;
}

}  // namespace

CrashReporterGuard install() { return install_for(EventSource::Daemon); }
CrashReporterGuard install_for_updater() { return install_for(EventSource::Updater); }
CrashReporterGuard install_for_packet_tunnel() { return install_for(EventSource::PacketTunnel); }
CrashReporterGuard install_for_app() { return install_for(EventSource::Gui); }

}  // namespace panic_logger
