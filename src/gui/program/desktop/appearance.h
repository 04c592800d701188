#pragma once

#include <QTimer>

#include "state/state.h"

namespace desktop {

// How the user wants all programs to look. Follows the desktop's settings; without a desktop that
// tells them it is light, with the usual contrast.
class Appearance {
 public:
  struct Look {
    bool is_dark = false;
    bool has_high_contrast = false;
    bool operator==(const Look&) const = default;
  };

  Appearance();

  const state::State<Look>& look() const { return look_; }

 private:
  void read();

  state::State<Look> look_;
  QTimer changed_;  // the desktop starts it
};

}  // namespace desktop
