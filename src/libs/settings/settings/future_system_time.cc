#include "settings/future_system_time.h"

#include "async/time.h"

namespace settings {

std::optional<timing::WallTime> FutureSystemTime::end_time() const {
  return time && *time >= async::wall_now() ? time : std::nullopt;
}

std::string FutureSystemTime::to_debug() const {
  std::string shown = time ? "Some(" + timing::DateTime(*time).to_text() + ")" : "None";
  return "FutureSystemTime(" + shown + ")";
}

}  // namespace settings
