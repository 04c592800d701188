#pragma once

#include <QPoint>
#include <QString>

class QWidget;

namespace components {

class Text;

enum class TooltipSide { Top, Bottom, Left, Right };

struct TooltipPlace {
  TooltipSide side = TooltipSide::Top;
  QPoint offset = {};
  bool wide = false;  // lets the bubble grow to 320 pixels instead of 184
};

// Shows a text in a bubble beside the widget while the pointer is over it. Screen readers say it
// after the widget's name. An empty text takes the tooltip away.
void set_tooltip(QWidget* widget, const QString& text, const TooltipPlace& place = {});

// From then on such a bubble has the whole text whenever a part of it is cut off.
void show_whole_under_pointer(Text* text);

}  // namespace components
