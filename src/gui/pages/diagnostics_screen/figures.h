#pragma once

#include "components/text.h"

namespace diagnostics_screen {

// A measured value in large figures, in one line with its unit. Where that is wider than its place,
// all of it gets smaller.
class Figures : public QWidget {
 public:
  struct Unit {
    QString name;
    theme::TextStyle style;
    int gap = 0;  // before it
  };
  explicit Figures(const theme::TextStyle& style) : Figures(style, {}) {}
  Figures(const theme::TextStyle& style, const Unit& unit);

  void show_value(const QString& value, bool has_unit = false);
  void set_color(theme::ColorOf color);

 protected:
  void resizeEvent(QResizeEvent*) override { arrange(); }

 private:
  void arrange();

  theme::TextStyle style_;
  Unit unit_;
  components::Text *value_text_, *unit_text_;
};

}  // namespace diagnostics_screen
