#pragma once

#include <QDBusVirtualObject>
#include <QStringList>
#include <functional>

namespace desktop {

// The app under its name on the user's session bus, as desktops know applications
// (org.freedesktop.Application). It has one process: a second start only tells the first.
class AppService : public QDBusVirtualObject {
 public:
  // Called when the user starts the app again, also with links to open.
  std::function<void()> activated;
  std::function<void(const QString& link)> opened;

  // False when another process has the name; that one has been told then. A session without a bus
  // has no name to take, and each start is one of its own.
  bool claim(const QStringList& links);

  QString introspect(const QString& path) const override;
  bool handleMessage(const QDBusMessage& message, const QDBusConnection& bus) override;
};

}  // namespace desktop
