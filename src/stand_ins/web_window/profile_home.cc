/*
 * Points HOME at a temporary folder and puts a certificate database there, made by one run of
 * certutil and filled by one more for each trusted root found below PLATFORM_ROOT.
 */
#include "web_window/profile_home.h"

#include <QDir>
#include <QProcess>

namespace web_window {

namespace {

void change_database(const QString& database, const QStringList& arguments) {
  QProcess::execute("certutil", QStringList{"-d", "sql:" + database} + arguments);
}

}  // namespace

ProfileHome::ProfileHome() {
  // The X server's key is found by the true home.
  if (!qEnvironmentVariableIsSet("XAUTHORITY"))
    qputenv("XAUTHORITY", QDir::home().filePath(".Xauthority").toLocal8Bit());
  qputenv("HOME", folder_.path().toLocal8Bit());
  // These take precedence over HOME and would lead back to folders outside the temporary one.
  for (const char* place : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CACHE_HOME"}) qunsetenv(place);

  const QDir roots(qEnvironmentVariable("PLATFORM_ROOT") + "/var/db/platform/trusted_roots");
  const auto files = roots.entryInfoList({"*.pem"}, QDir::Files);
  if (files.isEmpty()) return;
  const QString database = folder_.filePath(".pki/nssdb");
  QDir().mkpath(database);
  // The database has to exist before the first certificate is added, and the empty password keeps
  // certutil from asking for one.
  change_database(database, {"-N", "--empty-password"});
  for (const auto& file : files)
    change_database(database, {"-A", "-t", "C,,", "-n", file.fileName(), "-i", file.filePath()});
}

}  // namespace web_window
