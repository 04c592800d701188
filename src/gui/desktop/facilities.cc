/*
 * Connects the app's needs to a Qt desktop: addresses go to the user's programs, settings to a
 * file. Token requests and update checks have nothing behind them here, so they end at once, with
 * an error and a log line.
 */
#include "desktop/facilities.h"

#include <QDesktopServices>
#include <QUrl>

#include "events/log.h"
#include "host/url_launcher.h"

namespace desktop {

using async::Task;

Task<bool> UserPrograms::open(std::string url) {
  // True says that the address was handed over, not that a page has loaded.
  const bool is_taken = QDesktopServices::openUrl(QUrl(QString::fromStdString(url)));
  if (!is_taken) LOG_ERROR("No program has opened an address for the user");
  co_return is_taken;
}

// The address comes from the network, which must not choose a program.
Task<bool> BrowserPages::open(std::string url) {
  host::UrlLauncher launcher(opener_);
  co_return co_await launcher.launch(std::move(url));
}

std::optional<std::string> UserSettings::get_string(const std::string& key) const {
  const QVariant value = file_.value(QString::fromStdString(key));
  // A missing key gives nothing, while a stored empty text stays a value.
  return value.isValid() ? std::optional(value.toString().toStdString()) : std::nullopt;
}

bool UserSettings::set_string(const std::string& key, const std::string& value) {
  file_.setValue(QString::fromStdString(key), QString::fromStdString(value));
  // Writes now, so that status() can tell whether the file took the value.
  file_.sync();
  return file_.status() == QSettings::NoError;
}

Task<host::IdentityProvider::Result> NoAccounts::acquire_token_silently(std::string, std::string,
                                                                        std::vector<std::string>) {
  co_return std::unexpected(vayl_ipc::SsoTokenError::NoAccount);
}

void SystemUpdates::check_for_updates(bool) {
  LOG_INFO("New versions come with the system's packages");
}

}  // namespace desktop
