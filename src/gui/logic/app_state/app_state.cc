/*
 * Sets up the logic objects of the app, logs their changes of state and answers whether a restart
 * would cost the user something. The members are built from one another in the order of their
 * declaration; connecting to the daemon then runs as a task, and the constructor returns without
 * waiting for it.
 */
#include "app_state/app_state.h"

#include <cstdlib>

#include "state/log_changes.h"

namespace app_state {

// starting_ is the last member, so the others are built before start() can run, and it is
// destroyed before them.
AppState::AppState(ipc_manager::DaemonLink& link, host::Host& desktop)
    : host(desktop), manager(link), starting_(async::spawn_local("starting the app", start())) {
  log_states();
}

void AppState::log_states() {
  using state::log_changes;
  logged_.push_back(log_changes("connection to the daemon", manager.problem()));
  logged_.push_back(log_changes("window", orchestrator.phase()));
  logged_.push_back(log_changes("onboarding", onboarding.state()));
  logged_.push_back(log_changes("registration", registration.state()));
  logged_.push_back(log_changes("renewed sign-in", reauth.state()));
  logged_.push_back(log_changes("tunnel", tunnel.state()));
  logged_.push_back(log_changes("system extension", sysex.state()));
}

bool AppState::is_busy() const {
  const feedback::FeedbackState& sent = *feedback.state();
  // The host may have no sign-in window, hence the check of the pointer.
  return (host.sign_in_window && host.sign_in_window->is_open()) || host.portal_window.is_open() ||
         onboarding.state()->is_registering() || *troubleshooting.running() ||
         speed_test.state()->phase == connection_quality::SpeedTestPhase::running ||
         sent.in_progress || sent.view_logs_in_progress;
}

bool AppState::has_unsaved() const {
  return feedback.state()->draft.has_text() ||
         speed_test.state()->phase == connection_quality::SpeedTestPhase::done;
}

async::Task<> AppState::start() {
  co_await manager.initialize();
  // For trying out how signing in again works.
  const char* wants_reauth = std::getenv("QZ_VAYL_REAUTH");
  if (wants_reauth && std::string_view(wants_reauth) == "true") reauth.begin_requirement();
}

}  // namespace app_state
