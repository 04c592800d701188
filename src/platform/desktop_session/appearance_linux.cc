/*
 * Follows the colour scheme and the contrast of the desktop through the settings portal on the
 * session bus. A signal from there only starts a timer; when that fires, the settings are read
 * anew without blocking, and the reply goes to the callback as a Look. The first read takes the
 * same way.
 */
#include "desktop_session/appearance.h"

#include <QDBusArgument>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>
#include <QTimer>

namespace desktop_session {

namespace {

// The settings that desktops share with programs of all toolkits.
constexpr auto service = "org.freedesktop.portal.Desktop";
constexpr auto path = "/org/freedesktop/portal/desktop";
constexpr auto interface = "org.freedesktop.portal.Settings";
constexpr auto group = "org.freedesktop.appearance";

}  // namespace

class Appearance::Follower {
 public:
  explicit Follower(std::function<void(Look)> changed) : tell_(std::move(changed)) {
    // With no interval set, the timer fires once the event loop is reached again. Signals that
    // arrive together restart it and so cost one read.
    changed_.setSingleShot(true);
    QObject::connect(&changed_, &QTimer::timeout, &changed_, [this] { read(); });
    QDBusConnection::sessionBus().connect(service, path, interface, "SettingChanged", &changed_,
                                          SLOT(start()));
    // Comes after the subscription, so that no change between the two is missed.
    read();
  }

 private:
  void read() {
    auto call = QDBusMessage::createMethodCall(service, path, interface, "ReadAll");
    call << QStringList{group};
    auto* answer = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(call));
    // The timer is parent and context of the watcher, so a pending answer goes away with the
    // Follower and cannot reach a dead `this`.
    answer->setParent(&changed_);
    QObject::connect(answer, &QDBusPendingCallWatcher::finished, &changed_, [this, answer] {
      answer->deleteLater();
      const QDBusMessage reply = answer->reply();
      if (reply.type() != QDBusMessage::ReplyMessage) return;
      const auto groups =
          qdbus_cast<QMap<QString, QVariantMap>>(reply.arguments().value(0).value<QDBusArgument>());
      const QVariantMap settings = groups.value(group);
      // A setting that is absent converts to 0, which means false here.
      tell_({.is_dark = settings.value("color-scheme").toUInt() == 1,
             .has_high_contrast = settings.value("contrast").toUInt() == 1});
    });
  }

  const std::function<void(Look)> tell_;
  QTimer changed_;  // the desktop's signal starts it
};

Appearance::Appearance(std::function<void(Look)> changed)
    : follower_(std::make_unique<Follower>(std::move(changed))) {}
Appearance::~Appearance() = default;

}  // namespace desktop_session
