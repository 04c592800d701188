/*
 * Breaks and draws plain text with `QTextLayout` in place of the painting of `QLabel`, so that
 * each line is as high as the style says. Size hint, height for a width, `is_cut` and `paintEvent`
 * all go through `break_into_lines`, which keeps what is measured and what is drawn alike. The
 * lines are not stored but made anew in each call, so there is nothing to refresh when text, style
 * or width change.
 */
#include "components/text.h"

#include <QPainter>
#include <QStyle>
#include <cmath>

#include "components/behind_dialog.h"
#include "components/draw_text.h"
#include "theme/current.h"

namespace components {

Text::Text(const QString& text, const theme::TextStyle& style, QWidget* parent)
    : QLabel(parent), style_(style) {
  setTextFormat(Qt::PlainText);
  setText(text);
  setAlignment(Qt::AlignLeading | Qt::AlignTop);
  QSizePolicy policy(QSizePolicy::Preferred, QSizePolicy::Minimum);
  policy.setHeightForWidth(true);
  setSizePolicy(policy);
}

void Text::set_text_style(const theme::TextStyle& style) {
  style_ = style;
  // Another style may need another size, so the parent's layout has to ask again; `update` alone
  // would just repaint.
  updateGeometry();
  update();
}

Text* Text::limit_lines(int lines) {
  most_lines_ = lines;
  QSizePolicy policy = sizePolicy();
  // A single line is equally high at any width.
  policy.setHeightForWidth(lines != 1);
  setSizePolicy(policy);
  return this;
}

Text* Text::align(Qt::Alignment alignment) {
  setAlignment(alignment);
  return this;
}

std::vector<QTextLine> Text::break_into_lines(QTextLayout& layout, double width, int* rest) const {
  QString content = keep_names_whole(text());
  // `QTextLayout` does not break at '\n', but does at this character. It is one for one, so
  // positions stay the same.
  content.replace('\n', QChar::LineSeparator);
  // Positions in `content` are also used on `text()`, by `paintEvent`, so what is done to the text
  // above must not shift them.
  layout.setText(content);
  layout.setFont(style_.font());
  QTextOption option(QStyle::visualAlignment(layoutDirection(), alignment()));
  option.setTextDirection(direction_of(text(), layoutDirection()));
  option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
  layout.setTextOption(option);
  layout.setCacheEnabled(true);
  std::vector<QTextLine> lines;
  layout.beginLayout();
  for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
    line.setLineWidth(width);
    const double top = static_cast<double>(lines.size()) * style_.line_height;
    line.setPosition({0, top + (style_.line_height - line.height()) / 2});
    lines.push_back(line);
    const qsizetype end = line.textStart() + line.textLength();
    // With a limit of 0 this never holds, as there is a line by now. A text that just fills its
    // last line is not cut.
    if (std::ssize(lines) == most_lines_ && end < content.size()) {
      // The start of the last line and not its end, because `paintEvent` draws that line again as
      // a whole.
      if (rest) *rest = line.textStart();
      break;
    }
  }
  layout.endLayout();
  return lines;
}

bool Text::is_cut() const {
  QTextLayout layout;
  int rest = -1;
  break_into_lines(layout, width(), &rest);
  return rest >= 0;
}

QSize Text::sizeHint() const {
  QTextLayout layout;
  double widest = 0;
  // So wide that in practice just the line breaks in the text itself count.
  const auto lines = break_into_lines(layout, 1e6, nullptr);
  for (const auto& line : lines) widest = std::max(widest, line.naturalTextWidth());
  // An empty text still takes up one line.
  const auto count = std::max<qsizetype>(std::ssize(lines), 1);
  return {static_cast<int>(std::ceil(widest)), static_cast<int>(count) * style_.line_height};
}

// The width of the longest word, at most 200. Only wider words are broken.
double Text::longest_word() const {
  constexpr double most = 200;
  QTextLayout layout(text(), style_.font());
  QTextOption option;
  option.setWrapMode(QTextOption::WordWrap);
  layout.setTextOption(option);
  double longest = 0;
  layout.beginLayout();
  for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
    line.setLineWidth(1);  // too little for two
    longest = std::max(longest, line.naturalTextWidth());
  }
  layout.endLayout();
  // A very long word, such as a path, must not force the window to be wide.
  return std::min(longest, most);
}

QSize Text::minimumSizeHint() const {
  const double width = most_lines_ == 1
                           ? QFontMetricsF(style_.font()).horizontalAdvance(QStringLiteral("…"))
                           : longest_word();
  // The least width never exceeds the wanted one. The height is that of one line; `heightForWidth`
  // tells what a wrapped text needs.
  return {std::min(static_cast<int>(std::ceil(width)), sizeHint().width()), style_.line_height};
}

int Text::heightForWidth(int width) const {
  QTextLayout layout;
  const auto lines = break_into_lines(layout, std::max(width, 1), nullptr);
  return static_cast<int>(std::max<qsizetype>(std::ssize(lines), 1)) * style_.line_height;
}

void Text::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const auto& colors = theme::colors();
  painter.setPen(QColor(looks_enabled(*this) ? style_.color(colors) : colors.text.disabled));
  QTextLayout layout;
  int rest = -1;
  const auto lines = break_into_lines(layout, width(), &rest);
  const int text_height = static_cast<int>(lines.size()) * style_.line_height;
  double top = 0;
  // A text of 40 in a height of 60 begins at 10 when centred and at 20 at the bottom.
  if (alignment() & Qt::AlignVCenter) top = (height() - text_height) / 2.0;
  if (alignment() & Qt::AlignBottom) top = height() - text_height;
  for (const auto& line : lines) {
    // A cut last line is left to `draw_line` below, or it would be drawn twice.
    if (rest < 0 || &line != &lines.back()) line.draw(&painter, {0, top});
  }
  if (rest >= 0) {
    const QRectF last(0, top + text_height - style_.line_height, width(), style_.line_height);
    // Hands over all the text from the start of the last line, not just the part that fitted.
    draw_line(painter, last, text().mid(rest), style_, painter.pen().color(), layoutDirection(),
              alignment() & Qt::AlignHorizontal_Mask);
  }
}

}  // namespace components
