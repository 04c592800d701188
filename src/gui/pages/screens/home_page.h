#pragma once

#include <optional>

#include <QTimer>

#include "app_state/app_state.h"
#include "components/button.h"
#include "components/text.h"
#include "home/connection_button.h"
#include "home/error_mapping.h"
#include "screens/connection_picture.h"
#include "screens/error_panel.h"

namespace screens {

// The app's first page: the state of the tunnel, and the button that connects and disconnects.
class HomePage : public QWidget {
 public:
  // The app's state outlives it.
  HomePage(app_state::AppState& app, std::function<void()> open_settings);

 private:
  QWidget* make_connection();
  void show_state();
  void show_button();
  void show_error(const std::optional<home::ErrorMapping>& error);
  std::optional<home::ErrorMapping> current_error() const;
  void ignore_clicks_for_a_moment();
  std::function<void()> unless_ignored(std::function<void()> press) const;
  bool uses_post_quantum_encryption() const;

  app_state::AppState& app_;
  ConnectionPicture* picture_;
  components::Text* label_;
  components::Text* subtitle_;
  components::Button* button_;
  components::Text* note_;
  QWidget* post_quantum_;
  QWidget* connection_;
  QWidget* place_;    // of the connection or the error
  QWidget* loading_;  // stands there while the daemon loads the registration
  ErrorPanel* error_panel_ = nullptr;
  std::string shown_error_;
  bool connects_ = true;  // what the button does
  QTimer clicks_ignored_;

  std::vector<state::Following> followings_;
};

}  // namespace screens
