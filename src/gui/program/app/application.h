/*
 * Declares the object that owns the whole running app, from the desktop facilities through the
 * host and the state to the view. The order of the members matters: C++ builds them from top to
 * bottom and destroys them in reverse, so a member may rely on those above it. Moving one can
 * leave another with a reference to something not yet built or already gone.
 */
#pragma once

#include <QObject>

#include "app/log_folder.h"
#include "app_state/app_state.h"
#include "bridge_client/engine_lib.h"
#include "desktop/app_window.h"
#include "desktop/computer_events.h"
#include "desktop/extension_channel.h"
#include "desktop/facilities.h"
#include "desktop/identity_accounts.h"
#include "desktop/system_recovery.h"
#include "desktop/task_loop.h"
#include "desktop/tray.h"
#include "desktop/web_window.h"
#include "desktop_session/appearance.h"
#include "ipc_manager/engine_link.h"
#include "shell/renewal.h"
#include "theme/variants.h"

namespace app {

// The running app: the desktop below, its state, and the views on top. Needs the QApplication.
class Application {
 public:
  Application(bridge_client::EngineLib engine, bool starts_at_login);
  ~Application();

  void show() { state_.window.show(); }  // in front
  // Links from the command line, from other launches and from the sign-in page all come through
  // here.
  void open(std::string link) { app_links_.tell(std::move(link)); }
  desktop::AppWindow::Relaunch wanted_relaunch() const { return window_.wanted_relaunch(); }

 private:
  const theme::ThemeVariant& wanted_look() const;
  void update_look();
  static std::optional<std::string> installed_version();

  desktop::TaskLoop tasks_;
  bridge_client::EngineLib engine_;  // ends before the tasks that call it

  desktop::AppWindow window_;
  desktop::Tray tray_;
  desktop::UserPrograms programs_;
  // The callback ends in app_links_, which is built further down, so it must not run before
  // construction is over.
  desktop::WebWindow sign_in_page_{[this](std::string link) { open(std::move(link)); }};
  desktop::WebWindow portal_page_;
  desktop::ExtensionChannel extension_{programs_};
  desktop::IdentityAccounts accounts_;
  desktop::UserSettings settings_;
  desktop::SystemUpdates updates_{tray_};
  // The events stand above the members that report into them, so they exist before the first
  // report and outlast the last.
  state::Events<host::PowerEvent> power_;
  state::Events<std::string> app_links_;
  state::Events<> recovery_;
  desktop::ComputerEvents computer_{power_};
  desktop::SystemRecovery recovery_plugin_{recovery_};
  // Stands above appearance_, whose callback writes into it.
  state::State<desktop_session::Look> system_look_;
  desktop_session::Appearance appearance_{
      [this](desktop_session::Look look) { system_look_.set(look); }};
  // Is given the desktop members above, so it has to be built after them and go before them.
  host::Host host_;

  ipc_manager::EngineLink link_{log_folder() + "/ipc.log"};
  app_state::AppState state_{link_, host_};
  // The callbacks look at the window and the state anew each time they are asked. Unsaved input
  // counts toward whether the app is in use.
  shell::Renewal renewal_{state_.manager,
                          {.installed_version = &installed_version,
                           .is_in_use = [this] { return window_.is_in_use(state_.has_unsaved()); },
                           .is_busy = [this] { return state_.is_busy(); },
                           .relaunch = [this] { window_.relaunch_unnoticed(); }}};

  // Goes before state_, to which the view's cards hold references.
  std::unique_ptr<QWidget> view_;
  const theme::ThemeVariant* look_ = nullptr;
  // Declared last and so ended first: no change can start update_look while the members above are
  // being destroyed.
  std::array<state::Following, 3> followings_;
};

}  // namespace app
