/*
 * Stacks a title and sections in one column inside a scroll area that scrolls only up and down.
 * make_page builds the column and hands it to a Page, which adapts the margins at each resize;
 * make_section makes headed blocks that can be passed in as sections.
 */
#include "components/page.h"

#include <QScrollArea>

#include "components/text.h"

namespace components {
namespace {

constexpr int widest_narrow = 500;

class Page : public QScrollArea {
 public:
  explicit Page(QBoxLayout* lines) : lines_(lines) {
    auto* content = new QWidget;
    // The content owns the layout and the scroll area owns the content, so lines_ stays valid
    // while the page keeps that content.
    content->setLayout(lines);
    setFrameShape(NoFrame);
    setWidgetResizable(true);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setFocusPolicy(Qt::NoFocus);
    setWidget(content);
  }

 protected:
  void resizeEvent(QResizeEvent* event) override {
    // A page 500 wide still gets the small side margins, one of 501 the large ones.
    const int side = width() > widest_narrow ? theme::spacing.space32 : theme::spacing.space16;
    lines_->setContentsMargins(side, theme::spacing.space24, side, theme::spacing.space24);
    QScrollArea::resizeEvent(event);
  }

 private:
  QBoxLayout* lines_;
};

}  // namespace

QWidget* make_page(const QString& title, const std::vector<QWidget*>& sections) {
  auto* lines = column({new Text(title, theme::heading24)});
  lines->setSpacing(theme::spacing.space16);
  for (QWidget* section : sections) lines->addWidget(section);
  lines->addStretch(1);  // all of the room that is left: cards are as high as their content
  return new Page(lines);
}

QWidget* make_section(const QString& heading, QWidget* content) {
  auto* section = new QWidget;
  section->setLayout(column({Gap{theme::spacing.space8}, new Text(heading, theme::heading16),
                             Gap{theme::spacing.space8}, content}));
  return section;
}

}  // namespace components
