// When the app's window is on the screen, and how the app ends.

#pragma once

#include "home/ui_status_message_keeper.h"
#include "host/host.h"
#include "onboarding/orchestrator.h"

namespace shell {

class WindowLogic {
 public:
  // The arguments must outlive this object. Shows the window as soon as there is something to show,
  // and soon in any case; at a login only if the user has left it open.
  WindowLogic(ipc_manager::IpcManager& manager, const onboarding::Orchestrator& orchestrator,
              const home::UIStatusMessageKeeper& status, host::Host& host);

  void show();    // in front: also when the app is started a second time
  void toggle();  // by the tray's icon

  // ---- Quitting, which disconnects ----

  void quit();  // asks the user first
  const state::Events<>& quit_questions() const { return quit_questions_; }
  void confirm_quit();
  // The daemon does not let the user disconnect, so the app stays: the user is told.
  const state::Events<>& quit_refusals() const { return quit_refusals_; }

 private:
  void remember(bool is_open);  // for the next login
  async::Task<> show_when_ready();
  async::Task<> disconnect_and_quit();

  ipc_manager::IpcManager& manager_;
  const onboarding::Orchestrator& orchestrator_;
  const home::UIStatusMessageKeeper& status_;
  host::Host& host_;
  state::Events<> quit_questions_, quit_refusals_;
  bool is_open_for_question_ = false;  // whether to quit; the user had closed the window
  state::Following recovery_, openings_;
  async::TaskHandle<> showing_, quitting_;
};

}  // namespace shell
