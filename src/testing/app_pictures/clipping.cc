/*
 * Goes through the widgets below a window and collects the words that lack room, along with scroll
 * areas whose page is wider than their viewport. Words are compared first with the size that their
 * own widget needs, then with the widgets around it, up to the window. Sizes are read as they are
 * at the moment, so pending layouts have to be done before the call.
 */
#include "app_pictures/clipping.h"

#include <QAbstractButton>
#include <QLabel>
#include <QLayoutItem>
#include <QScrollArea>

#include "components/text.h"

namespace app_pictures {

namespace {

QString words_of(const QWidget& widget) {
  // Text that is not declared plain may hold markup, so the accessible name stands for it. Without
  // such a name the label counts as having no words and is not checked.
  if (const auto* label = qobject_cast<const QLabel*>(&widget))
    return label->textFormat() == Qt::PlainText ? label->text() : label->accessibleName();
  const auto* button = qobject_cast<const QAbstractButton*>(&widget);
  return button ? button->text() : QString();
}

bool is_too_small(QWidget& widget) {
  // QWidgetItem gives the minimum that a layout would use, which takes in the size hint and the
  // size policy.
  return widget.width() < QWidgetItem(&widget).minimumSize().width() ||
         (widget.hasHeightForWidth() && widget.height() < widget.heightForWidth(widget.width()));
}

// Pages scroll, but only up and down.
bool is_cut_off(const QWidget& widget) {
  // A label 40 high may stand out by 5 pixels: a top of -5 passes and one of -6 is reported.
  const int empty = widget.height() / 8;  // at the least, above and below the words
  bool scrolls = false;
  for (const QWidget* around = widget.parentWidget(); around; around = around->parentWidget()) {
    const QRect place(widget.mapTo(around, QPoint(0, 0)), widget.size());
    if (place.left() < 0 || place.right() >= around->width()) return true;
    const auto* area = qobject_cast<const QAbstractScrollArea*>(around->parentWidget());
    // Set before the heights are compared, so that the viewport itself is already exempt, as is
    // everything further out. Widths still count there.
    scrolls = scrolls || (area && area->viewport() == around);
    if (!scrolls && (place.top() < -empty || place.bottom() >= around->height() + empty))
      return true;
    if (around->isWindow()) break;
  }
  return false;
}

}  // namespace

std::vector<std::string> find_clipped(const QWidget& window) {
  std::vector<std::string> found;
  for (QWidget* widget : window.findChildren<QWidget*>()) {
    if (!widget->isVisible()) continue;
    const auto* area = qobject_cast<const QScrollArea*>(widget);
    // A page of 420 in a viewport of 380 gives 40; a page that fits gives zero or less.
    const int missing = area ? area->widget()->width() - area->viewport()->width() : 0;
    if (missing > 0) found.push_back("a page is too wide by " + std::to_string(missing));
    const QString words = words_of(*widget);
    if (!words.isEmpty() && (is_too_small(*widget) || is_cut_off(*widget)))
      found.push_back(words.toStdString());
  }
  return found;
}

std::vector<std::string> find_shortened(const QWidget& window) {
  std::vector<std::string> found;
  for (const QLabel* label : window.findChildren<QLabel*>()) {
    const auto* text = dynamic_cast<const components::Text*>(label);
    if (text && text->isVisible() && text->is_cut()) found.push_back(text->text().toStdString());
  }
  return found;
}

}  // namespace app_pictures
