/*
 * Puts pieces together with the same gap between neighbours: section() stacks them under a title
 * in a widget, line() sets them side by side in a bare layout that a parent has to take over.
 */
#include "gallery/page.h"

#include "components/text.h"

namespace gallery {

using namespace components;

QWidget* section(const QString& title, std::initializer_list<Piece> pieces) {
  auto* box = new QWidget;
  auto* layout = column({new Text(title, theme::bold13.in(theme::secondary_text)), Gap{12}});
  bool first = true;
  for (const auto& piece : pieces) {
    // Three pieces get two gaps, none before the first.
    if (!first) layout->addSpacing(theme::spacing.space12);
    first = false;
    piece.add_to(*layout);
  }
  box->setLayout(layout);
  return box;
}

QLayout* line(std::initializer_list<Piece> pieces) {
  auto* layout = row({});
  bool first = true;
  for (const auto& piece : pieces) {
    if (!first) layout->addSpacing(theme::spacing.space12);
    first = false;
    piece.add_to(*layout);
  }
  layout->addStretch();
  return layout;
}

}  // namespace gallery
