#include "screens/main_view.h"

#include "components/discard.h"
#include "components/keep_focus.h"
#include "components/layout.h"
#include "components/modal.h"
#include "components/toast.h"
#include "screens/app_page.h"
#include "screens/feedback_dialog.h"
#include "screens/onboarding_page.h"
#include "screens/stages.h"
#include "screens/start_page.h"

namespace screens {

using namespace components;
using sign_in::RegistrationState;

MainView::MainView(app_state::AppState& app) : app_(app) {
  setLayout(column({}));
  const auto toast = [this](const texts::Text& text, ToastVariant variant) {
    return [this, message = QString(text), variant] { Toast::show(this, {message, variant}); };
  };
  const auto& t = texts::current();
  followings_ = follow_feedback(this, app.feedback);
  followings_.push_back(
      app.orchestrator.phase().follow([this](onboarding::Phase phase) { show_phase(phase); }));
  followings_.push_back(app.registration.state().follow(
      [this](const RegistrationState& state) { show_registration(state); }));
  followings_.push_back(
      app.reauth.completed().follow(toast(t.reAuthenticatedSuccessfully(), ToastVariant::Success)));
  followings_.push_back(
      app.reauth.failed().follow(toast(t.reAuthenticationFailed(), ToastVariant::Error)));
  followings_.push_back(app.window.quit_questions().follow([this] { ask_to_quit(); }));
  followings_.push_back(app.window.quit_refusals().follow(
      toast(t.quickAccess_quitLocked_message(), ToastVariant::Alert)));
  followings_.push_back(app.authenticator.proposals().follow(
      [this](const sign_in::EnrolmentProposal& proposal) { ask_to_enrol(proposal); }));
}

void MainView::show_phase(onboarding::Phase phase) {
  const KeepFocus keep(this);
  discard(face_);
  const bool was_onboarding = std::exchange(phase_, phase) == onboarding::Phase::onboarding;
  switch (phase) {
    case onboarding::Phase::starting:
      face_ = new StartPage(app_);
      break;
    case onboarding::Phase::onboarding:
      face_ = new OnboardingPage(app_);
      break;
    case onboarding::Phase::app:
      if (was_onboarding && app_.host.notifications.needs_permission()) {
        face_ = make_notification_stage(app_.host.notifications,
                                        [this] { show_phase(*app_.orchestrator.phase()); });
      } else {
        face_ = new AppPage(app_);
      }
      break;
  }
  layout()->addWidget(face_);
  face_->show();
  set_main_control(this, face_);
  if (!window()->focusWidget()) focus_main_control(this);
  window()->setWindowTitle(phase == onboarding::Phase::starting ? "Quorvane Ovira"
                                                                : "Quorvane Ovira Client");
}

void MainView::show_registration(const RegistrationState& state) {
  const RegistrationState told = std::exchange(registration_, state);
  if (state.error_message && state.error_message != told.error_message)
    Toast::show(this, {QString::fromStdString(*state.error_message), ToastVariant::Error});
  // Consumers neither log in nor out. An organisation can remove the device too.
  const auto& t = texts::current();
  if (told.kind == RegistrationState::registered && told.team_name &&
      state.kind == RegistrationState::unregistered && state.is_loading)
    farewell_ = Toast::show(this, {t.appPage_logOutSuccessful_toast(), ToastVariant::Success});
  if (told.kind == RegistrationState::unregistered && state.kind == RegistrationState::registered &&
      state.team_name) {
    if (farewell_) farewell_->dismiss();
    Toast::show(this, {t.homePage_loginSuccessful_toast(), ToastVariant::Success});
  }
}

void MainView::ask_to_quit() {
  if (quit_question_) return;
  const auto& t = texts::current();
  quit_question_ = Modal::show_message(
      this, t.quitQuorvaneVayl(), t.quittingCloseAppAllVaylConnections(),
      {{t.cancel(), ButtonVariant::Secondary, {}, true},
       {t.quit(), ButtonVariant::Primary, [this] { app_.window.confirm_quit(); }, true}});
}

// Any program can propose an enrolment, as often as it likes: the question that the user is reading
// neither changes nor gets company.
void MainView::ask_to_enrol(sign_in::EnrolmentProposal proposal) {
  app_.window.show();
  if (enrolment_question_) return;
  const auto& t = texts::current();
  // The name tells the user of a link that somebody else has sent.
  const std::string message =
      t.accountPage_teamLoginConfirm_message() + "\n\n" + proposal.team.name;
  enrolment_question_ = Modal::show_message(
      this, t.accountPage_teamLoginConfirm_title(), QString::fromStdString(message),
      {{t.accountPage_teamLoginConfirm_cancel(), ButtonVariant::Secondary, {}, true},
       {t.accountPage_teamLoginConfirm_confirm(), ButtonVariant::Primary,
        [this, proposal = std::move(proposal)] { app_.orchestrator.accept(proposal); }, true}});
}

}  // namespace screens
