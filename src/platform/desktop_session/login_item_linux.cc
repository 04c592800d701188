#include "desktop_session/login_item.h"

#include <unistd.h>

#include <QDir>
#include <QFileInfo>
#include <QSaveFile>

#include "platform/login_item.h"
#include "platform/users.h"

namespace desktop_session {

namespace {

constexpr auto entry = R"([Desktop Entry]
Type=Application
Name=Quorvane Vayl
Exec="/Applications/Quorvane Vayl.app/Contents/MacOS/Quorvane Vayl" --at-login
X-GNOME-Autostart-enabled=true
)";

}  // namespace

std::expected<void, std::string> register_login_item() {
  const auto user = platform::find_user(::getuid());
  const QDir home(user ? QString::fromStdString(user->home) : QString());
  QSaveFile file(home.filePath(QString::fromUtf8(platform::login_item_path())));
  if (QFile::exists(file.fileName())) return {};
  const bool is_written = user && home.exists() && home.mkpath(QFileInfo(file.fileName()).path()) &&
                          file.open(QIODevice::WriteOnly) && file.write(entry) > 0 && file.commit();
  if (!is_written) return std::unexpected(file.errorString().toStdString());
  return {};
}

}  // namespace desktop_session
