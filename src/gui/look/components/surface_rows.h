#pragma once

#include <QString>
#include <QWidget>
#include <vector>

// The rows of the settings, about and account screens: a bold title, and beside or below it a
// value, a control or some buttons. They go into a `SurfaceList`, or alone into a `Surface`.
namespace components {

// The value stands at the end of the line. The title has three tenths of the width.
QWidget* simple_row(const QString& title, QWidget* value);

// The content follows the title, and the actions stand after it.
QWidget* actions_right_row(const QString& title, QWidget* content,
                           const std::vector<QWidget*>& actions);

// The actions stand under the two, at the end.
QWidget* actions_below_row(const QString& title, QWidget* content,
                           const std::vector<QWidget*>& actions);

// A subtitle under the title, and the actions after both.
QWidget* subtitle_row(const QString& title, QWidget* subtitle,
                      const std::vector<QWidget*>& actions);

}  // namespace components
