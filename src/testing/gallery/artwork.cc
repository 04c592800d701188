/*
 * Builds the gallery's section of pictures, logos and tray icons. Two rows show the pictures at
 * one common size, the second ending with the app's icon. The third sets the logos beside the tray
 * icons, which go through one helper for each pair of state and size.
 */
#include "artwork/pictures.h"

#include <QLabel>

#include "components/text.h"
#include "gallery/page.h"
#include "theme/current.h"

namespace gallery {

using artwork::Picture;
using artwork::TrayState;

namespace {

// The label holds a finished pixmap, so the text colour is the one in force at this call; a later
// change of theme does not repaint it.
QWidget* tray(TrayState state, int side) {
  auto* label = new QLabel;
  label->setPixmap(artwork::tray_icon(state, theme::colors().text.primary).pixmap(side, side));
  return label;
}

}  // namespace

QWidget* make_artwork() {
  auto* icon = new QLabel;
  icon->setPixmap(artwork::app_icon().pixmap(128, 128));
  // A square shared by all the pictures, so that they can be compared side by side.
  const QSize size(180, 180);
  return section("Pictures, logos and tray icons",
                 {line({artwork::picture_view(Picture::ExternalLogin, size),
                        artwork::picture_view(Picture::ExternalLoginCancelled, size),
                        artwork::picture_view(Picture::Problem, size),
                        artwork::picture_view(Picture::Enroll, size)}),
                  line({artwork::picture_view(Picture::TeamName, size),
                        artwork::picture_view(Picture::InstallVpn, size),
                        artwork::picture_view(Picture::NotificationRequest, size), icon}),
                  line({artwork::logo_with_title(), components::Gap{24}, artwork::logo_view(),
                        components::Gap{24}, tray(TrayState::Disconnected, 18),
                        tray(TrayState::Connecting, 18), tray(TrayState::Connected, 18),
                        tray(TrayState::Attention, 18), components::Gap{24},
                        tray(TrayState::Disconnected, 44), tray(TrayState::Connecting, 44),
                        tray(TrayState::Connected, 44), tray(TrayState::Attention, 44)})});
}

}  // namespace gallery
