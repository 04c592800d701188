/*
 * Draws icons from SVG files in one colour, sharp at the device's pixel ratio and turned round
 * where the layout runs from right to left. paint() works out size and place in device pixels and
 * takes the tinted picture from Qt's pixmap cache, or renders it. themed() wraps the same drawing
 * in a QIcon whose colour is chosen at each painting.
 */
#include "artwork/icon.h"

#include <QIconEngine>
#include <QPainter>
#include <QPixmapCache>

#include "artwork/svg.h"
#include "theme/current.h"

namespace artwork {
namespace {

struct IconFile {
  const char* name;
  bool points;  // is turned round in right-to-left languages
};

// Indexed by the value of Icon, so the entries must stand in the order of its values.
constexpr IconFile files[] = {
#define ICON(name, file, points) {file, points},
#include "artwork/icons.inc"
#undef ICON
};

// The icon in one colour, of so many device pixels a side.
QPixmap tinted(Icon icon, int side, const QColor& color, bool mirrored) {
  const IconFile& file = files[static_cast<int>(icon)];
  const bool turned = mirrored && file.points;
  // Holds whether the picture is really turned, not the layout's direction, so an icon that does
  // not point has one entry for both.
  const QString key =
      QStringLiteral("icon %1 %2 %3 %4").arg(file.name).arg(side).arg(color.rgba()).arg(turned);
  QPixmap pixmap;
  if (QPixmapCache::find(key, &pixmap)) return pixmap;
  QImage image = render_svg(svg_source(file.name), {side, side});
  QPainter painter(&image);
  // Keeps the alpha of the drawing and replaces its colours, so only the shape in the file
  // matters.
  painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
  painter.fillRect(image.rect(), color);
  painter.end();
  pixmap = QPixmap::fromImage(turned ? image.mirrored(true, false) : image);
  QPixmapCache::insert(key, pixmap);
  return pixmap;
}

class ThemedEngine : public QIconEngine {
 public:
  ThemedEngine(Icon icon, QColor color) : icon_(icon), color_(color) {}

  void paint(QPainter* painter, const QRect& box, QIcon::Mode mode, QIcon::State) override {
    const auto& text = theme::colors().text;
    // An invalid colour stands for the theme's primary text colour, read here so that a new theme
    // shows at the next painting. Disabled icons lose even a fixed colour.
    QColor color = color_.isValid() ? color_ : QColor(text.primary);
    if (mode == QIcon::Disabled) color = text.disabled;
    artwork::paint(*painter, icon_, box, color, painter->layoutDirection());
  }
  QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State state) override {
    QPixmap pixmap(size);
    // A new pixmap has undefined content, and the icon does not cover all of it.
    pixmap.fill(Qt::transparent);
    QPainter painter(&pixmap);
    paint(&painter, pixmap.rect(), mode, state);
    return pixmap;
  }
  QIconEngine* clone() const override { return new ThemedEngine(*this); }

 private:
  Icon icon_;
  QColor color_;
};

}  // namespace

void paint(QPainter& painter, Icon icon, const QRectF& box, const QColor& color,
           Qt::LayoutDirection direction) {
  const double ratio = painter.device()->devicePixelRatioF();
  const double side = std::min(box.width(), box.height());
  const int pixels = static_cast<int>(std::lround(side * ratio));
  if (pixels <= 0) return;
  // On whole device pixels the icon stays sharp.
  auto snap = [&](double position) { return std::round(position * ratio) / ratio; };
  // At a ratio of 1.5, a box 25 wide and 20 high gives 30 pixels; the left edge moves from 2.5 to
  // 4 / 1.5, about 2.67.
  const QRectF target(snap(box.center().x() - side / 2), snap(box.center().y() - side / 2),
                      pixels / ratio, pixels / ratio);
  const QPixmap pixmap = tinted(icon, pixels, color, direction == Qt::RightToLeft);
  painter.drawPixmap(target, pixmap, pixmap.rect());
}

// The QIcon takes ownership of the engine.
QIcon themed(Icon icon, QColor color) { return QIcon(new ThemedEngine(icon, color)); }

}  // namespace artwork
