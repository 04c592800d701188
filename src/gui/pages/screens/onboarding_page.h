#pragma once

#include "app_state/app_state.h"
#include "screens/stages.h"

namespace screens {

// Leads from a device without a registration to one with it: shows the stage of the keeper, and why
// the device has lost its registration if an administrator has removed it. While the daemon cannot
// be reached, the page says so in place of the stage, which then is as the user has left it.
class OnboardingPage : public QWidget {
 public:
  // The app's state outlives it.
  explicit OnboardingPage(app_state::AppState& app);

 private:
  void show_stage(const onboarding::OnboardingState& state);
  void show_problem(std::optional<ipc_manager::DaemonConnectionProblem> problem);
  void focus_shown();

  app_state::AppState& app_;
  QWidget* stage_ = nullptr;
  QWidget* problem_ = nullptr;  // of the service; null while there is none
  bool is_activating_ = false;  // the configuration that was chosen
  QWidget* removal_;
  state::Following states_, removals_, problems_;
};

}  // namespace screens
