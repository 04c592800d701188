/*
 * Tells when a connection next needs attention and does what is due by then. on_timeout asks
 * next_timeout first and leaves at once if nothing is due. Expiry of the draining or the idle
 * timer closes the connection and ends the call; otherwise key phases and then the paths are
 * served. Last comes the check for an active path, so that a usable one can take over before the
 * connection is given up.
 */
#include "corvel/timers.h"

#include <algorithm>

#include "corvel/outcome.h"
#include "events/log.h"

namespace corvel {
namespace {

void on_path_timeout(ConnectionState& state, Path& path) {
  if (path.recovery.loss_timer() <= state.now) {
    LOG_TRACE_TO(log_target, "{} loss detection timeout expired", state.trace_id);
    // Loss detection is handed the outcome, so apply_outcome has to come after it.
    path.recovery.on_loss_detection_timeout(state.handshake_status(), state.now, state.outcome);
    apply_outcome(state, path);
    ++path.pto_count;
    // A path that is not in use sends no probes. Its challenges have their own timer.
    if (!path.active) send_anew(state, path, Epoch::Application);
    if (state.trace) state.trace->recovery_metrics(path);
  }
  if (path.validation.timer() <= state.now) state.paths.on_validation_timeout(path, state.now);
  if (path.pmtud) path.pmtud->on_raise_timeout(state.now);
}

}  // namespace

Instant next_timeout(const ConnectionState& state) {
  if (state.closed) return never;
  // While draining, the idle, key and path timers no longer count.
  if (state.draining_timer != never) return state.draining_timer;
  Instant earliest = std::min(state.idle_timer, state.key_phases.timer());
  for (const Path& path : state.paths.all()) earliest = std::min(earliest, path.timer());
  return earliest;
}

void on_timeout(ConnectionState& state) {
  if (state.now < next_timeout(state)) return;
  if (state.draining_timer != never) {
    LOG_TRACE_TO(log_target, "{} draining timeout expired", state.trace_id);
    return state.mark_closed();
  }
  if (state.idle_timer <= state.now) {
    if (state.established) {
      LOG_WARN_TO(log_target, "{} idle timeout expired", state.trace_id);
    } else {
      LOG_TRACE_TO(log_target, "{} idle timeout expired in the handshake", state.trace_id);
    }
    state.timed_out = true;
    return state.mark_closed();
  }

  state.key_phases.on_timeout(state.now);
  for (Path& path : state.paths.all()) on_path_timeout(state, path);

  if (state.paths.active()) return;
  Path* candidate = state.paths.first_where([](const Path& path) { return path.is_usable(); });
  // With no usable path the candidate is null and the connection closes.
  candidate ? state.set_active_path(*candidate) : state.mark_closed();
}

}  // namespace corvel
