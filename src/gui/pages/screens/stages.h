// The stages of the onboarding, as the user sees them. Each shows a stage of the keeper and tells
// it what the user does.

#pragma once

#include <QWidget>

#include "host/host.h"
#include "onboarding/onboarding_keeper.h"

namespace screens {

struct StageContext {
  onboarding::OnboardingKeeper& keeper;
  host::Host& host;
  bool can_go_back = false;
};

QWidget* make_initializing_stage();
QWidget* make_product_stage(const StageContext& context);
QWidget* make_team_stage(const StageContext& context, const onboarding::TeamStage& stage);
QWidget* make_configuration_stage(const StageContext& context,
                                  const onboarding::ConfigurationStage& stage);
QWidget* make_sign_in_stage(const StageContext& context, const onboarding::SignInStage& stage);

// The last stage of a new device: asks for the permission to show notifications. `done` is called
// once the user has decided.
QWidget* make_notification_stage(host::Notifications& notifications, std::function<void()> done);

}  // namespace screens
