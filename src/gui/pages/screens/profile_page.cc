/*
 * Builds the page about the registration of the device: who it belongs to, its identifiers and the
 * ways to log in again, log out or join a team. The sections are made once, and followings of the
 * profile state then fill in their texts and show those that fit the product. The widgets are
 * captured as plain pointers, which works because each following is tied to a widget that contains
 * them. The buttons change nothing on the page themselves: they ask the app state, and the page
 * changes when a new state comes.
 */
#include "screens/profile_page.h"

#include "components/button.h"
#include "components/copy_text.h"
#include "components/flow.h"
#include "components/follow.h"
#include "components/keep_focus.h"
#include "components/modal.h"
#include "components/page.h"
#include "components/surface.h"
#include "components/surface_rows.h"
#include "components/toast.h"
#include "components/tooltip.h"

namespace screens {

using namespace components;
using profile::Action;
using profile::ProfileState;
using repositories::ProductType;

namespace {

// Starts empty; show_identifier() fills it at the first state and again at each later one.
CopyableText* make_identifier() { return new CopyableText({}, theme::body14); }

void show_identifier(CopyableText* view, const std::string& identifier) {
  const auto text = QString::fromStdString(identifier);
  view->set_text(text);
  set_tooltip(view, text, {.wide = true});
}

Button* make_action(const QString& label, std::function<void()> act) {
  auto* button = new Button(label, ButtonVariant::Secondary);
  on_click(button, std::move(act));
  return button;
}

// A button that can no longer be pressed leaves the keyboard to its card. Qt would pass it on to
// the next button, which may log the user out.
void show_action(Button* button, Action action, QWidget* card) {
  // Has to come before the button is hidden or disabled, since Qt moves the keyboard in that very
  // call. Asking the window for its focus widget also finds the button while another window is
  // active.
  if (action != Action::enabled && button->window()->focusWidget() == button) return_focus(card);
  button->setVisible(action != Action::hidden);
  button->setEnabled(action == Action::enabled);
}

// The team, and beside or below its name what the user can do about it.
QWidget* make_team_section(app_state::AppState& app) {
  const auto& t = texts::current();
  // As wide as the name, which is where its tooltip comes.
  auto* name = (new Text)->limit_lines(1);
  auto* name_line = new QWidget;
  // The stretch takes the rest of the line, so that the name does not grow to fill it.
  name_line->setLayout(row({name, Stretch{}}));
  auto* re_authenticate = make_action(t.reAuthenticate(), [&app] { app.reauth.start_reauth(); });
  auto* log_out = make_action(t.accountPage_logout_button(), [&app] { app.registration.logout(); });
  // Two buttons would leave no room for the name.
  auto* beside = row({});
  auto* below = new WrapRow(theme::spacing.space8, theme::spacing.space8, WrapRow::Lines::trailing);
  auto* below_place = new QWidget;
  below_place->setLayout(column({Gap{theme::spacing.space16}, below}));
  auto* team = actions_right_row(t.teamName(), name_line, {});
  auto* line = new QWidget;
  line->setLayout(column({row({{team, 1}, beside}), below_place}));
  auto* card = new Surface(nullptr, line);
  // The buttons need a place before the first state comes; the following moves them from there
  // when just one is shown.
  for (Button* button : {re_authenticate, log_out}) below->addWidget(button);

  follow(card, app.profile.state(), [=](const ProfileState& state) {
    const QString team_name = QString::fromStdString(state.team_name.value_or(""));
    // Without a name the label says so, while the tooltip gets an empty text.
    name->setText(state.team_name ? team_name : QString(texts::current().notAvailable()));
    set_tooltip(name, team_name, {.side = TooltipSide::Bottom, .wide = true});
    show_action(re_authenticate, state.re_authenticate, card);
    show_action(log_out, state.log_out, card);
    // A disabled button still takes room and counts here. With logging in again disabled and
    // logging out enabled there are two, and they go below the name; with the first one hidden,
    // the other stands beside it.
    const bool has_both =
        state.re_authenticate != Action::hidden && state.log_out != Action::hidden;
    QLayout* place = has_both ? static_cast<QLayout*>(below) : beside;
    // Adding a widget to a layout takes it out of the one it was in, so this moves the buttons.
    // Both are added again each time in the same order, which keeps "Re-authenticate" first.
    for (Button* button : {re_authenticate, log_out}) place->addWidget(button);
    // The gap above the buttons is inside this widget, and disappears with it.
    below_place->setVisible(has_both);
  });
  return make_section(t.accountInformation(), card);
}

// Follows no state, as its texts are the same for each consumer; the page decides whether it is
// seen.
QWidget* make_consumer_section() {
  const auto& t = texts::current();
  return make_section(
      t.accountInformation(),
      new Surface(nullptr, actions_right_row(t.accountType(), new Text(t.accountTypeVayl()), {})));
}

QWidget* make_device_section(app_state::AppState& app) {
  const auto& t = texts::current();
  auto* device = make_identifier();
  auto* registration = make_identifier();
  auto* profile = make_identifier();
  auto* profile_row = actions_right_row(t.deviceProfile(), profile, {});
  auto* list = new SurfaceList(
      {actions_right_row(t.deviceId(), device, {}),
       actions_right_row(t.profilePage_registrationId_label(), registration, {}), profile_row});
  follow(list, app.profile.state(), [=](const ProfileState& state) {
    show_identifier(device, state.device_id);
    show_identifier(registration, state.registration_id);
    show_identifier(profile, state.profile_id.value_or(""));
    // The whole row is hidden for other products, and not just its value, so that no label stands
    // there without an identifier.
    profile_row->setVisible(state.product == ProductType::gatefold);
  });
  return make_section(t.profilePage_deviceInformation_title(), list);
}

// A consumer joins an organisation by leaving the registration, which leads to the onboarding.
void ask_to_log_in(QWidget* context, app_state::AppState& app) {
  const auto& t = texts::current();
  // Nothing happens to the registration until the user confirms: the button to cancel has no
  // action, and just the other one calls join_organization().
  Modal::show_message(
      context, t.accountPage_teamLoginConfirm_title(), t.accountPage_teamLoginConfirm_message(),
      {{t.accountPage_teamLoginConfirm_cancel(), ButtonVariant::Secondary, {}, true},
       {t.accountPage_teamLoginConfirm_confirm(), ButtonVariant::Primary,
        [&app] { app.orchestrator.join_organization(); }, true}});
}

QWidget* make_team_login_section(app_state::AppState& app) {
  const auto& t = texts::current();
  auto* log_in = new Button(t.accountPage_teamLogin_button(), ButtonVariant::Secondary);
  on_click(log_in, [log_in, &app] { ask_to_log_in(log_in, app); });
  return make_section(
      t.accountPage_teamLogin_title(),
      new Surface(nullptr, subtitle_row(t.accountPage_teamLogin_heading(),
                                        new Text(t.accountPage_teamLogin_description(),
                                                 theme::body14_secondary),
                                        {log_in})));
}

}  // namespace

QWidget* make_profile_page(app_state::AppState& app) {
  const auto& t = texts::current();
  auto* team = make_team_section(app);
  auto* consumer = make_consumer_section();
  auto* device = make_device_section(app);
  auto* team_login = make_team_login_section(app);
  auto* page = make_page(t.profilePage_title(), {team, consumer, device, team_login});
  // The device section is not touched here and stays for each product. While the product is
  // neither of the two, it is the one section on the page.
  follow(page, app.profile.state(), [=](const ProfileState& state) {
    const bool is_consumer = state.product == ProductType::consumer;
    team->setVisible(state.product == ProductType::gatefold);
    consumer->setVisible(is_consumer);
    team_login->setVisible(is_consumer);
  });
  // Only who is looking at the page is told that the name has gone.
  follow(page, app.profile.state(), [page, had_name = true](const ProfileState& state) mutable {
    // A consumer has no team and counts as having a name, so going from a team to a consumer
    // registration is no loss to complain of.
    const bool has_name = state.product != ProductType::gatefold || state.team_name;
    if (had_name && !has_name && page->isVisible())
      Toast::show(page, {texts::current().profileFetchError(texts::current().teamName()),
                         ToastVariant::Error});
    // Kept up to date while the page is hidden too. A name that was lost in that time is therefore
    // not announced later, when the user comes to the page and the next state arrives.
    had_name = has_name;
  });
  return page;
}

}  // namespace screens
