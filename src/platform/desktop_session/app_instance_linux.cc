#include "desktop_session/app_instance.h"

#include <unistd.h>

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <QStringList>
#include <filesystem>

namespace desktop_session {

namespace {

// Desktops know applications by a name on the session's bus (org.freedesktop.Application).
constexpr auto name = "com.quorvane.vayl";
constexpr auto path = "/com/quorvane/vayl";
constexpr auto interface = "org.freedesktop.Application";
constexpr int patience_ms = 3000;  // with a process that may hang

}  // namespace

class AppInstance::Service : public QDBusVirtualObject {
 public:
  explicit Service(const AppInstance& instance) : instance_(instance) {}

  QString introspect(const QString&) const override {
    return QStringLiteral(R"(<interface name="org.freedesktop.Application">
  <method name="Activate"><arg type="a{sv}" name="platform_data" direction="in"/></method>
  <method name="Open"><arg type="as" name="uris" direction="in"/>
                      <arg type="a{sv}" name="platform_data" direction="in"/></method>
</interface>)");
  }

  bool handleMessage(const QDBusMessage& message, const QDBusConnection& bus) override {
    if (message.interface() != interface) return false;
    if (message.member() == "Open") {
      for (const QString& link : message.arguments().value(0).toStringList())
        if (instance_.opened) instance_.opened(link.toStdString());
    } else if (message.member() == "Activate") {
      if (instance_.activated) instance_.activated();
    } else {
      return false;
    }
    return bus.send(message.createReply());
  }

 private:
  const AppInstance& instance_;
};

AppInstance::AppInstance() : service_(std::make_unique<Service>(*this)) {}
AppInstance::~AppInstance() = default;

bool AppInstance::claim(const std::vector<std::string>& links) {
  QDBusConnection bus = QDBusConnection::sessionBus();
  if (!bus.isConnected()) return true;  // without a bus, each start is an app of its own
  bus.registerVirtualObject(path, service_.get());
  if (bus.registerService(name)) return true;

  auto call =
      QDBusMessage::createMethodCall(name, path, interface, links.empty() ? "Activate" : "Open");
  if (!links.empty()) {
    QStringList uris;
    for (const std::string& link : links) uris << QString::fromStdString(link);
    call << uris;
  }
  call << QVariantMap();
  bus.call(call, QDBus::Block, patience_ms);
  return false;
}

void start_anew(const char* program, const char* argument) {
  std::error_code failure;
  std::string file = std::filesystem::read_symlink("/proc/self/exe", failure);
  // The system shows the path of a replaced file with this ending.
  constexpr std::string_view replaced = " (deleted)";
  if (file.ends_with(replaced)) file.resize(file.size() - replaced.size());
  ::execl(file.c_str(), program, argument, nullptr);
  // A version that does not work is moved away with its file. The one before is back in its place.
  ::execl(program, program, argument, nullptr);
}

}  // namespace desktop_session
