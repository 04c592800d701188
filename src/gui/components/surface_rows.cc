#include "components/surface_rows.h"

#include "components/layout.h"
#include "components/text.h"

namespace components {
namespace {

constexpr int title_share = 3;
constexpr int value_share = 7;
constexpr int gap = theme::spacing.space24;

QBoxLayout* buttons(const std::vector<QWidget*>& actions) {
  auto* line = row({});
  for (QWidget* action : actions) {
    if (action != actions.front()) line->addSpacing(theme::spacing.space4);
    line->addWidget(action, 0, Qt::AlignVCenter);
  }
  return line;
}

QWidget* holding(QLayout* layout) {
  auto* widget = new QWidget;
  widget->setLayout(layout);
  return widget;
}

// A text stands in the middle of its row, like the buttons beside it.
QWidget* centred(QWidget* content) {
  if (auto* text = dynamic_cast<Text*>(content)) text->align(Qt::AlignLeading | Qt::AlignVCenter);
  return content;
}

QBoxLayout* title_and(const QString& title, QLayout* value) {
  return row(
      {{centred(new Text(title, theme::bold14)), title_share}, Gap{gap}, {value, value_share}});
}

}  // namespace

QWidget* simple_row(const QString& title, QWidget* value) {
  auto* end = row({});
  // A text may wrap in all of its share; a control keeps its size.
  if (auto* text = dynamic_cast<Text*>(value)) {
    text->align(Qt::AlignTrailing | Qt::AlignVCenter);
    end->addWidget(value, 1);
  } else {
    end->addStretch();
    end->addWidget(value, 0, Qt::AlignVCenter);
  }
  return holding(title_and(title, end));
}

QWidget* actions_right_row(const QString& title, QWidget* content,
                           const std::vector<QWidget*>& actions) {
  auto* value = row({{centred(content), 1}});
  if (!actions.empty()) {
    value->addSpacing(theme::spacing.space8);
    value->addLayout(buttons(actions));
  }
  return holding(title_and(title, value));
}

QWidget* actions_below_row(const QString& title, QWidget* content,
                           const std::vector<QWidget*>& actions) {
  auto* lines = column({title_and(title, row({{centred(content), 1}}))});
  if (!actions.empty()) {
    lines->addSpacing(theme::spacing.space16);
    lines->addLayout(row({Stretch{}, buttons(actions)}));
  }
  return holding(lines);
}

QWidget* subtitle_row(const QString& title, QWidget* subtitle,
                      const std::vector<QWidget*>& actions) {
  auto* line =
      row({{column({new Text(title, theme::bold14), Gap{theme::spacing.space4}, subtitle}), 1}});
  if (!actions.empty()) {
    line->addSpacing(theme::spacing.space16);
    line->addLayout(buttons(actions));
  }
  return holding(line);
}

}  // namespace components
