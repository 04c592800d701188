/*
 * Draws the cards of a screen and lays out what stands on them. `Surface` stacks a header over a
 * content and paints one box behind both, while `SurfaceList` puts several parts into one box and
 * paints the lines between them. Colours are asked for in the paint events, through functions and
 * not as stored values, so a repaint is enough to show those of another theme.
 */
#include "components/surface.h"

#include "components/layout.h"
#include "components/text.h"
#include "theme/current.h"

namespace components {
namespace {

class IconView : public QWidget {
 public:
  IconView(artwork::Icon icon, int side, theme::ColorOf color) : icon_(icon), color_(color) {
    setFixedSize(side, side);
  }

 private:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    artwork::paint(painter, icon_, rect(), color_(theme::colors()), layoutDirection());
  }
  artwork::Icon icon_;
  theme::ColorOf color_;
};

Box card() {
  const auto& colors = theme::colors();
  return {.fill = colors.bg.base, .border = colors.border.base, .radius = theme::radius().md};
}

}  // namespace

QWidget* icon_view(artwork::Icon icon, int side, theme::ColorOf color) {
  return new IconView(icon, side, color);
}

Surface::Surface(QWidget* header, QWidget* content, QWidget* parent)
    : QWidget(parent), box_(column({})), content_(content), look_(card) {
  // Either part may be null and is then left out, so a card may also be empty.
  for (QWidget* part : {header, content}) {
    if (part) box_->addWidget(part);
  }
  setLayout(box_);
  const int all = theme::spacing.space20;
  set_padding({all, all, all, all});
  setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Minimum);
}

void Surface::set_padding(const QMargins& padding) { box_->setContentsMargins(padding); }

void Surface::stretch() {
  // The header keeps a factor of 0, so the height that is left goes to the content.
  if (content_) box_->setStretchFactor(content_, 1);
  setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Expanding);
}

void Surface::set_look(std::function<Box()> look) {
  // An empty function must not be given: `paintEvent` calls it without a check.
  look_ = std::move(look);
  update();
}

void Surface::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  paint_box(painter, rect(), look_());
}

QWidget* make_header(const SurfaceHeader& header) {
  auto* texts = column({new Text(header.title, header.title_style)});
  QWidget* subtitle = header.subtitle_view;
  // A `subtitle_view` wins, and the text is then ignored.
  if (!subtitle && !header.subtitle.isEmpty())
    subtitle = new Text(header.subtitle, header.subtitle_style);
  if (subtitle) {
    texts->addSpacing(header.subtitle_gap);
    texts->addWidget(subtitle);
  }
  // Takes the spare height when `trailing` is taller, so that the title stays at the top.
  texts->addStretch();
  auto* line = row({});
  if (header.icon) {
    // With a line of 20 and an icon of 16 there are (20 - 16) / 2 = 2 pixels above it. An icon
    // taller than the line gets 0.
    auto* icon = icon_view(*header.icon, header.icon_side, header.icon_color);
    // A small icon stands in the middle of the title's line.
    const int above = std::max(0, (header.title_style.line_height - header.icon_side) / 2);
    line->addLayout(column({Gap{above}, icon, Stretch{}}));
    line->addSpacing(header.icon_gap);
  }
  line->addLayout(texts, 1);
  if (header.trailing) {
    line->addSpacing(theme::spacing.space24);
    line->addWidget(header.trailing, 0, Qt::AlignVCenter);
  }
  auto* view = new QWidget;
  view->setLayout(line);
  line->setContentsMargins(0, 0, 0, header.below);
  return view;
}

SurfaceList::SurfaceList(const std::vector<QWidget*>& items, QWidget* parent)
    : QWidget(parent), items_(items) {
  auto* layout = column({});
  layout->setSpacing(1);  // for the line; a part that is hidden has none
  const int all = theme::spacing.space20;
  for (QWidget* item : items) {
    // The room is inside each item and not around the layout, so the lines can run from border to
    // border. It replaces margins that the item had.
    item->setContentsMargins(all, all, all, all);
    layout->addWidget(item);
  }
  setLayout(layout);
}

void SurfaceList::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  paint_box(painter, rect(), card());
  const QWidget* above = nullptr;
  for (const QWidget* item : items_) {
    // The first part that shows has no line above it, even when hidden ones come before it. Items
    // must live as long as the list, since their pointers are read here at each paint.
    if (item->isHidden()) continue;
    if (above) {
      // The line fills the pixel of spacing above the item: for an item at y = 61 it lies at 60.
      // It leaves out the card's border at both sides.
      const QRectF line(1, item->y() - 1, width() - 2, 1);
      paint_line(painter, line, theme::colors().border.base);
    }
    above = item;
  }
}

}  // namespace components
