/*
 * Lets the first process that takes the bus name be the app, and turns a later start into one
 * D-Bus call to it. Both go through claim(): the winner stays registered and the loser sends its
 * links. The winner gets that call in handleMessage(), which hands it to the callbacks.
 */
#include "desktop/app_service.h"

#include <QDBusConnection>
#include <QDBusMessage>

namespace desktop {

namespace {

constexpr auto name = "com.quorvane.vayl";
constexpr auto path = "/com/quorvane/vayl";
constexpr auto interface = "org.freedesktop.Application";
constexpr int patience_ms = 3000;  // with a process that may hang

}  // namespace

bool AppService::claim(const QStringList& links) {
  QDBusConnection bus = QDBusConnection::sessionBus();
  if (!bus.isConnected()) return true;
  // Comes before the name is taken: another process may call as soon as the name has an owner, and
  // has to find the object there.
  bus.registerVirtualObject(path, this);
  if (bus.registerService(name)) return true;

  auto call =
      QDBusMessage::createMethodCall(name, path, interface, links.isEmpty() ? "Activate" : "Open");
  if (!links.isEmpty()) call << links;
  call << QVariantMap();
  // The reply is not looked at: a first process that hangs costs this one three seconds, and it
  // still gives way.
  bus.call(call, QDBus::Block, patience_ms);
  return false;
}

QString AppService::introspect(const QString&) const {
  return QStringLiteral(R"(<interface name="org.freedesktop.Application">
  <method name="Activate"><arg type="a{sv}" name="platform_data" direction="in"/></method>
  <method name="Open"><arg type="as" name="uris" direction="in"/>
                      <arg type="a{sv}" name="platform_data" direction="in"/></method>
</interface>)");
}

bool AppService::handleMessage(const QDBusMessage& message, const QDBusConnection& bus) {
  if (message.interface() != interface) return false;
  if (message.member() == "Open") {
    // Two links in one call run `opened` twice; a missing argument reads as an empty list and runs
    // it not at all.
    for (const QString& link : message.arguments().value(0).toStringList())
      if (opened) opened(link);
  } else if (message.member() == "Activate") {
    if (activated) activated();
  } else {
    // False leaves the message to Qt, which answers the caller with an error.
    return false;
  }
  return bus.send(message.createReply());
}

}  // namespace desktop
