#pragma once

#include <QWidget>

#include "app_state/app_state.h"

namespace screens {

// Says why the daemon cannot be reached, with a button to try again. Fills the page around it.
QWidget* make_service_problem(app_state::AppState& app,
                              ipc_manager::DaemonConnectionProblem problem);

// Stands in the window until the daemon has told whether the device is registered. Says why, when
// the daemon cannot be reached, or cannot read the registration for long.
class StartPage : public QWidget {
 public:
  // The app's state outlives it.
  explicit StartPage(app_state::AppState& app);

 private:
  void show_state();
  QWidget* make_content();

  app_state::AppState& app_;
  QWidget* content_ = nullptr;
  state::Following problem_, trouble_;
};

}  // namespace screens
