/*
 * Puts an autostart entry into the user's home. An entry that exists is kept and only gains the
 * argument it lacks; when nothing would change, the file is not written.
 */
#include "desktop_session/login_item.h"

#include <unistd.h>

#include <QDir>
#include <QFileInfo>
#include <QSaveFile>

#include "platform/login_item_path.h"
#include "platform/users.h"

namespace desktop_session {

namespace {

constexpr auto entry = R"([Desktop Entry]
Type=Application
Name=Quorvane Vayl
Exec="/Applications/Quorvane Vayl.app/Contents/MacOS/Quorvane Vayl" --at-login
X-GNOME-Autostart-enabled=true
)";

// Versions that opened their window at each login were started without the argument. Whatever else
// the user has changed in the entry stays.
QByteArray updated(QByteArray present) {
  // The pattern includes the end of the line, so a command that already has an argument does not
  // match and a second run changes nothing.
  return present.replace("/MacOS/Quorvane Vayl\"\n", "/MacOS/Quorvane Vayl\" --at-login\n");
}

}  // namespace

std::expected<void, std::string> register_login_item() {
  const auto user = platform::find_user(::getuid());
  const QDir home(user ? QString::fromStdString(user->home) : QString());
  QSaveFile file(home.filePath(QString::fromUtf8(platform::login_item_path())));
  QByteArray wanted = entry;
  if (QFile present(file.fileName()); present.exists()) {
    if (!present.open(QIODevice::ReadOnly))
      return std::unexpected(present.errorString().toStdString());
    const QByteArray before = present.readAll();
    wanted = updated(before);
    if (wanted == before) return {};
  }
  // The order matters: mkpath() creates all missing folders, so the home has to be checked before
  // it. The old entry is replaced only by commit(), and a failure before that leaves it whole.
  const bool is_written = user && home.exists() && home.mkpath(QFileInfo(file.fileName()).path()) &&
                          file.open(QIODevice::WriteOnly) && file.write(wanted) > 0 &&
                          file.commit();
  if (!is_written) return std::unexpected(file.errorString().toStdString());
  return {};
}

}  // namespace desktop_session
