/*
 * Runs the app from its entry function to its exit code. vayl_app_run sets up Qt, makes sure that
 * it is the one instance, starts the logs, and picks language and look before it loads the engine.
 * run then owns the Application for as long as the event loop lasts. Only after that object is
 * gone is the app started anew, if this was asked for.
 */
#include <QApplication>
#include <QLocale>
#include <cstdio>

#include "app/application.h"
#include "app/failure_window.h"
#include "app/log_folder.h"
#include "app/run.h"
#include "bridge_client/engine_lib.h"
#include "components/style.h"
#include "desktop_session/app_instance.h"
#include "desktop_session/login_item.h"
#include "events/log.h"
#include "events/subscriber.h"
#include "logger/file_log.h"
#include "panic_logger/panic_logger.h"
#include "texts/localizations.h"

namespace {

void speak_the_users_language(QApplication& application) {
  std::vector<std::string> preferences;
  for (const QString& language : QLocale::system().uiLanguages())
    preferences.push_back(language.toStdString());
  // The language is chosen first, as the layout direction is read from the chosen texts.
  texts::follow_preferences(preferences);
  application.setLayoutDirection(texts::current().is_right_to_left() ? Qt::RightToLeft
                                                                     : Qt::LeftToRight);
}

using Relaunch = desktop::AppWindow::Relaunch;

// Until the user quits. Says whether and how the app shall start anew.
Relaunch run(bridge_client::EngineLib engine, desktop_session::AppInstance& instance,
             const std::vector<std::string>& links) {
  app::Application app(std::move(engine),
                       QApplication::arguments().contains(desktop_session::at_login));
  // Both callbacks refer to the local app, so they are cleared after the event loop, before app is
  // destroyed.
  instance.activated = [&app] { app.show(); };
  instance.opened = [&app](const std::string& link) { app.open(link); };
  // The links from this process's own start wait until the app exists to take them.
  for (const std::string& link : links) app.open(link);
  QApplication::exec();
  instance.activated = nullptr;
  instance.opened = nullptr;
  return app.wanted_relaunch();
}

}  // namespace

int vayl_app_run(int argc, char** argv) {
  QApplication application(argc, argv);
  QApplication::setApplicationName("Quorvane Vayl");
  QApplication::setDesktopFileName("com.quorvane.vayl");
  // Closing the window leaves the app running with its tray icon.
  QApplication::setQuitOnLastWindowClosed(false);
  std::vector<std::string> links;
  // mid(1) leaves out the program's own name, and the filter drops other arguments such as the one
  // for a start at login.
  for (const QString& link : QApplication::arguments().mid(1).filter("com.quorvane.vayl:"))
    links.push_back(link.toStdString());
  desktop_session::AppInstance instance;
  // Comes before the log and the engine, so a process that is turned away touches neither. It ends
  // with 0, since this is no failure.
  if (!instance.claim(links)) return 0;
  std::ignore = logger::log_to_file(app::log_folder() + "/application.log", events::Level::info);
  const panic_logger::CrashReporterGuard crash_reports = panic_logger::install_for_app();
  // The app works without the login item, so a failure is only logged.
  if (auto registered = desktop_session::register_login_item(); !registered)
    LOG_WARN("Failed to update login item: {}", registered.error());

  speak_the_users_language(application);
  components::install_look(application);
  auto engine = bridge_client::EngineLib::init();
  if (!engine) {
    std::fprintf(stderr, "The app cannot talk to the service: %s\n",
                 engine.error().to_text().c_str());
    // Needs the texts and the look from above, which is why the engine is loaded after them.
    app::show_failure_to_start();
    return 1;
  }
  const Relaunch relaunch = run(*std::move(engine), instance, links);
  // Writes out the pending events before a new process may start.
  events::flush();
  // At a login, a window that the user has closed stays closed.
  if (relaunch != Relaunch::none) {
    // as_it_was passes the argument for a start at login, which the new Application receives as
    // starts_at_login. Another relaunch passes none and counts as an ordinary start.
    desktop_session::start_anew(
        argv[0], relaunch == Relaunch::as_it_was ? desktop_session::at_login : nullptr);
  }
  return 0;
}
