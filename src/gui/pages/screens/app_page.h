#pragma once

#include "app_state/app_state.h"
#include "screens/navigation.h"
#include "screens/slide_in.h"

class QStackedWidget;

namespace screens {

// The app of a registered device: its pages, and the way between them.
class AppPage : public QWidget {
 public:
  // The app's state outlives it.
  explicit AppPage(app_state::AppState& app);

  void go_to(int destination);

 protected:
  void resizeEvent(QResizeEvent* event) override;

 private:
  QWidget* make_bar();
  void update_attention();
  void ask_for_help();
  void show_feedback_entry(const feedback::FeedbackState& state);

  app_state::AppState& app_;
  std::vector<Destination> destinations_;
  NavigationDrawer* drawer_;
  QWidget* bar_;       // opens the drawer in narrow windows
  SlideIn* slide_in_;  // has the drawer there
  QStackedWidget* pages_;
  state::Following trouble_, reauth_, feedback_;
  QString feedback_label_;  // empty when the user has nobody to turn to
};

}  // namespace screens
