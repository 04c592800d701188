/*
 * Turns a watch on a folder into the question whether one file in it was written. start() needs no
 * recovery to have happened, and has_recovered() looks through the events read since.
 */
#include <algorithm>

#include "platform/paths.h"
#include "platform/recovery.h"

namespace platform {

Result<RecoveryWatch> RecoveryWatch::start() {
  auto directory = DirectoryWatch::start(resolve("/var/db/platform/recovery"));
  if (!directory) return std::unexpected(directory.error());
  return RecoveryWatch(std::move(*directory));
}

Result<bool> RecoveryWatch::has_recovered() {
  auto events = directory_.read_events();
  if (!events) return std::unexpected(events.error());
  // Several events read together count as one recovery, and removing the file is none.
  return std::ranges::any_of(*events, [](const FileEvent& event) {
    return event.name == "recovered" && event.kind != FileEvent::removed;
  });
}

}  // namespace platform
