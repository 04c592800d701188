/*
 * Builds a titled block that folds: a header line holds the title and an optional trailing widget,
 * and the content under it holds the description and an optional child. The header gets the
 * content as its details and starts out expanded.
 */
#include "diagnostics_screen/section.h"

#include "components/flow.h"
#include "components/layout.h"

namespace diagnostics_screen {

using namespace components;

namespace {

constexpr int least_wide = 400;  // for a button beside the title

}  // namespace

DiagnosticsSection::DiagnosticsSection(const QString& title, const QString& description,
                                       QWidget* child, QWidget* trailing)
    : description_(new Text(description, theme::body14_secondary)) {
  auto* header = new Disclosure(title, row({new Text(title, theme::heading16), Stretch{}}));
  auto* line = new QWidget;
  auto* parts = row({{header, 1}});
  line->setLayout(parts);
  if (trailing) {
    parts->addWidget(trailing);
    // When narrow, the trailing widget goes under the title. The leading alignment then keeps it
    // from stretching over the whole line; the empty alignment undoes this when the line is wide
    // again.
    arrange_by_width(line, least_wide, [parts, trailing](bool is_wide) {
      parts->setDirection(is_wide ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
      parts->setSpacing(is_wide ? theme::spacing.space12 : theme::spacing.space4);
      parts->setAlignment(trailing, is_wide ? Qt::Alignment() : Qt::AlignLeading);
    });
  }
  auto* content = new QWidget;
  auto* lines = column({description_});
  if (child) {
    lines->addSpacing(theme::spacing.space12);
    lines->addWidget(child);
  }
  content->setLayout(lines);
  setLayout(column({line, Gap{theme::spacing.space4}, content}));
  header->set_details(content);
  header->expand(true);
  // An empty description is hidden so that it leaves no blank line.
  description_->setVisible(!description.isEmpty());
}

void DiagnosticsSection::set_description(const QString& description) {
  description_->setText(description);
  description_->setVisible(!description.isEmpty());
}

}  // namespace diagnostics_screen
