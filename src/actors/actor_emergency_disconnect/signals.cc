/*
 * Merges the last signals of three sources into one update. Among those that say disconnect, the
 * local file wins over the external signal, and that over the API. If none says so, the API comes
 * first and the local file last. The update carries the winner's time and poll interval, together
 * with the set of sources that disconnect now.
 */
#include "actor_emergency_disconnect/signals.h"

#include "events/log.h"
#include "record/describe.h"

namespace actor_emergency_disconnect {

using settings::EmergencyDisconnectUpdate;
using Source = settings::EmergencyDisconnectSource;

namespace {

bool disconnects(const std::optional<Signal>& signal) { return signal && signal->disconnect; }

}  // namespace

std::string flag_of(const std::optional<Signal>& signal) {
  return record::to_debug(signal ? std::optional(signal->disconnect) : std::nullopt);
}

settings::EmergencyDisconnectSources Signals::active_sources() const {
  settings::EmergencyDisconnectSources active;
  if (disconnects(api)) active.insert(Source::Api);
  if (disconnects(external)) active.insert(Source::External);
  if (disconnects(local_file)) active.insert(Source::LocalFile);
  return active;
}

EmergencyDisconnectUpdate Signals::decide() const {
  auto taken = [this](const Signal& signal, Source source) {
    return EmergencyDisconnectUpdate{signal.disconnect, signal.timestamp, signal.poll_interval,
                                     source, active_sources()};
  };
  if (disconnects(local_file)) {
    LOG_DEBUG(
        "Using active local file emergency disconnect state (supersedes external: {}, API: {})",
        flag_of(external), flag_of(api));
    return taken(*local_file, Source::LocalFile);
  }
  if (disconnects(external)) {
    LOG_DEBUG("Using active external emergency signal state: {} (supersedes API state: {})", true,
              flag_of(api));
    return taken(*external, Source::External);
  }
  // From here on only the API can still say disconnect, so this branch serves both its true and
  // its false. With api true and the others false or absent, the result is a disconnect from
  // Source::Api, with Api alone in the active set.
  if (api) {
    LOG_DEBUG("Using API emergency disconnect state: {}", api->disconnect);
    return taken(*api, Source::Api);
  }
  if (external) {
    LOG_DEBUG("Using external disconnect state: {}", external->disconnect);
    return taken(*external, Source::External);
  }
  if (local_file) {
    LOG_DEBUG("Using local file disconnect state: {}", local_file->disconnect);
    return taken(*local_file, Source::LocalFile);
  }
  LOG_DEBUG("No emergency disconnect state available (no local file, external, or API signal)");
  return {.poll_interval = default_api_interval};
}

}  // namespace actor_emergency_disconnect
