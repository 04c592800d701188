/*
 * Starts the app's window and view, and keeps the theme right while the app runs. The theme is
 * applied before the main view is built, so the view starts out in the right look. After that, a
 * change in the registration or in the system's appearance runs update_look, which changes the
 * theme only if another one is wanted.
 */
#include "app/application.h"

#include "package_receipt/package_receipt.h"
#include "screens/main_view.h"
#include "theme/current.h"

namespace app {

Application::Application(bridge_client::EngineLib engine, bool starts_at_login)
    : engine_(std::move(engine)),
      host_{window_,    programs_, &sign_in_page_, portal_page_, extension_,
            tray_,      accounts_, settings_,      updates_,     power_,
            app_links_, recovery_, starts_at_login} {
  // Set before the followings start, so update_look has a theme to compare with.
  look_ = &wanted_look();
  theme::apply(*look_);
  view_ = std::make_unique<screens::MainView>(state_);
  window_.set_content(view_.get());
  window_.on_activated([this] { state_.sysex.on_app_activated(); });
  followings_[0] = tray_.follow(state_.tray);
  followings_[1] = state_.registration.state().follow_changes([this](auto&) { update_look(); });
  followings_[2] = system_look_.follow_changes([this](auto&) { update_look(); });
}

// state_ is destroyed before window_, so a late activation would otherwise call into a state that
// is gone.
Application::~Application() { window_.on_activated(nullptr); }

// Consumers have a look of their own.
const theme::ThemeVariant& Application::wanted_look() const {
  const sign_in::RegistrationState& registration = *state_.registration.state();
  // A registration without a team name counts as a consumer's. Not being registered gives the
  // other theme, as a team does.
  const bool is_consumer =
      registration.kind == sign_in::RegistrationState::registered && !registration.team_name;
  const desktop_session::Look& look = *system_look_;
  return theme::variant_of(is_consumer ? theme::Theme::Vayl : theme::Theme::Moru,
                           look.is_dark ? theme::Brightness::Dark : theme::Brightness::Light,
                           look.has_high_contrast);
}

void Application::update_look() {
  const theme::ThemeVariant* wanted = &wanted_look();
  // Themes are compared by address, so variant_of has to return the same object for the same
  // choice. exchange stores the new one and gives back the old.
  if (std::exchange(look_, wanted) != wanted) theme::change_to(*wanted);
}

std::optional<std::string> Application::installed_version() {
  auto version = package_receipt::bundle_version();
  return version ? std::optional(*std::move(version)) : std::nullopt;
}

}  // namespace app
