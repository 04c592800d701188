/*
 * Fills comboboxes from the state they follow, and turns the position that the user picks back
 * into a value. choices() describes the configuration, the mode and the virtual network as sets of
 * functions, and connect() ties one set to a picker; the settings card and the home screen share
 * both. The endpoints and the families' filter are tied up on their own. A pick arrives as a bare
 * position, so filling and picking have to build their lists in the same order.
 */
#include "settings_screen/pickers.h"

#include <algorithm>

#include "components/combobox.h"
#include "components/copy_text.h"
#include "components/follow.h"
#include "components/layout.h"
#include "components/surface.h"
#include "components/surface_rows.h"
#include "components/toast.h"
#include "settings_screen/error_toasts.h"

namespace settings_screen {

using namespace components;
using global_acceleration::GlobalAccelerationSelection;
using settings_keeper::SettingsKeeper;
using settings_keeper::SettingsState;

namespace {

constexpr int least_to_search = 11;

// One thing to choose. The picker is hidden while there are not at least two options.
struct Choice {
  QString title;
  // These are plain function pointers, so what stands behind them can capture nothing and gets the
  // state or the keeper handed in.
  bool (*has_options)(const SettingsState& state);
  void (*fill)(Combobox& picker, const SettingsState& state);
  void (*pick)(SettingsKeeper& settings, int option);
  bool waits_for_update;  // cannot be changed while the package is being updated
};

// With a, b, c the position of b is 1. A value that is not in the list gives nullopt, which leaves
// the picker without a chosen option.
template <class T>
std::optional<int> index_of(const std::vector<T>& all, const T& one) {
  const auto found = std::ranges::find(all, one);
  if (found == all.end()) return std::nullopt;
  return static_cast<int>(found - all.begin());
}

QStringList to_strings(const std::vector<std::string>& texts) {
  QStringList strings;
  for (const auto& text : texts) strings.push_back(QString::fromStdString(text));
  return strings;
}

// The one in force comes first, if there is one.
std::vector<std::string> configurations(const SettingsState& state) {
  std::vector<std::string> names;
  if (!state.mdm_configurations) return names;
  const auto& [active, available] =
      std::tie(state.mdm_configurations->active, state.mdm_configurations->available);
  // Goes in even if `available` does not list it.
  if (active) names.push_back(*active);
  // Leaves out the active name so that it does not appear twice: with b active and a, b, c
  // available the result is b, a, c. An empty optional differs from every string, so without an
  // active name the whole of `available` is kept.
  std::ranges::copy_if(available, std::back_inserter(names),
                       [&](const std::string& name) { return name != active; });
  return names;
}

// The active configuration counts too: a active and just b available makes two, which is enough.
bool has_configurations(const SettingsState& state) {
  return state.settings && state.settings->is_gatefold() && configurations(state).size() >= 2;
}

void fill_configurations(Combobox& picker, const SettingsState& state) {
  const auto& t = texts::current();
  const auto names = to_strings(configurations(state));
  const bool has_active = state.mdm_configurations && state.mdm_configurations->active;
  std::vector<ComboboxGroup> groups;
  if (has_active) groups.push_back({t.settingsPage_configuration_current(), names.first(1)});
  // Positions run on across the groups. With b, a, c and b active, the groups are b and then a, c,
  // so 0 is b and 2 is c, the same places as in configurations().
  groups.push_back({t.settingsPage_configuration_others(), names.sliced(has_active ? 1 : 0)});
  picker.set_groups(groups);
  picker.set_value(has_active ? std::optional(0) : std::nullopt);
}

std::vector<vayl_ipc::OperationMode> modes(const SettingsState& state) {
  if (!state.settings) return {};
  return state.settings->available_operation_modes();
}

bool has_modes(const SettingsState& state) { return modes(state).size() >= 2; }

void fill_modes(Combobox& picker, const SettingsState& state) {
  const auto offered = modes(state);
  QStringList names;
  // Without settings modes() is empty, so the body, which reads state.settings, does not run.
  for (const auto mode : offered)
    names.push_back(
        settings_keeper::localized_name(mode, state.settings->is_gatefold(), texts::current()));
  picker.set_options(names);
  picker.set_value(state.settings ? index_of(offered, *state.operation_mode()) : std::nullopt);
}

bool has_virtual_networks(const SettingsState& state) {
  return state.settings && state.settings->is_gatefold() && state.virtual_networks.size() >= 2;
}

// Names and ids are gathered side by side, so the position of an id is also that of its name.
// Matching by id tells two networks with the same name apart.
void fill_virtual_networks(Combobox& picker, const SettingsState& state) {
  std::vector<std::string> names, ids;
  for (const auto& network : state.virtual_networks) {
    names.push_back(network.name);
    ids.push_back(network.id);
  }
  picker.set_options(to_strings(names));
  picker.set_value(index_of(ids, state.virtual_network_in_use.value_or("")));
}

std::vector<Choice> choices() {
  const auto& t = texts::current();
  return {{t.configuration(), has_configurations, fill_configurations,
           [](SettingsKeeper& settings, int option) {
             // The list is built again from the state at the time of the pick. If it has become
             // shorter than the position, at() throws instead of reading past the end.
             settings.update_configuration(
                 configurations(*settings.state()).at(static_cast<std::size_t>(option)));
           },
           true},
          {t.mode(), has_modes, fill_modes,
           [](SettingsKeeper& settings, int option) {
             settings.update_operation_mode(
                 modes(*settings.state()).at(static_cast<std::size_t>(option)));
           },
           false},
          {t.vnet(), has_virtual_networks, fill_virtual_networks,
           [](SettingsKeeper& settings, int option) {
             settings.update_virtual_network(
                 settings.state()->virtual_networks.at(static_cast<std::size_t>(option)).id);
           },
           true}};
}

// `line` is what shows the picker, and goes when there is nothing to choose. It has a parent
// already: a widget without one would become a window.
void connect(Combobox* picker, QWidget* line, const Choice& choice, app_state::AppState& app) {
  const auto& t = texts::current();
  picker->make_searchable(t.search(), t.noEntries(), {}, least_to_search);
  picker->set_item_text(Combobox::ItemText::Whole);
  picker->on_pick([&app, pick = choice.pick](int option) { pick(app.settings, option); });
  // [=] copies the Choice itself, though it came in as a reference. This is needed because the
  // vector from choices() is gone long before the picker.
  follow(picker, app.settings.state(), [=](const SettingsState& state) {
    // The picker is filled even while its line is hidden, so its options are in place when the
    // line appears.
    choice.fill(*picker, state);
    line->setVisible(choice.has_options(state));
  });
  // The mode stops here and can be changed during an update; the configuration and the virtual
  // network are locked until it ends.
  if (!choice.waits_for_update) return;
  follow(picker, app.banners.facts(), [picker](const shell::BannerFacts& facts) {
    picker->setEnabled(!facts.package_update_in_progress);
  });
}

// For pickers whose title stands in the row or card around them: the visible label stays empty,
// and set_name carries the title.
Combobox* make_picker(const QString& name) {
  auto* picker = new Combobox({}, texts::current().select());
  picker->set_name(name);
  picker->expand();
  return picker;
}

// ---- The endpoints of an organisation's device ----

QString name_of(GlobalAccelerationSelection selection) {
  const auto& t = texts::current();
  switch (selection) {
    case GlobalAccelerationSelection::automatic:
      return t.switchAutomatically();
    case GlobalAccelerationSelection::global_acceleration:
      return t.globalAccelerationLabel();
    case GlobalAccelerationSelection::anycast:
      break;
  }
  return t.quorvaneAnycast();
}

void connect_endpoints(Combobox* picker, QWidget* line, app_state::AppState& app) {
  auto& endpoints = app.global_acceleration;
  picker->on_pick([&endpoints](int option) {
    endpoints.select(endpoints.state()->selections().at(static_cast<std::size_t>(option)));
  });
  // `told` is the last error seen, and starts with the one already there, so an old failure is not
  // reported when the picker is made. It moves on even while the picker is hidden, so a failure
  // missed then is not told later. Once the error has been cleared, the same one counts as new:
  // none, E, E, none, E makes two toasts.
  follow(picker, endpoints.state(),
         [=, told = endpoints.state()->update_error](const auto& state) mutable {
           const auto selections = state.selections();
           QStringList names;
           for (const auto selection : selections) names.push_back(name_of(selection));
           picker->set_options(names);
           picker->set_value(index_of(selections, state.selected()));
           // One selection is enough to show this line, whereas a Choice needs two options.
           line->setVisible(!selections.empty());
           if (state.update_error && state.update_error != told && picker->isVisible())
             Toast::show(picker,
                         {texts::current().unableUpdateEndpointSelection(), ToastVariant::Error});
           told = state.update_error;
         });
}

}  // namespace

QWidget* make_choices(app_state::AppState& app) {
  const auto& t = texts::current();
  const auto all = choices();
  std::vector<Combobox*> pickers;
  std::vector<QWidget*> rows;
  const auto add_row = [&](const QString& title, QWidget* value) {
    rows.push_back(actions_right_row(title, value, {}));
    return rows.back();
  };
  for (const Choice& choice : all) {
    pickers.push_back(make_picker(choice.title));
    add_row(choice.title, pickers.back());
  }
  auto* endpoints = make_picker(t.endpointSelection());
  auto* endpoints_row = add_row(t.endpointSelection(), endpoints);
  auto* profile = new CopyableText({}, theme::body14);
  auto* profile_row = add_row(t.deviceProfile(), profile);

  // Has to come before the connecting: the rows are handed to the list here, and the followers set
  // up below may make them visible.
  auto* list = new SurfaceList(rows);
  // The three vectors share their positions, as the rows of the choices were added first. `rows`
  // has two more at its end, for the endpoints and the profile, which are dealt with separately.
  for (std::size_t i = 0; i < all.size(); ++i) connect(pickers[i], rows[i], all[i], app);
  connect_endpoints(endpoints, endpoints_row, app);
  follow(list, app.settings.state(), [=](const SettingsState& state) {
    const auto& settings = state.settings;
    // Hidden as well while there are no settings.
    profile_row->setVisible(settings && settings->is_gatefold());
    if (settings)
      profile->set_text(QString::fromStdString(settings->app_settings.profile_id.value_or("")));
  });
  show_errors(list, app.settings);
  return list;
}

QWidget* make_home_choices(app_state::AppState& app) {
  auto* lines = column({});
  lines->setSpacing(theme::spacing.space16);
  auto* view = new QWidget;
  view->setLayout(lines);
  for (const Choice& choice : choices()) {
    auto* picker = new Combobox(choice.title, texts::current().select());
    // The layout already belongs to `view`, so this gives the picker its parent before connect may
    // show it. The picker has its own label here and is therefore its own line: hiding it hides
    // the label too.
    lines->addWidget(picker, 0, Qt::AlignHCenter);
    connect(picker, picker, choice, app);
  }
  show_errors(view, app.settings);
  return view;
}

QWidget* make_families_card(app_state::AppState& app) {
  using settings::Families;
  // Static, so the lambdas below can use it without a capture after this function has returned.
  // The order must match the options set below: Malware is at 1, as is the text for blocking
  // malware.
  static const std::vector modes = {Families::Off, Families::Malware, Families::Full};
  const auto& t = texts::current();
  auto* picker = make_picker(t.mirrowanFamilies());
  picker->set_options({t.none(), t.blockMalware(), t.blockMalwareAdultContent()});
  picker->on_pick([&app](int option) {
    app.settings.update_families_mode(modes.at(static_cast<std::size_t>(option)));
  });
  follow(picker, app.settings.state(), [picker](const SettingsState& state) {
    // Without settings the picker stands at the first option.
    const auto chosen = state.settings ? state.settings->app_settings.families : Families::Off;
    picker->set_value(index_of(modes, chosen));
  });
  return new Surface(make_header({.title = t.mirrowanFamilies()}), picker);
}

}  // namespace settings_screen
