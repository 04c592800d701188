/*
 * Owns what the running app is made of and passes it along by reference: host_ takes the desktop
 * members and event sources, state_ is built on link_ and host_, and view_ on state_. Members are
 * therefore declared in the order in which they need each other. Destruction runs backwards and
 * removes the view before the state that it shows.
 */
#pragma once

#include <QObject>

#include "app_state/app_state.h"
#include "desktop/app_window.h"
#include "desktop/extension_channel.h"
#include "desktop/facilities.h"
#include "desktop/task_loop.h"
#include "desktop/tray.h"
#include "ipc_manager/engine_link.h"

namespace app {

// The running app: the desktop below, its state, and the views on top. Needs the QApplication and
// the engine's library.
class Application {
 public:
  Application();
  ~Application();

  void show() { state_.window.show(); }  // in front
  void open(std::string link) { app_links_.tell(std::move(link)); }
  bool wants_relaunch() const { return window_.wants_relaunch(); }

 private:
  void choose_theme();

  desktop::TaskLoop tasks_;

  desktop::AppWindow window_;
  desktop::Tray tray_;
  desktop::UserPrograms programs_;
  desktop::BrowserPages portal_pages_{programs_};
  desktop::ExtensionChannel extension_{programs_};
  desktop::NoAccounts accounts_;
  desktop::UserSettings settings_;
  desktop::SystemUpdates updates_;
  state::Events<host::PowerEvent> power_;
  state::Events<std::string> app_links_;
  state::Events<> recovery_;
  host::Host host_{window_,   programs_, nullptr,  portal_pages_, extension_, tray_,
                   accounts_, settings_, updates_, power_,        app_links_, recovery_};

  ipc_manager::EngineLink link_{std::nullopt};
  app_state::AppState state_{link_, host_};

  // Must stay below state_, so that it goes first. The window only gets a plain pointer to it.
  std::unique_ptr<QWidget> view_;
  state::Following registration_, tray_state_;
};

}  // namespace app
