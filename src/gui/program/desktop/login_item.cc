/*
 * Writes an autostart entry into the user's home directory once, and leaves any file already there
 * as it is. A failure is logged and does not stop the app.
 */
#include "desktop/login_item.h"

#include <unistd.h>

#include <QDir>
#include <QSaveFile>

#include "events/log.h"
#include "platform/paths.h"
#include "platform/users.h"

namespace desktop {

namespace {

constexpr auto entry = R"([Desktop Entry]
Type=Application
Name=Quorvane Vayl
Exec="/Applications/Quorvane Vayl.app/Contents/MacOS/Quorvane Vayl" --at-login
X-GNOME-Autostart-enabled=true
)";

}  // namespace

void register_login_item() {
  const auto user = platform::find_user(::getuid());
  const QDir home(user ? QString::fromStdString(user->home) : QString());
  const QString folder = home.filePath(".config/autostart");
  // Writes to a temporary file that commit() renames, so the desktop does not meet a half-written
  // entry.
  QSaveFile file(folder + "/com.quorvane.vayl.desktop");
  if (QFile::exists(file.fileName())) return;
  // Each step needs the one before. `user` comes first because a QDir without a path means the
  // current directory, which does exist.
  const bool is_written = user && home.exists() && home.mkpath(folder) &&
                          file.open(QIODevice::WriteOnly) && file.write(entry) > 0 && file.commit();
  if (!is_written) LOG_WARN("Failed to update login item: {}", file.errorString().toStdString());
}

}  // namespace desktop
