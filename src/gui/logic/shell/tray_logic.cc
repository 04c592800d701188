/*
 * Gathers what the tray has to show from several sources into one TrayState, and turns the user's
 * picks into calls on those sources. A followed change runs update(), which builds a whole new
 * state and publishes it through state_. tray_menu() makes the items from such a state alone, and
 * a picked item comes back through select().
 */
#include "shell/tray_logic.h"

#include "home/connection_button.h"
#include "home/status_texts.h"

namespace shell {

namespace {

// A connection that is being made can be cancelled.
bool wants_connection(const home::TunnelConnectionState& tunnel) {
  // States in between count as wanted too. select() applies the same test as the menu, so label
  // and action agree.
  return !tunnel.is<daemon_status::Disconnected>() && !tunnel.is<daemon_status::Unable>();
}

}  // namespace

std::vector<TrayItem> tray_menu(const TrayState& state, const texts::QuorvaneLocalizations& t) {
  std::vector<TrayItem> menu;
  menu.push_back({TrayItem::status, home::status_label(state.tunnel, state.problem, t), false});
  menu.push_back({TrayItem::toggle_connection,
                  wants_connection(state.tunnel) ? t.disconnect() : t.connect(), state.can_toggle});
  // No modes add no items. With a single mode its item is shown but disabled, as there is nothing
  // to choose. An empty current_mode equals no mode, so nothing is checked.
  for (auto mode : state.modes)
    menu.push_back({TrayItem::mode, settings_keeper::localized_name(mode, state.is_gatefold, t),
                    state.modes.size() > 1, mode == state.current_mode, mode});
  menu.push_back({TrayItem::open, t.quickAccess_open_item()});
  menu.push_back({TrayItem::quit, t.quit()});
  return menu;
}

TrayLogic::TrayLogic(Sources sources) : sources_(sources) {
  followings_.push_back(sources.tunnel.state().follow_changes([this](auto&) { update(); }));
  followings_.push_back(sources.status.state().follow_changes([this](auto&) { update(); }));
  followings_.push_back(sources.settings.state().follow_changes([this](auto&) { update(); }));
  followings_.push_back(sources.orchestrator.phase().follow_changes([this](auto&) { update(); }));
  followings_.push_back(sources.banners.facts().follow_changes([this](auto&) { update(); }));
  followings_.push_back(
      sources.updater.is_update_available().follow_changes([this](auto&) { update(); }));
  // Fills state_ without waiting for the first change.
  update();
}

void TrayLogic::update() {
  const bool is_in_use = *sources_.orchestrator.phase() == onboarding::Phase::app;
  const auto& status = *sources_.status.state();
  const auto& settings = sources_.settings.state()->settings;
  const auto& banners = *sources_.banners.facts();
  const auto& tunnel = *sources_.tunnel.state();
  // While the settings are unknown no update is announced; the test of `settings` must precede its
  // dereference.
  const bool has_update =
      *sources_.updater.is_update_available() && settings && settings->app_settings.allow_updates;
  TrayState state{
      .tunnel = tunnel,
      .problem = status.daemon_connection_problem,
      .can_toggle = is_in_use && !status.daemon_connection_problem &&
                    home::connection_button(tunnel, status, texts::current()).has_value(),
      .needs_attention = banners.reauth_required || banners.has_cert_error || has_update};
  // Otherwise the defaults stay: no modes and no current one.
  if (is_in_use && settings) {
    state.modes = settings->available_operation_modes();
    state.current_mode = settings->app_settings.operation_mode;
    state.is_gatefold = settings->is_gatefold();
  }
  state_.set(std::move(state));
}

void TrayLogic::select(const TrayItem& item) {
  switch (item.kind) {
    case TrayItem::toggle_connection:
      // The state may have changed since the menu was built, so the present one decides, not
      // item.is_enabled.
      if (!state_->can_toggle) return;
      return wants_connection(state_->tunnel) ? sources_.tunnel.disconnect()
                                              : sources_.tunnel.connect();
    case TrayItem::mode:
      return sources_.settings.update_operation_mode(item.operation_mode);
    case TrayItem::open:
      return sources_.window.show();
    case TrayItem::quit:
      return sources_.window.quit();
    case TrayItem::status:
      break;
  }
}

void TrayLogic::click_icon() {
  // A required sign-in takes the click, and the window is then left as it is.
  if (sources_.reauth.state()->reauth_required) return sources_.reauth.start_reauth();
  sources_.window.toggle();
}

}  // namespace shell
