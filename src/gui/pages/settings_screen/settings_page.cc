/*
 * Builds every section of the settings page once, and then only shows or hides them. show_sections
 * works out all of this from the settings, the known fallback domains and the connection to the
 * daemon, and runs again when one of the three changes. Without settings, only the waiting text is
 * visible. With them, is_gatefold tells organizations from consumers, who see different cards.
 */
#include "settings_screen/settings_page.h"

#include "components/follow.h"
#include "components/page.h"
#include "components/surface.h"
#include "components/surface_rows.h"
#include "components/text.h"
#include "components/toggles.h"
#include "settings_screen/list_rows.h"
#include "settings_screen/pickers.h"
#include "settings_screen/proxy_port_card.h"
#include "settings_screen/temporary_cards.h"

namespace settings_screen {

using namespace components;
using repositories::CompositeAppSettings;
using settings_keeper::SettingsKeeper;
using settings_keeper::SettingsState;

namespace {

using Set = void (SettingsKeeper::*)(bool);

// The two member pointers say which bool of the settings the switch shows and which method changes
// it, so one function serves several settings. The row keeps a reference to `settings`, which must
// outlive it.
QWidget* make_switch_row(const QString& title, SettingsKeeper& settings,
                         bool api_wire::AppSettings::* value, Set set) {
  auto* control = new Switch(title);
  // This only passes the wish on. What the switch shows is set from the settings state below.
  on_toggle(control, [&settings, set](bool wanted) { (settings.*set)(wanted); });
  follow(control, settings.state(), [control, value](const SettingsState& state) {
    // The switch is off as long as there are no settings.
    control->setChecked(state.settings && state.settings->app_settings.*value);
  });
  return make_header({.title = title, .trailing = control, .below = 0});
}

// On which networks a consumer's device does not connect.
QWidget* make_network_card(app_state::AppState& app) {
  const auto& t = texts::current();
  return new SurfaceList({make_trusted_network_row(app),
                          make_switch_row(t.disableAllWiFiNetworks(), app.settings,
                                          &api_wire::AppSettings::disable_for_wifi,
                                          &SettingsKeeper::update_disable_for_wifi),
                          make_switch_row(t.disableAllWiredNetworks(), app.settings,
                                          &api_wire::AppSettings::disable_for_ethernet,
                                          &SettingsKeeper::update_disable_for_ethernet)});
}

}  // namespace

QWidget* make_settings_page(app_state::AppState& app) {
  const auto& t = texts::current();
  auto* waiting = new Text(t.waitingForService(), theme::body14_secondary);
  auto* choices = make_choices(app);
  auto* lan_access = make_lan_access_card(app);
  auto* override_code = make_override_card(app);
  auto* networks = make_network_card(app);
  auto* families = make_families_card(app);
  auto* proxy = make_proxy_port_card(app);
  auto* split_tunnel = new Surface(nullptr, make_split_tunnel_row(app));
  auto* fallback_domains = new Surface(nullptr, make_fallback_domain_row(app));
  auto* page = make_page(t.navigation_settings_label(),
                         {waiting, choices, lan_access, override_code, networks, families, proxy,
                          split_tunnel, fallback_domains});

  // A reference, so that each run of show_sections reads the list of that moment and not the one
  // from when the page was built.
  const auto& known_domains = app.repositories.fallback_domains.latest();
  // The widget pointers are copied, since these locals end with the function. The state is
  // captured by reference, as it outlives the page.
  const auto show_sections = [=, &app, &known_domains] {
    const auto& settings = app.settings.state()->settings;
    const bool has_organization = settings && settings->is_gatefold();
    const bool is_consumer = settings && !has_organization;
    // With settings at hand and a connection problem, the waiting text stands above the other
    // sections, which stay visible.
    waiting->setVisible(!settings || app.status.state()->daemon_connection_problem);
    choices->setVisible(settings.has_value());
    // Access that is still running keeps the card visible even after the organization has
    // withdrawn the permission to ask for it.
    lan_access->setVisible(has_organization && (settings->is_lan_access_active() ||
                                                settings->can_request_lan_access()));
    override_code->setVisible(
        has_organization && (settings->is_admin_override_active() || settings->is_switch_locked()));
    networks->setVisible(is_consumer);
    families->setVisible(is_consumer);
    // is_consumer implies that there are settings, so it has to come before the look into them.
    proxy->setVisible(is_consumer &&
                      settings->app_settings.operation_mode == vayl_ipc::OperationMode::VaylProxy);
    split_tunnel->setVisible(settings.has_value());
    // Hidden until the list is known. An empty list is still shown to a consumer, but not to a
    // user in an organization.
    fallback_domains->setVisible(settings && *known_domains &&
                                 (is_consumer || !(*known_domains)->empty()));
  };
  follow(page, app.settings.state(), [=](const auto&) { show_sections(); });
  follow(page, known_domains, [=](const auto&) { show_sections(); });
  follow(page, app.status.state(), [=](const auto&) { show_sections(); });
  return page;
}

}  // namespace settings_screen
