/*
 * Starts the manager's initialization last, when the members that use it exist.
 */
#include "app_state/app_state.h"

namespace app_state {

AppState::AppState(ipc_manager::DaemonLink& link, host::Host& desktop)
    : host(desktop),
      manager(link),
      starting_(async::spawn_local("starting the app", manager.initialize())) {}

}  // namespace app_state
