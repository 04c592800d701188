/*
 * Works out one ProfileState from four sources: the registration, the settings, the tunnel and the
 * facts behind the banners. A change in any of them runs update(), which builds the whole state
 * anew from their latest values, so nothing lingers from the state before. The two actions are
 * worked out by helpers of their own, and only for a device that is_gatefold() accepts; otherwise
 * they keep their default, hidden.
 */
#include "profile/profile_keeper.h"

namespace profile {

using repositories::ProductType;

ProfileKeeper::ProfileKeeper(const repositories::Repositories& repositories,
                             const settings_keeper::SettingsKeeper& settings,
                             const home::TunnelConnectionLogic& tunnel,
                             const shell::BannerKeeper& banners)
    : repositories_(repositories), settings_(settings), tunnel_(tunnel), banners_(banners) {
  registrations_ =
      repositories.registration.latest().follow_changes([this](const auto&) { update(); });
  all_settings_ = settings.state().follow_changes([this](const auto&) { update(); });
  tunnels_ = tunnel.state().follow_changes([this](const auto&) { update(); });
  facts_ = banners.facts().follow_changes([this](const auto&) { update(); });
  // The first state is there at once, without waiting for one of the four to change.
  update();
}

void ProfileKeeper::update() {
  const auto& known = *repositories_.registration.latest();
  // Both levels of the optional can be empty. Either way an empty state replaces the old one, so
  // the ids of an earlier registration go too.
  if (!known || !*known) return state_.set({});
  const registration::RegistrationInfo& info = **known;
  ProfileState state{.product = ProductType::consumer,
                     .registration_id = info.id.to_text(),
                     .device_id = info.device_id.to_text()};
  if (repositories::is_gatefold(info)) {
    state.product = ProductType::gatefold;
    state.team_name = info.account.organization();
    // An empty name counts as no name, so that readers have one case to test for.
    if (state.team_name && state.team_name->empty()) state.team_name.reset();
    if (const auto& settings = settings_.state()->settings)
      state.profile_id = settings->app_settings.profile_id;
    state.re_authenticate = re_authenticate();
    state.log_out = log_out();
  }
  state_.set(std::move(state));
}

// Only what carries traffic has a sign-in that expires.
Action ProfileKeeper::re_authenticate() const {
  // Settings or a mode that are still unknown do not hide the action, as each test below needs a
  // value to act on.
  const auto& settings = settings_.state()->settings;
  const auto mode = settings_.state()->operation_mode();
  if (settings && settings->app_settings.daemon_guild_auth) return Action::hidden;
  if (mode && !repositories::uses_tunnel(*mode)) return Action::hidden;
  const bool is_possible =
      tunnel_.state()->is_connected() && !banners_.facts()->package_update_in_progress;
  return is_possible ? Action::enabled : Action::disabled;
}

// An administrator who manages the device also decides when it leaves.
Action ProfileKeeper::log_out() const {
  const auto& [settings, managed] =
      std::tie(settings_.state()->settings, settings_.state()->mdm_configurations);
  // Here, unlike in re_authenticate(), what is still unknown hides the action.
  if (!settings || settings->app_settings.organization_locked || !managed || managed->active)
    return Action::hidden;
  return banners_.facts()->package_update_in_progress ? Action::disabled : Action::enabled;
}

}  // namespace profile
