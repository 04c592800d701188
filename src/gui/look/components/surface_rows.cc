/*
 * Builds rows out of a bold title, a value and buttons. Three of the four kinds put title and
 * value together in `titled_value`, which changes its direction, gap and shares with the width;
 * `subtitle_row`, and `simple_row` for a control, arrange theirs without it. Each row ends in
 * `make_row`, which takes the finished layout and ties the buttons to the title for screen
 * readers.
 */
#include "components/surface_rows.h"

#include "components/copy_text.h"
#include "components/flow.h"
#include "components/layout.h"
#include "components/text.h"

namespace components {
namespace {

// Stretch factors for a wide row: of 700 pixels to share, the title gets 210 and the value 490, if
// their least sizes allow it.
constexpr int title_share = 3;
constexpr int value_share = 7;
constexpr int gap = theme::spacing.space24;
constexpr int least_wide = 400;

QBoxLayout* buttons(const std::vector<QWidget*>& actions) {
  auto* line = row({});
  for (QWidget* action : actions) {
    // Comparing with the first puts a gap between buttons but none before them.
    if (action != actions.front()) line->addSpacing(theme::spacing.space4);
    line->addWidget(action, 0, Qt::AlignVCenter);
  }
  return line;
}

// Rows have buttons of the same name: screen readers say the title with it.
QWidget* make_row(const QString& title, QLayout* layout) {
  auto* row = new QWidget;
  // This must come before the search: it makes the widgets of the layout, nested ones too,
  // children of the row, and `findChildren` sees nothing else.
  row->setLayout(layout);
  for (auto* button : row->findChildren<QPushButton*>()) {
    // A description that the button has already is kept.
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
QWidget* titled_value(const QString& title, QLayout* value, Narrow narrow,
                      CopyableText* at_end = nullptr) {
  // The title is item 0 and the value item 1; the stretch factors below rely on this order.
  auto* line = row({centred(new Text(title, theme::bold14)), value});
  auto* view = new QWidget;
  view->setLayout(line);
  // The function outlives this call, so it captures the pointers by value.
  arrange_by_width(view, least_wide, [=](bool is_wide) {
    // Three cases: a wide row is a line shared 3 to 7, a narrow one with `Beside` is a line shared
    // 1 to 1, and a narrow one with `Below` is a column.
    const bool is_below = !is_wide && narrow == Narrow::Below;
    line->setDirection(is_below ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight);
    line->setSpacing(is_below ? theme::spacing.space4 : gap);
    line->setStretch(0, is_wide ? title_share : 1);
    line->setStretch(1, is_wide ? value_share : 1);
    if (at_end) at_end->stand_at_end(!is_below);
  });
  return view;
}

}  // namespace

QWidget* simple_row(const QString& title, QWidget* value) {
  auto* text = dynamic_cast<Text*>(value);
  auto* copyable = dynamic_cast<CopyableText*>(value);
  // Neither kind of text, so a control, for instance, which does not take part in the shares of
  // `titled_value`.
  if (!text && !copyable) {
    // A value that keeps its size stands below the title where it does not fit beside it.
    auto* line = new WrapRow(gap, theme::spacing.space8, WrapRow::Lines::spread);
    line->addWidget(new Text(title, theme::bold14));
    line->addWidget(value);
    return make_row(title, line);
  }
  if (text) text->align(Qt::AlignTrailing | Qt::AlignVCenter);
  // A plain text wraps within its half of a narrow row; one that can be copied gets a line of its
  // own.
  const Narrow narrow = copyable ? Narrow::Below : Narrow::Beside;
  return make_row(title, row({titled_value(title, row({{value, 1}}), narrow, copyable)}));
}

QWidget* actions_right_row(const QString& title, QWidget* content,
                           const std::vector<QWidget*>& actions) {
  // The content's factor of 1 takes the spare width and so pushes the buttons to the end.
  auto* value = row({{centred(content), 1}});
  if (!actions.empty()) {
    value->addSpacing(theme::spacing.space8);
    value->addLayout(buttons(actions));
  }
  return make_row(title, row({titled_value(title, value, Narrow::Below)}));
}

QWidget* actions_below_row(const QString& title, QWidget* content,
                           const std::vector<QWidget*>& actions) {
  auto* lines = column({titled_value(title, row({{centred(content), 1}}), Narrow::Below)});
  if (!actions.empty()) {
    lines->addSpacing(theme::spacing.space16);
    // Unlike `buttons`, this can break the actions into several lines.
    auto* line =
        new WrapRow(theme::spacing.space4, theme::spacing.space4, WrapRow::Lines::trailing);
    for (QWidget* action : actions) line->addWidget(action);
    lines->addLayout(line);
  }
  return make_row(title, lines);
}

QWidget* subtitle_row(const QString& title, QWidget* subtitle,
                      const std::vector<QWidget*>& actions) {
  auto* line =
      row({{column({new Text(title, theme::bold14), Gap{theme::spacing.space4}, subtitle}), 1}});
  if (!actions.empty()) {
    line->addSpacing(theme::spacing.space16);
    line->addLayout(buttons(actions));
  }
  return make_row(title, line);
}

}  // namespace components
