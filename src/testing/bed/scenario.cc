/*
 * Ends each scenario: stops the daemon if it was started, then launchd, and after a failure prints
 * logs and requests. Stopping comes before the check for failures, so one recorded while stopping
 * also brings out the logs. A log that cannot be read is shown as empty.
 */
#include "bed/scenario.h"

#include <iostream>

#include "fs/file.h"
#include "paths/paths.h"
#include "platform/paths.h"

namespace bed {

namespace {

// A log of 20,000 bytes is shown from byte 8,000; one of 5,000 gives the offset 0 and is shown
// whole.
std::string end_of(const std::string& log) {
  constexpr std::size_t shown = 12'000;
  return log.substr(log.size() - std::min(log.size(), shown));
}

std::string read_file(const std::string& path) {
  return fs::read_to_string_nofollow(path).value_or("");
}
std::string read_below_root(const std::string& path) { return read_file(platform::resolve(path)); }

}  // namespace

void Scenario::TearDown() {
  if (mac.daemon_started()) mac.stop_daemon();
  mac.stop_launchd();
  if (!HasFailure()) return;

  std::cout << "---- The daemon's log ends:\n"
            << end_of(mac.daemon_log()) << "---- That of the updater ends:\n"
            << end_of(read_file(paths::updater_log_path()))
            << "---- That of the app and the extension ends:\n"
            << end_of(read_below_root("/var/log/system.log")) << "---- The service was asked:\n";
  for (const Request& request : bed.requests()) {
    std::cout << request.status << ' ' << request.kind << ' ' << request.host << request.path
              << '\n';
  }
  std::cout << "---- The test bed's log:\n" << read_below_root("/testbed/log");
}

}  // namespace bed
