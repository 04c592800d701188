#pragma once

#include <QBoxLayout>
#include <QWidget>
#include <functional>

#include "theme/layout_tokens.h"

// Layouts as they are written most often. Each piece is a widget, a layout, a gap or the rest of
// the room:
//
//   column({title, Gap{4}, subtitle, Stretch{}, row({cancel, Gap{8}, save})})
namespace components {

struct Gap {
  int pixels = 0;
};
struct Stretch {
  int factor = 1;
};

class Piece {
 public:
  Piece(QWidget* widget, int stretch = 0)
      : add_([=](auto& box) { box.addWidget(widget, stretch); }) {}
  Piece(QLayout* layout, int stretch = 0)
      : add_([=](auto& box) { box.addLayout(layout, stretch); }) {}
  Piece(Gap gap) : add_([=](auto& box) { box.addSpacing(gap.pixels); }) {}
  Piece(Stretch stretch) : add_([=](auto& box) { box.addStretch(stretch.factor); }) {}

  void add_to(QBoxLayout& box) const { add_(box); }

 private:
  std::function<void(QBoxLayout&)> add_;
};

inline QBoxLayout* line_up(QBoxLayout* box, std::initializer_list<Piece> pieces) {
  box->setContentsMargins(0, 0, 0, 0);
  box->setSpacing(0);
  for (const auto& piece : pieces) piece.add_to(*box);
  return box;
}
inline QBoxLayout* column(std::initializer_list<Piece> pieces) {
  return line_up(new QVBoxLayout, pieces);
}
inline QBoxLayout* row(std::initializer_list<Piece> pieces) {
  return line_up(new QHBoxLayout, pieces);
}

}  // namespace components
