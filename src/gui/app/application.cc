/*
 * Connects the members of Application: the theme follows the registration, the main view fills the
 * window, and the tray follows the state.
 */
#include "app/application.h"

#include "screens/main_view.h"
#include "theme/current.h"

namespace app {

Application::Application() {
  choose_theme();
  view_ = std::make_unique<screens::MainView>(state_);
  window_.set_content(view_.get());
  window_.on_activated([this] { state_.sysex.on_app_activated(); });
  tray_state_ = tray_.follow(state_.tray);
}

// The callback uses state_, which is destroyed before window_.
Application::~Application() { window_.on_activated(nullptr); }

// Consumers have a look of their own.
void Application::choose_theme() {
  using sign_in::RegistrationState;
  // Only a registration without a team name makes a consumer; whoever is not registered gets the
  // other theme.
  registration_ = state_.registration.state().follow([](const RegistrationState& state) {
    const bool is_consumer = state.kind == RegistrationState::registered && !state.team_name;
    theme::apply(theme::variant_of(is_consumer ? theme::Theme::Vayl : theme::Theme::Moru,
                                   theme::Brightness::Light));
  });
}

}  // namespace app
