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
QWidget* make_toggles();
QWidget* make_surfaces();
QWidget* make_banners();
QWidget* make_inputs();
QWidget* make_message();
QWidget* make_form();
QWidget* make_toasts();
QWidget* make_pickers();
QWidget* make_open_list();
QWidget* make_open_groups();
QWidget* make_tables();
QWidget* make_menu();
QWidget* make_artwork();

inline constexpr Page pages[] = {
    {"foundations", make_foundations}, {"buttons", make_buttons},
    {"toggles", make_toggles},         {"surfaces", make_surfaces},
    {"banners", make_banners},         {"inputs", make_inputs},
    {"message", make_message},         {"form", make_form},
    {"toasts", make_toasts},           {"pickers", make_pickers},
    {"open-list", make_open_list},     {"open-groups", make_open_groups},
    {"tables", make_tables},           {"menu", make_menu},
    {"artwork", make_artwork},
};

// A heading and what stands under it.
QWidget* section(const QString& title, std::initializer_list<components::Piece> pieces);

// The same in one line, with room between the pieces.
QLayout* line(std::initializer_list<components::Piece> pieces);

// Shows a component as if the pointer were over it.
template <typename Widget>
Widget* hovered(Widget* widget) {
  QWidget* inner = widget->focusProxy();
  (inner ? inner : widget)->setAttribute(Qt::WA_UnderMouse);
  return widget;
}

template <typename Widget>
Widget* disabled(Widget* widget) {
  widget->setEnabled(false);
  return widget;
}

}  // namespace gallery
