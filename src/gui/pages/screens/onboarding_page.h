#pragma once

#include "screens/stages.h"

namespace screens {

// Leads from a device without a registration to one with it: shows the stage of the keeper, and why
// the device has lost its registration if an administrator has removed it.
class OnboardingPage : public QWidget {
 public:
  // The arguments must outlive this object.
  OnboardingPage(onboarding::OnboardingKeeper& keeper, const state::State<bool>& is_removed,
                 host::Host& host);

 private:
  void show_stage(const onboarding::OnboardingState& state);

  onboarding::OnboardingKeeper& keeper_;
  host::Host& host_;
  QWidget* stage_ = nullptr;
  bool is_activating_ = false;  // the configuration that was chosen
  QWidget* removal_;
  state::Following states_, removals_;
};

}  // namespace screens
