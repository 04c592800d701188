/*
 * Keeps the decision as one word in a file below the root, read anew at each call; a missing file
 * or an unknown word counts as granted.
 */
#include "platform/notification_permission.h"

#include <fstream>
#include <string>

#include "platform/paths.h"

namespace platform {

namespace {

std::string file() { return resolve("/var/db/platform/notifications"); }

}  // namespace

NotificationPermission notification_permission() {
  std::string decision;
  std::ifstream(file()) >> decision;
  return decision == "undecided" ? NotificationPermission::undecided
         : decision == "denied"  ? NotificationPermission::denied
                                 : NotificationPermission::granted;
}

void ask_for_notifications() {
  // Only an undecided file is rewritten, so a denial stays.
  if (notification_permission() == NotificationPermission::undecided)
    std::ofstream(file()) << "granted";
}

}  // namespace platform
