#pragma once

#include <QWidget>

#include "components/layout.h"

// The pages of the gallery. Each shows one family of components in all its states.
namespace gallery {

struct Page {
  const char* name;
  QWidget* (*make)();
};

QWidget* make_foundations();
QWidget* make_buttons();

inline constexpr Page pages[] = {
    {"foundations", make_foundations},
    {"buttons", make_buttons},
};

// A heading and what stands under it.
QWidget* section(const QString& title, std::initializer_list<components::Piece> pieces);

// The same in one line, with room between the pieces.
QLayout* line(std::initializer_list<components::Piece> pieces);

// Shows a component as if the pointer were over it.
template <typename Widget>
Widget* hovered(Widget* widget) {
  widget->setAttribute(Qt::WA_UnderMouse);
  return widget;
}

template <typename Widget>
Widget* disabled(Widget* widget) {
  widget->setEnabled(false);
  return widget;
}

}  // namespace gallery
