#pragma once

#include "screens/stages.h"

namespace screens {

// Leads from a device without a registration to one with it: shows the stage of the keeper.
class OnboardingPage : public QWidget {
 public:
  // Both outlive it.
  OnboardingPage(onboarding::OnboardingKeeper& keeper, host::Host& host);

 private:
  void show_stage(const onboarding::OnboardingState& state);

  onboarding::OnboardingKeeper& keeper_;
  host::Host& host_;
  QWidget* stage_ = nullptr;
  bool is_activating_ = false;  // the configuration that was chosen
  state::Following states_;
};

}  // namespace screens
