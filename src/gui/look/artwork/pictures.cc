/*
 * Draws the pictures, logos and icons from embedded SVG text whose colours are replaced before it
 * is rendered. The widgets go through paint_file(), which reads the theme at every repaint and
 * keeps the finished pixmap in Qt's shared cache. The icons go through DrawnIcon, which holds one
 * SVG text and renders it anew for each size, so their colours are settled when the icon is made.
 */
#include "artwork/pictures.h"

#include <QIconEngine>
#include <QPainter>
#include <QPixmapCache>
#include <QStyle>

#include "artwork/svg.h"
#include "text/enum_table.h"
#include "theme/current.h"

namespace artwork {
namespace {

constexpr QSize logo_size(27, 12);
constexpr QSize titled_logo_size(120, 18);
constexpr int title_gap = theme::spacing.space6;

// The files are drawn in these greys, which stand for the accent, its lighter shade, and the
// background.
QByteArray recolored(QByteArray source, theme::Color accent, theme::Color background) {
  // QColor::name() gives "#rrggbb" without the alpha, so only the solid part of a colour reaches
  // the SVG text.
  auto name = [](theme::Color color) { return QColor(color).name().toLatin1(); };
  return source.replace("#737373", name(accent))
      .replace("#a3a3a3", name(theme::blend(background, accent, 0.65)))
      .replace("#ffffff", name(background));
}

void paint_file(QPainter& painter, const QString& file, const QRectF& box, theme::Color accent) {
  const theme::Color background = theme::colors().bg.base;
  const double ratio = painter.device()->devicePixelRatioF();
  // The box is in logical pixels, the image in those of the screen: the logo of 27 x 12 at a ratio
  // of 2 is rendered at 54 x 24.
  const QSize pixels = (box.size() * ratio).toSize();
  // The key holds everything that changes the pixels. After a change of theme other keys are
  // looked up, so nobody has to clear the cache.
  const QString key = QStringLiteral("picture %1 %2 %3 %4 %5")
                          .arg(file)
                          .arg(pixels.width())
                          .arg(pixels.height())
                          .arg(accent.argb)
                          .arg(background.argb);
  QPixmap pixmap;
  if (!QPixmapCache::find(key, &pixmap)) {
    pixmap =
        QPixmap::fromImage(render_svg(recolored(svg_source(file), accent, background), pixels));
    // Qt may drop the entry at any time; the next repaint then renders it again.
    QPixmapCache::insert(key, pixmap);
  }
  // The pixmap carries no ratio of its own, so its full pixel rectangle is mapped onto the logical
  // box.
  painter.drawPixmap(box, pixmap, pixmap.rect());
}

class PictureView : public QWidget {
 public:
  // The accent is kept as a function and called at each repaint, so a view follows the theme
  // without being told of a change.
  PictureView(QString file, const QSize& size, theme::ColorOf accent)
      : file_(std::move(file)), accent_(accent) {
    setFixedSize(size);
  }

 private:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    paint_file(painter, file_, rect(), accent_(theme::colors()));
  }
  QString file_;
  theme::ColorOf accent_;
};

// Gives the name without folder and ending, which svg_source() adds. A name without a file ends
// the program when the picture is first painted.
const char* file_of(Picture picture) {
  switch (picture) {
    case Picture::ExternalLogin:
      return "external-login-illustration";
    case Picture::ExternalLoginCancelled:
      return "external-login-cancelled";
    case Picture::Problem:
      return "problem";
    case Picture::Enroll:
      return "enroll";
    case Picture::TeamName:
      return "team-name-svg";
    case Picture::InstallVpn:
      return "install-vpn";
    case Picture::NotificationRequest:
      return "notification-request";
  }
  // Reached only by a value outside the enum. Without a default case, compilers can warn of a
  // picture that the switch lacks.
  return "problem";
}

constexpr theme::ColorOf brand = [](const theme::ColorTokens& colors) { return colors.bg.brand; };

class TitledLogo : public QWidget {
 public:
  TitledLogo() {
    setFixedSize(titled_logo_size);
    // The title is painted, not held by a label, so screen readers need it as a name.
    setAccessibleName(title);
  }

 private:
  static constexpr const char* title = "Quorvane Vayl";

  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    const auto& colors = theme::colors();
    const int side = height();
    const bool left_to_right = layoutDirection() == Qt::LeftToRight;
    // The mark is a square as high as the widget, 18 here. From right to left it starts at 120 -
    // 18 = 102, and the text ends before it.
    paint_file(painter, "vayl-mark", QRectF(left_to_right ? 0 : width() - side, 0, side, side),
               colors.bg.brand);
    painter.setFont(theme::bold13.weighing(600).font());
    painter.setPen(QColor(colors.text.strong));
    const QRect text = left_to_right ? rect().adjusted(side + title_gap, 0, 0, 0)
                                     : rect().adjusted(0, 0, -side - title_gap, 0);
    // Turns left into right for a right-to-left layout, so that the title stays next to the mark.
    const auto align = QStyle::visualAlignment(layoutDirection(), Qt::AlignLeft) | Qt::AlignVCenter;
    painter.drawText(text, static_cast<int>(align), title);
  }
};

// Draws its picture each time that a size is asked for. Drawing all sizes beforehand would delay
// the first window.
class DrawnIcon final : public QIconEngine {
 public:
  explicit DrawnIcon(QByteArray source) : source_(std::move(source)) {}

 private:
  // Mode and state are ignored: a disabled or selected icon is drawn like a normal one.
  void paint(QPainter* painter, const QRect& rect, QIcon::Mode, QIcon::State) override {
    const double ratio = painter->device()->devicePixelRatioF();
    painter->drawImage(rect, render_svg(source_, (rect.size().toSizeF() * ratio).toSize()));
  }
  // The size is taken as device pixels; no ratio is applied to it.
  QPixmap pixmap(const QSize& size, QIcon::Mode, QIcon::State) override {
    return QPixmap::fromImage(render_svg(source_, size));
  }
  // For systems that take an icon in several sizes and choose among them later.
  QList<QSize> availableSizes(QIcon::Mode, QIcon::State) override {
    QList<QSize> sizes;
    for (const int side : {16, 22, 24, 32, 44, 48, 64, 128, 256}) sizes.emplace_back(side, side);
    return sizes;
  }
  // QIcon calls this when a shared icon is about to be changed. The copy shares the bytes of the
  // source.
  QIconEngine* clone() const override { return new DrawnIcon(*this); }

  QByteArray source_;
};

// The QIcon takes ownership of the engine.
QIcon icon_of(QByteArray source) { return QIcon(new DrawnIcon(std::move(source))); }

}  // namespace

// The widget has no parent yet: whoever calls must place it in a layout or delete it.
QWidget* picture_view(Picture picture, const QSize& size, theme::ColorOf accent) {
  return new PictureView(file_of(picture), size, accent);
}

QWidget* logo_view() { return new PictureView("quorvane-logo", logo_size, brand); }

QWidget* logo_with_title() { return new TitledLogo; }

QIcon tray_icon(TrayState state, const QColor& color) {
  // In the order of TrayState.
  static constexpr text::EnumTable<TrayState, const char*> files{
      {"tray-disconnected", "tray-connecting", "tray-connected", "tray-attention"}};
  // The match is by text, so the tray files have to write their black as "#000". Another colour
  // needs another icon.
  QIcon icon = icon_of(svg_source(files[state]).replace("#000", color.name().toLatin1()));
  icon.setIsMask(true);  // a Mac draws it in the colour of its menu bar
  return icon;
}

QIcon app_icon() { return icon_of(svg_source("app-icon")); }

}  // namespace artwork
