/*
 * Loads embedded SVG text and renders it into transparent images. Callers may change the text
 * between the two steps.
 */
#include "artwork/svg.h"

#include <QFile>
#include <QPainter>
#include <QSvgRenderer>

// The macro wants no namespace around it.
static void embed_artwork() {
  Q_INIT_RESOURCE(artwork_svg);
  Q_INIT_RESOURCE(artwork_licences);
}

namespace artwork {

QByteArray svg_source(const QString& name) {
  // The static makes the first call register the resources, before any file is opened.
  static const bool embedded = (embed_artwork(), true);
  std::ignore = embedded;
  QFile file(":/artwork/svg/" + name + ".svg");
  if (!file.open(QFile::ReadOnly)) qFatal("There is no picture named %s.", qUtf8Printable(name));
  return file.readAll();
}

QImage render_svg(const QByteArray& source, QSize device_pixels) {
  QSvgRenderer renderer(source);
  // Other proportions leave transparent margins instead of stretching the drawing.
  renderer.setAspectRatioMode(Qt::KeepAspectRatio);
  QImage image(device_pixels, QImage::Format_ARGB32_Premultiplied);
  // A new QImage holds undefined pixels.
  image.fill(Qt::transparent);
  QPainter painter(&image);
  painter.setRenderHint(QPainter::Antialiasing);
  renderer.render(&painter, QRectF(QPointF(0, 0), device_pixels));
  return image;
}

}  // namespace artwork
