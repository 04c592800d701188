#include "app_state/app_state.h"

#include <cstdlib>

#include "state/until.h"

namespace app_state {

AppState::AppState(ipc_manager::DaemonLink& link, host::Host& desktop)
    : host(desktop), manager(link), starting_(async::spawn_local("starting the app", start())) {}

async::Task<> AppState::start() {
  co_await manager.initialize();
  // For trying out how signing in again works.
  const char* wants_reauth = std::getenv("QZ_VAYL_REAUTH");
  if (!wants_reauth || std::string_view(wants_reauth) != "true") co_return;
  co_await state::until(&registration.state(), [](const sign_in::RegistrationState& state) {
    return state.kind == sign_in::RegistrationState::registered;
  });
  reauth.begin_requirement();
}

}  // namespace app_state
