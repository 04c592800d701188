/*
 * Builds the page for one step of signing in, or for start-up, as a new widget on each call.
 * make_sign_in_stage picks the builder: one page while the browser is awaited, one while
 * registering, and one with a retry for any other step. All of them end in make_message_page,
 * which stacks the parts in one column. Nothing is stored between calls, and the buttons hold the
 * keeper by reference, so it must outlive the page.
 */
#include "components/flow.h"
#include "screens/stage_parts.h"

namespace screens {

using namespace components;
using artwork::Picture;
using onboarding::SignInStage;

namespace {

constexpr int widest_text = 560;

// A null spinner or an empty title is left out together with the gap below it, so the column shows
// no hole. The message is added in every case, and an empty list of buttons is allowed.
QWidget* make_message_page(QWidget* leading, QWidget* spinner, const texts::Text& title,
                           const texts::Text& message, const std::vector<Button*>& buttons) {
  auto* layout = column({row({Stretch{}, leading, Stretch{}}), Gap{32}});
  if (spinner) {
    layout->addLayout(row({Stretch{}, spinner, Stretch{}}));
    layout->addSpacing(32);
  }
  if (!title.empty()) {
    layout->addWidget((new Text(title, theme::heading24))->align(Qt::AlignCenter));
    layout->addSpacing(8);
  }
  layout->addWidget((new Text(message, theme::body14.in(strong_text)))->align(Qt::AlignCenter));
  layout->addSpacing(32);
  auto* line = new WrapRow(8, 8, WrapRow::Lines::centred);
  for (Button* button : buttons) line->addWidget(button);
  layout->addLayout(line);
  auto* page = new QWidget;
  page->setLayout(layout);
  return make_centred_page(page, widest_text);
}

QWidget* make_waiting(const StageContext& context, const SignInStage& stage) {
  const auto& t = texts::current();
  auto& keeper = context.keeper;
  // Held in a variable because it is used twice: as the last button of the row and as the main
  // control of the finished page.
  auto* relaunch =
      make_stage_button(t.externalLogin_relaunchBrowser_button(), ButtonVariant::Primary,
                        [&keeper] { keeper.relaunch_browser(); });
  auto* page = make_message_page(
      artwork::picture_view(Picture::ExternalLogin, {256, 146}), make_spinner(),
      t.externalLogin_awaiting_title(),
      stage.team_name ? t.externalLogin_completeInBrowserForTeam_message(*stage.team_name)
                      : t.externalLogin_completeInBrowser_message(),
      {make_stage_button(t.externalLogin_cancel_button(), ButtonVariant::Secondary,
                         [&keeper] { keeper.cancel_sign_in(); }),
       relaunch});
  set_main_control(page, relaunch);
  return page;
}

// Serves every step that is neither authenticating nor registering. The step is tested before
// is_service_token, so a cancelled sign-in with a service token still gets the cancelled page.
QWidget* make_ended(const StageContext& context, const SignInStage& stage) {
  const auto& t = texts::current();
  auto& keeper = context.keeper;
  std::vector<Button*> buttons;
  if (context.can_go_back)
    buttons.push_back(make_stage_button(t.backLabel(), ButtonVariant::Secondary,
                                        [&keeper] { keeper.go_back(); }));
  // Decides only the label; both versions call the same keeper.retry(). The retry button is pushed
  // last, with or without the one for going back, so buttons.back() below is sure to find it.
  const bool is_login =
      stage.step == SignInStage::cancelled || stage.step == SignInStage::authentication_failed;
  buttons.push_back(make_stage_button(is_login ? t.retryLogin() : t.retry(), ButtonVariant::Primary,
                                      [&keeper] { keeper.retry(); }));
  const auto show = [&](Picture picture, const texts::Text& title, const texts::Text& message) {
    auto* page = make_message_page(artwork::picture_view(picture, {180, 180}), nullptr, title,
                                   message, buttons);
    set_main_control(page, buttons.back());
    return page;
  };
  if (stage.step == SignInStage::cancelled)
    return show(Picture::ExternalLoginCancelled, t.externalLogin_cancelled_title(),
                t.externalLogin_cancelled_message());
  if (stage.step == SignInStage::authentication_failed)
    return show(Picture::Problem, t.externalLogin_failed_title(), t.externalLogin_failed_message());
  if (stage.is_service_token)
    return show(Picture::Problem, t.registrationFailed_serviceTokenTitle(),
                t.registrationFailed_serviceTokenMessage());
  return show(Picture::Problem, t.registrationFailed_title(), t.registrationFailed_message());
}

// The empty title makes make_message_page skip the heading, so the message stands directly under
// the spinner.
QWidget* make_setting_up(const std::vector<Button*>& buttons) {
  return make_message_page(artwork::picture_view(Picture::InstallVpn, {160, 160}), make_spinner(),
                           {}, texts::current().settingThingsUpOnlyTakesMoment(), buttons);
}

// Without a network this may take most of a minute. The page has the keyboard, and not its button:
// a second Return must not end what the first has just begun.
QWidget* make_registering(const StageContext& context, const SignInStage& stage) {
  const auto& t = texts::current();
  // A stage that can't be left gets the same page as make_initializing_stage, without a button.
  if (!stage.can_be_left) return make_setting_up({});
  auto* page = make_setting_up({make_stage_button(
      stage.is_service_token ? t.backLabel() : t.cancel(), ButtonVariant::Secondary,
      [&keeper = context.keeper] { keeper.cancel_sign_in(); })});
  // With the focus on the page itself, a screen reader has no button label to read, so the page
  // carries the message as its name.
  page->setAccessibleName(t.settingThingsUpOnlyTakesMoment());
  return page;
}

}  // namespace

QWidget* make_initializing_stage() { return make_setting_up({}); }

QWidget* make_sign_in_stage(const StageContext& context, const SignInStage& stage) {
  if (stage.step == SignInStage::authenticating) return make_waiting(context, stage);
  if (stage.step == SignInStage::registering) return make_registering(context, stage);
  return make_ended(context, stage);
}

}  // namespace screens
