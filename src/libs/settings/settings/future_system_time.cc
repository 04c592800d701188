#include "settings/future_system_time.h"

#include "async/time.h"

namespace settings {

std::optional<timing::WallTime> FutureSystemTime::end_time() const {
  const auto now = async::wall_now();
  return time && *time >= now && *time - longest <= now ? time : std::nullopt;
}

std::string FutureSystemTime::to_debug() const {
  std::string shown = time ? "Some(" + timing::DateTime(*time).to_text() + ")" : "None";
  return "FutureSystemTime(" + shown + ")";
}

}  // namespace settings
