#pragma once

#include <QLabel>
#include <QTextLayout>

#include "theme/text_style.h"

namespace components {

// A text in a style of the type scale, with that style's line height and colour. It is never
// markup, whatever it contains. It wraps unless it is limited to one line.
class Text : public QLabel {
 public:
  explicit Text(const QString& text = {}, const theme::TextStyle& style = theme::body14,
                QWidget* parent = nullptr);

  const theme::TextStyle& text_style() const { return style_; }
  void set_text_style(const theme::TextStyle& style);

  // Ends a longer text with an ellipsis; 0 lifts the limit. Returns itself, for use in layouts.
  Text* limit_lines(int lines);
  Text* align(Qt::Alignment alignment);

  // Whether a part of the text does not show at this width.
  bool is_cut() const;

  QSize sizeHint() const override;
  QSize minimumSizeHint() const override;
  int heightForWidth(int width) const override;
  bool hasHeightForWidth() const override { return most_lines_ != 1; }

 protected:
  void paintEvent(QPaintEvent* event) override;

 private:
  double longest_word() const;
  // The lines at this width. When the last one is cut, `rest` gets where it begins.
  std::vector<QTextLine> break_into_lines(QTextLayout& layout, double width, int* rest) const;

  theme::TextStyle style_;
  int most_lines_ = 0;
};

}  // namespace components
