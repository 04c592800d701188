#include "bed/scenario.h"

#include <iostream>

#include "fs/file.h"
#include "platform/paths.h"

namespace bed {

void Scenario::TearDown() {
  if (mac.daemon_started()) mac.stop_daemon();
  if (!HasFailure()) return;

  constexpr std::size_t shown = 12'000;
  const std::string log = mac.daemon_log();
  std::cout << "---- The daemon's log ends:\n"
            << log.substr(log.size() - std::min(log.size(), shown))
            << "---- The service was asked:\n";
  for (const Request& request : bed.requests()) {
    std::cout << request.status << ' ' << request.kind << ' ' << request.host << request.path
              << '\n';
  }
  std::cout << "---- The test bed's log:\n"
            << fs::read_to_string_nofollow(platform::resolve("/testbed/log")).value_or("");
}

}  // namespace bed
