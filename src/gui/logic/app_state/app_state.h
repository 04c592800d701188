// All that the app knows and does, without its windows. README.md shows how views use it.

#pragma once

#include "connection_quality/frequent_stats.h"
#include "connection_quality/speed_test_keeper.h"
#include "connection_quality/troubleshooting_keeper.h"
#include "feedback/feedback_logic.h"
#include "global_acceleration/global_acceleration_keeper.h"
#include "home/connection_progress.h"
#include "home/connection_trouble.h"
#include "home/ui_status_message_keeper.h"
#include "host/host.h"
#include "ipc_manager/ipc_manager.h"
#include "onboarding/orchestrator.h"
#include "profile/profile_keeper.h"
#include "repositories/repositories.h"
#include "setting_lists/setting_lists.h"
#include "settings_keeper/settings_keeper.h"
#include "shell/client_notifications.h"
#include "shell/power_events.h"
#include "shell/tray_logic.h"
#include "sign_in/reauth_controller.h"
#include "sign_in/silent_sign_in.h"
#include "sysex/sysex_logic.h"

namespace app_state {

// Lives on the thread of the user interface, in an async::LocalThread.
struct AppState {
  // Begins to connect to the daemon. The arguments must outlive this object.
  AppState(ipc_manager::DaemonLink& link, host::Host& host);
  AppState(const AppState&) = delete;

  // Whether something is under way that a restart of the app would end: a sign-in, the login to a
  // network, an enrolment, a collection of diagnostics, a speed test, feedback with its logs.
  bool is_busy() const;
  // Whether a restart would forget what the user has written, or had measured.
  bool has_unsaved() const;

  host::Host& host;
  ipc_manager::IpcManager manager;
  repositories::Repositories repositories{manager};

  sign_in::RegistrationLogic registration{manager.calls(), repositories};
  sign_in::QzAuthenticator authenticator{manager, host};
  sign_in::ReauthController reauth{manager, repositories, registration, authenticator, host};
  sign_in::SilentSignIn silent_sign_in{manager, host.identity_provider};

  home::TunnelConnectionLogic tunnel{manager};
  home::ConnectionProgress progress{tunnel};
  home::ConnectionTrouble trouble{tunnel};
  home::UIStatusMessageKeeper status{manager, repositories, tunnel};
  sysex::SysexLogic sysex{manager, repositories, host.system_extension};

  onboarding::OnboardingKeeper onboarding{manager, repositories, authenticator};
  onboarding::Orchestrator orchestrator{registration, tunnel, onboarding};

  settings_keeper::SettingsKeeper settings{manager.calls(), repositories};
  setting_lists::SettingLists lists{manager.calls(), repositories};
  global_acceleration::GlobalAccelerationKeeper global_acceleration{manager.calls(), repositories};
  connectivity::ConnectivityKeeper connectivity{manager, repositories, tunnel};

  connection_quality::FrequentStats frequent_stats{manager.calls()};
  connection_quality::SpeedTestKeeper speed_test{manager.calls()};
  connection_quality::TroubleshootingKeeper troubleshooting{manager.calls()};
  feedback::FeedbackLogic feedback{manager.calls(), repositories, registration, host};

  shell::CaptivePortalKeeper captive_portal{manager, tunnel, host.portal_window};
  shell::BannerKeeper banners{
      {manager, repositories, tunnel, status, connectivity, reauth, sysex, captive_portal}};
  profile::ProfileKeeper profile{repositories, settings, tunnel, banners};
  shell::WindowLogic window{manager, orchestrator, status, host};
  shell::TrayLogic tray{
      {tunnel, status, settings, orchestrator, banners, reauth, window, host.updater}};
  shell::PowerEvents power{manager, host.power};
  shell::ClientNotifications notifications{manager, host};

 private:
  void log_states();
  async::Task<> start();

  std::vector<state::Following> logged_;
  async::TaskHandle<> starting_;
};

}  // namespace app_state
