/*
 * Makes the rows that open a list of the settings, and the dialogs behind them. For the split
 * tunnel and the fallback domains, is_gatefold decides between an editor working on app.lists and
 * a view for reading; the trusted networks have just the editor. The first two rows also follow
 * the settings' state, to keep the button's label right and, for the split tunnel, its subtitle
 * and whether it can be pressed.
 */
#include "settings_screen/list_rows.h"

#include "components/button.h"
#include "components/follow.h"
#include "components/surface_rows.h"
#include "components/text.h"
#include "settings_screen/list_editor.h"

namespace settings_screen {

using namespace components;
using setting_lists::SplitTunnelRules;
using settings_keeper::SettingsState;

namespace {

constexpr theme::TextStyle subtitle_style = theme::body14_secondary;

// Being two, these columns make rows_of fill in the descriptions as well.
std::vector<tables::TableColumn> destination_columns(const QString& destinations) {
  return {{destinations, 180, 2}, {texts::current().description(), 150, 1, false}};
}

void edit_split_tunnel(QWidget* context, app_state::AppState& app) {
  const auto& t = texts::current();
  edit_list(context,
            {.title = t.splitTunnel(),
             .note = [](std::size_t entries) -> QString {
               // The texts are looked up anew whenever the note is asked for, while the title and
               // the columns are fixed when the dialog opens.
               return texts::current().entriesBypassNetwork(entries);
             },
             .columns = destination_columns(t.excludedIpsDomains()),
             .is_copyable = true,
             .most_height = 320},
            {.add = t.addEntry(),
             .restore_defaults = t.restoreDefaults(),
             .hints = {t.splitTunnelValueHint(), t.descriptionOptional()}},
            app.lists.split_tunnel);
}

// The mode decides what the note says of the entries and how the first column is headed. Without
// entries the note is empty, and ListView then leaves out the line above the table.
ListLook rules_look(bool is_include_mode) {
  const auto& t = texts::current();
  return {.title = t.splitTunnel(),
          .note = [is_include_mode](std::size_t entries) -> QString {
            const auto& words = texts::current();
            if (entries == 0) return {};
            return is_include_mode ? words.entriesOnlyRoutedThrough(entries)
                                   : words.entriesConfiguredToBypass(entries);
          },
          .columns = destination_columns(is_include_mode ? t.includedIpsDomains()
                                                         : t.excludedIpsDomains()),
          .is_copyable = true,
          .most_height = 320};
}

// Serves the editor and the view for reading alike. Its values cannot be copied from the table,
// and the height stays at ListLook's 280.
ListLook fallback_domain_look() {
  const auto& t = texts::current();
  return {.title = t.localDomainFallback(),
          .note = [](std::size_t) -> QString {
            return texts::current().domainNameQueriesMatchTheseSuffixes();
          },
          .columns = {{t.domain(), 150}, {t.description2(), 150}}};
}

// An open list that can only be read shows each change that the organisation makes.
void view_split_tunnel(QWidget* context, app_state::AppState& app) {
  auto* view = new ListView;
  follow(view, app.settings.state(),
         [view, shown = SplitTunnelRules()](const SettingsState& state) mutable {
           if (!state.settings) return;
           auto rules = SplitTunnelRules::of(state.settings->split_tunnel);
           if (rules == shown) return;
           view->show_list(rules_look(rules.is_include_mode), rules.entries);
           // Moved last, as show_list still has to read the rules.
           shown = std::move(rules);
         });
  view->open(context, texts::current().splitTunnel());
}

// Reads the same list in app.lists that the editor changes for consumers, whereas
// view_split_tunnel derives its rules from the settings' state.
void view_fallback_domains(QWidget* context, app_state::AppState& app) {
  auto* view = new ListView;
  follow(view, app.lists.fallback_domains.entries(),
         [view](const auto& entries) { view->show_list(fallback_domain_look(), entries); });
  view->open(context, texts::current().localDomainFallback());
}

QString rules_subtitle(const SplitTunnelRules& rules) {
  const auto& t = texts::current();
  // Comes before the question of the mode, which makes no difference while there are no rules.
  if (rules.entries.empty()) return t.noSplitTunnelRulesConfiguredOrganization();
  return rules.is_include_mode ? t.organizationControlsWhichTrafficRoutedThrough()
                               : t.organizationControlsWhichTrafficBypassesQuorvanes();
}

// "Configure" for consumers, "View" for the users of an organisation.
void name_button(Button* button, bool is_gatefold) {
  const auto& t = texts::current();
  button->setText(is_gatefold ? t.view() : t.configure());
}

// Without settings the answer is false, the same as for a consumer.
bool is_gatefold(const app_state::AppState& app) {
  const auto& settings = app.settings.state()->settings;
  return settings && settings->is_gatefold();
}

}  // namespace

QWidget* make_split_tunnel_row(app_state::AppState& app) {
  const auto& t = texts::current();
  auto* subtitle = new Text({}, subtitle_style);
  auto* button = new Button(t.configure(), ButtonVariant::Secondary);
  // The kind of user is asked for at the press and not when the row is made, since the settings
  // may arrive or change in between.
  on_click(button, [&app, button] {
    if (!is_gatefold(app)) return edit_split_tunnel(button, app);
    view_split_tunnel(button, app);
  });
  auto* row = subtitle_row(t.splitTunnel(), subtitle, {button});
  follow(row, app.settings.state(), [=](const SettingsState& state) {
    // Until there are settings, the subtitle stays empty and the button keeps the label it was
    // made with.
    if (!state.settings) return;
    const bool reads_only = state.settings->is_gatefold();
    const auto rules = SplitTunnelRules::of(state.settings->split_tunnel);
    subtitle->setText(reads_only
                          ? rules_subtitle(rules)
                          : QString(texts::current().chooseWhichTrafficBypassesQuorvanesNetwork()));
    name_button(button, reads_only);
    // A consumer may open an empty list, because the editor is where entries are added. A reader
    // would find an empty table: with 0 rules the button is disabled, with 1 it is enabled.
    button->setEnabled(!reads_only || !rules.entries.empty());
  });
  return row;
}

QWidget* make_fallback_domain_row(app_state::AppState& app) {
  const auto& t = texts::current();
  auto* button = new Button(t.configure(), ButtonVariant::Secondary);
  on_click(button, [&app, button] {
    const auto& words = texts::current();
    if (is_gatefold(app)) return view_fallback_domains(button, app);
    edit_list(button, fallback_domain_look(),
              {.add = words.addFallbackDomain(),
               .restore_defaults = words.restoreDefaults2(),
               .hints = {words.domain()}},
              app.lists.fallback_domains);
  });
  auto* row =
      subtitle_row(t.localDomainFallback(),
                   new Text(t.localDomainFallbackSendsDomainName(), subtitle_style), {button});
  // Follows the settings for the label alone; the entries reach the dialog through app.lists.
  follow(row, app.settings.state(),
         [&app, button](const auto&) { name_button(button, is_gatefold(app)); });
  return row;
}

QWidget* make_trusted_network_row(app_state::AppState& app) {
  const auto& t = texts::current();
  auto* button = new Button(t.configure(), ButtonVariant::Secondary);
  on_click(button, [&app, button] {
    const auto& words = texts::current();
    // One column, so the descriptions of the entries are not shown. restore_defaults is left
    // empty, which keeps that button out of the editor.
    edit_list(button,
              {.title = words.pauseWiFiNetworks(),
               .note = [](std::size_t) -> QString {
                 return texts::current().vaylPauseWhenConnectedOneThese();
               },
               .columns = {{words.networkName()}}},
              {.add = words.addWiFiNetwork(), .hints = {words.networkName()}},
              app.lists.trusted_networks);
  });
  return subtitle_row(t.pauseWiFiNetworks(),
                      new Text(t.vaylPauseWhenConnectedOneConfigured(), subtitle_style), {button});
}

}  // namespace settings_screen
