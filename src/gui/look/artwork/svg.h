#pragma once

#include <QByteArray>
#include <QImage>
#include <QSize>
#include <QString>

namespace artwork {

// The text of an embedded SVG file. A file that is not there is a mistake in this module and ends
// the program.
QByteArray svg_source(const QString& name);

// Draws it into an image of so many device pixels, keeping its proportions.
QImage render_svg(const QByteArray& source, QSize device_pixels);

}  // namespace artwork
