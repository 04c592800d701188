#pragma once

#include <QWidget>
#include <functional>

#include "components/text.h"
#include "home/error_mapping.h"

namespace screens {

struct ErrorActions {
  std::function<void()> learn_more;
  std::function<void()> solve;       // log in, or try again; empty when the user can do neither
  std::function<void()> disconnect;  // empty when the user may not
};

// Stands in the place of the connection when there is none to be had. Whoever gives it the keyboard
// gives it to the first action, with which a screen reader says what is wrong.
class ErrorPanel : public QWidget {
 public:
  ErrorPanel(const home::ErrorMapping& error, const ErrorActions& actions);

  // Whether another attempt is under way. Nothing else moves or loses the keyboard by that.
  void show_attempt(bool is_trying);

 private:
  components::Text* attempt_;
};

}  // namespace screens
