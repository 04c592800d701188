/*
 * Builds a titled section whose contents open and close under a Disclosure header, open at first.
 * The description and the child share one widget, so that the header shows or hides both.
 */
#include "diagnostics_screen/section.h"

#include "components/layout.h"

namespace diagnostics_screen {

using namespace components;

DiagnosticsSection::DiagnosticsSection(const QString& title, const QString& description,
                                       QWidget* child, QWidget* trailing)
    : description_(new Text(description, theme::body14_secondary)) {
  auto* header = new Disclosure(title, row({new Text(title, theme::heading16), Stretch{}}));
  auto* line = row({{header, 1}});
  if (trailing) {
    line->addSpacing(theme::spacing.space12);
    line->addWidget(trailing);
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
  // By now the text has a parent; shown without one, it would become a window of its own.
  description_->setVisible(!description.isEmpty());
}

void DiagnosticsSection::set_description(const QString& description) {
  description_->setText(description);
  description_->setVisible(!description.isEmpty());
}

}  // namespace diagnostics_screen
