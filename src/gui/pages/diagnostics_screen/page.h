#pragma once

#include <QWidget>

#include "app_state/app_state.h"

class QScrollArea;

namespace diagnostics_screen {

// How good the connection is, now and since the page was opened. It measures only while it can be
// seen, and begins anew each time it is opened.
class DiagnosticsPage : public QWidget {
 public:
  // The app's state outlives it.
  explicit DiagnosticsPage(app_state::AppState& app);

 protected:
  void showEvent(QShowEvent* event) override;
  void hideEvent(QHideEvent* event) override;

 private:
  class Content;
  app_state::AppState& app_;
  Content* content_ = nullptr;  // while the page is open, in the area below
  QScrollArea* scroll_ = nullptr;
  state::Following running_, collections_;
};

}  // namespace diagnostics_screen
