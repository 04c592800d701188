#pragma once

#include <QPainter>

#include "theme/text_style.h"

// Drawing one line of text in a component that paints itself.
namespace components {

// The text with another hyphen in the name "Wi-Fi", so that no line ends there.
inline QString keep_names_whole(QString text) { return text.replace("Wi-Fi", "Wi\u2011Fi"); }

// The direction in which a text is set. In a right-to-left language, a text without any letter or
// digit of such a script (an address, a name, a file) still reads from left to right, or its parts
// would change places.
Qt::LayoutDirection direction_of(const QString& text, Qt::LayoutDirection interface);

// In the middle of the height of `box`, at its start, centre or end as the interface runs. What
// does not fit ends in an ellipsis.
void draw_line(QPainter& painter, const QRectF& box, const QString& text,
               const theme::TextStyle& style, const QColor& color, Qt::LayoutDirection interface,
               Qt::Alignment alignment = Qt::AlignLeft);

}  // namespace components
