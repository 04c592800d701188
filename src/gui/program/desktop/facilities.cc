#include "desktop/facilities.h"

#include <QDesktopServices>
#include <QUrl>

#include "events/log.h"
#include "platform/app_updates.h"
#include "product/version.h"
#include "texts/localizations.h"

namespace desktop {

using async::Task;

namespace {

struct UserFile : QSettings {
  UserFile() : QSettings(IniFormat, UserScope, "Quorvane", "Vayl") {}
};

}  // namespace

Task<bool> UserPrograms::open(std::string url) {
  const bool is_taken = QDesktopServices::openUrl(QUrl(QString::fromStdString(url)));
  if (!is_taken) LOG_ERROR("No program has opened an address for the user");
  co_return is_taken;
}

// Each call opens the file anew: QSettings keeps its first error for as long as it lives.
std::optional<std::string> UserSettings::get_string(const std::string& key) const {
  const QVariant value = UserFile().value(QString::fromStdString(key));
  return value.isValid() ? std::optional(value.toString().toStdString()) : std::nullopt;
}

bool UserSettings::set_string(const std::string& key, const std::string& value) {
  const QString name = QString::fromStdString(key);
  UserFile file;
  const QVariant before = file.value(name);
  file.setValue(name, QString::fromStdString(value));
  file.sync();
  // A line that cannot be read is an error too, but does not keep the others from being written.
  if (file.status() != QSettings::AccessError) return true;
  // Qt would write the new value with the next one that can be stored.
  before.isValid() ? file.setValue(name, before) : file.remove(name);
  return false;
}

SystemUpdates::SystemUpdates(host::Notifications& notifications) : notifications_(notifications) {
  QObject::connect(&next_, &QTimer::timeout, &next_, [this] { check_for_updates(true); });
  next_.start(std::chrono::hours(24));
  check_for_updates(true);
}

void SystemUpdates::check_for_updates(bool in_background) {
  const auto offered = platform::offered_app_version();
  is_available_.set(offered && *offered != product::version);
  if (in_background) return;
  const auto& t = texts::current();
  notifications_.show(*is_available_
                          ? host::Notification{t.appUpdate_available_title(),
                                               t.appUpdate_available_message(*offered),
                                               {}}
                          : host::Notification{t.appUpdate_none_title(),
                                               t.appUpdate_none_message(product::version),
                                               {}});
}

}  // namespace desktop
