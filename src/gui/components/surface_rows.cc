/*
 * Builds rows that show a title with a value, and buttons beside or below it. Most functions lay
 * out the value, put it with the title into a TitledValue, which rearranges itself by its width,
 * and let make_row describe the buttons. subtitle_row does without a TitledValue and keeps its
 * arrangement at every width. The widgets passed in become children of the returned row, which has
 * no parent yet.
 */
#include "components/surface_rows.h"

#include "components/copy_text.h"
#include "components/layout.h"
#include "components/text.h"

namespace components {
namespace {

// Of 1000 pixels beside the gap, the title gets 300 and the value 700, unless a minimum size needs
// more.
constexpr int title_share = 3;
constexpr int value_share = 7;
constexpr int gap = theme::spacing.space24;
constexpr int least_wide = 400;

QBoxLayout* buttons(const std::vector<QWidget*>& actions) {
  auto* line = row({});
  for (QWidget* action : actions) {
    // Space goes only between buttons. Without actions the loop does not run and front() is not
    // called.
    if (action != actions.front()) line->addSpacing(theme::spacing.space4);
    line->addWidget(action, 0, Qt::AlignVCenter);
  }
  return line;
}

// Rows have buttons of the same name: screen readers say the title with it.
QWidget* make_row(const QString& title, QLayout* layout) {
  auto* row = new QWidget;
  row->setLayout(layout);
  // Must come after setLayout, which makes the widgets in the layout and its nested layouts
  // children of the row. A description set before is kept.
  for (auto* button : row->findChildren<QPushButton*>()) {
    if (button->accessibleDescription().isEmpty()) button->setAccessibleDescription(title);
  }
  return row;
}

// A text stands in the middle of its row, like the buttons beside it.
QWidget* centred(QWidget* content) {
  if (auto* text = dynamic_cast<Text*>(content)) text->align(Qt::AlignLeading | Qt::AlignVCenter);
  return content;
}

enum class Narrow { Beside, Below };

// A title and its value. Where there is little room they share it evenly, or the value stands below
// the title.
class TitledValue : public QWidget {
 public:
  TitledValue(const QString& title, QLayout* value, Narrow narrow)
      : line_(row({centred(new Text(title, theme::bold14)), value})), narrow_(narrow) {
    setLayout(line_);
    // Matches the initial is_narrow_; resizeEvent acts only on a change, so a row that starts wide
    // would otherwise not be arranged.
    arrange(false);
  }

 protected:
  void resizeEvent(QResizeEvent*) override {
    const bool is_narrow = width() < least_wide;
    // Rearranges only when the width crosses the limit: 399 is narrow, 400 is not.
    if (is_narrow != std::exchange(is_narrow_, is_narrow)) arrange(is_narrow);
  }

 private:
  void arrange(bool is_narrow) {
    const bool is_below = is_narrow && narrow_ == Narrow::Below;
    line_->setDirection(is_below ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight);
    line_->setSpacing(is_below ? theme::spacing.space4 : gap);
    // Index 0 is the title and 1 the value, as the constructor lists them.
    line_->setStretch(0, is_narrow ? 1 : title_share);
    line_->setStretch(1, is_narrow ? 1 : value_share);
  }

  QBoxLayout* line_;
  Narrow narrow_;
  bool is_narrow_ = false;
};

}  // namespace

QWidget* simple_row(const QString& title, QWidget* value) {
  auto* end = row({});
  Narrow narrow = Narrow::Beside;
  // A text may wrap in all of its share; a control keeps its size.
  if (auto* text = dynamic_cast<Text*>(value)) {
    text->align(Qt::AlignTrailing | Qt::AlignVCenter);
    end->addWidget(value, 1);
  } else if (auto* copyable = dynamic_cast<CopyableText*>(value)) {
    copyable->stand_at_end();
    narrow = Narrow::Below;  // it does not wrap
    end->addWidget(value, 1);
  } else {
    // The stretch pushes the control to the end.
    end->addStretch();
    end->addWidget(value, 0, Qt::AlignVCenter);
  }
  return make_row(title, row({new TitledValue(title, end, narrow)}));
}

QWidget* actions_right_row(const QString& title, QWidget* content,
                           const std::vector<QWidget*>& actions) {
  auto* value = row({{centred(content), 1}});
  if (!actions.empty()) {
    value->addSpacing(theme::spacing.space8);
    value->addLayout(buttons(actions));
  }
  return make_row(title, row({new TitledValue(title, value, Narrow::Below)}));
}

QWidget* actions_below_row(const QString& title, QWidget* content,
                           const std::vector<QWidget*>& actions) {
  auto* lines = column({new TitledValue(title, row({{centred(content), 1}}), Narrow::Below)});
  if (!actions.empty()) {
    lines->addSpacing(theme::spacing.space16);
    // The buttons have a line of their own, and the stretch moves them to its end.
    lines->addLayout(row({Stretch{}, buttons(actions)}));
  }
  return make_row(title, lines);
}

QWidget* subtitle_row(const QString& title, QWidget* subtitle,
                      const std::vector<QWidget*>& actions) {
  // Title and subtitle take all the room that the buttons leave.
  auto* line =
      row({{column({new Text(title, theme::bold14), Gap{theme::spacing.space4}, subtitle}), 1}});
  if (!actions.empty()) {
    line->addSpacing(theme::spacing.space16);
    line->addLayout(buttons(actions));
  }
  return make_row(title, line);
}

}  // namespace components
