#pragma once

#include <QIcon>
#include <QWidget>

#include "theme/text_style.h"

// Pictures and the logo. They are drawn in the colours of the theme in force.
namespace artwork {

enum class Picture {
  ExternalLogin,
  ExternalLoginCancelled,
  Problem,
  Enroll,
  TeamName,
  InstallVpn,
  NotificationRequest,
};

// A picture that fills its widget, in shades of this colour.
QWidget* picture_view(Picture picture, const QSize& size = {200, 200},
                      theme::ColorOf accent = theme::secondary_text);

// The maker's logo, and the app's mark with its name beside it.
QWidget* logo_view();
QWidget* logo_with_title();

enum class TrayState { Disconnected, Connecting, Connected, Attention };

// For the menu bar. Where the system does not choose the colour itself, it is this one.
QIcon tray_icon(TrayState state, const QColor& color = Qt::black);

// For the window and the Dock.
QIcon app_icon();

}  // namespace artwork
