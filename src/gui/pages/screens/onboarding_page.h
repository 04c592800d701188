#pragma once

#include "home/tunnel_connection_logic.h"
#include "screens/stages.h"

namespace screens {

// Leads from a device without a registration to one with it: shows the stage of the keeper, and why
// the device has lost its registration if an administrator has removed it.
class OnboardingPage : public QWidget {
 public:
  // The arguments must outlive this object.
  OnboardingPage(onboarding::OnboardingKeeper& keeper, const home::TunnelConnectionLogic& tunnel,
                 host::Host& host);

 private:
  void show_stage(const onboarding::OnboardingState& state);
  void show_removal(const home::TunnelConnectionState& tunnel);

  onboarding::OnboardingKeeper& keeper_;
  host::Host& host_;
  QWidget* stage_ = nullptr;
  bool is_activating_ = false;  // the configuration that was chosen
  QWidget* removal_;
  state::Following states_, tunnels_;
};

}  // namespace screens
