#pragma once

#include <QPointer>
#include <QWidget>

#include "app_state/app_state.h"
#include "components/toast.h"

namespace screens {

// All that the app's window shows: the start page, the onboarding or the pages of the app, and over
// them what the app asks and tells.
class MainView : public QWidget {
 public:
  // The app's state outlives it.
  explicit MainView(app_state::AppState& app);

 private:
  void show_phase(onboarding::Phase phase);
  void show_registration(const sign_in::RegistrationState& state);
  void ask_to_quit();
  void ask_to_enrol(sign_in::EnrolmentProposal proposal);

  app_state::AppState& app_;
  QWidget* face_ = nullptr;
  onboarding::Phase phase_ = onboarding::Phase::starting;
  QPointer<QWidget> quit_question_, enrolment_question_;  // while they are open
  QPointer<components::Toast> farewell_;                  // told that the user has logged out
  sign_in::RegistrationState registration_;               // as the user was last told
  std::vector<state::Following> followings_;
};

}  // namespace screens
