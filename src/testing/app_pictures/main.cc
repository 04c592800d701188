// Writes a picture of every page and dialog of the app.
//
//   app_pictures DIR [--theme dark] [--language de] [--size 900x680] [--scale 1.25] [--whole] [VISIT]
//
// The themes are light, dark, contrast-light and contrast-dark; VISIT is the beginning of a name.
// With --whole, windows are as high as their pages.

#include <QApplication>
#include <QCommandLineParser>
#include <QDir>
#include <QScrollArea>
#include <QScrollBar>
#include <cstdio>

#include "app_pictures/visits.h"
#include "components/style.h"
#include "desktop/task_loop.h"
#include "texts/localizations.h"
#include "theme/current.h"

namespace {

using namespace app_pictures;

// "contrast-dark" gives Moru, dark and with high contrast, even for a consumer, while plain "dark"
// gives a consumer Vayl. A name that does not end in "dark" counts as light.
void choose_theme(const QString& name, Owner owner) {
  const bool is_high_contrast = name.startsWith("contrast");
  const auto look =
      owner == Owner::consumer && !is_high_contrast ? theme::Theme::Vayl : theme::Theme::Moru;
  const auto brightness =
      name.endsWith("dark") ? theme::Brightness::Dark : theme::Brightness::Light;
  theme::apply(theme::variant_of(look, brightness, is_high_contrast));
}

// "900x680" gives 900 by 680. A side that is missing or not a number becomes 0, and the window
// then takes the least size that its layout allows.
QSize size_of(const QString& text) {
  const auto sides = text.split('x');
  return {sides.value(0).toInt(), sides.value(1).toInt()};
}

// The maximum of a scroll bar is the height that is out of sight: a page of 1100 in a viewport of
// 600 gives 500, by which the window grows. The largest of the visible areas decides.
void show_whole_page(QWidget& window) {
  int missing = 0;
  for (const auto* area : window.findChildren<QScrollArea*>())
    if (area->isVisible()) missing = std::max(missing, area->verticalScrollBar()->maximum());
  window.resize(window.width(), window.height() + missing);
  settle();
}

// Makes a device of its own for each visit, so a picture does not depend on those before it. A way
// that cannot be gone or a file that cannot be written gives a message and false.
bool write_picture(const Visit& visit, const QCommandLineParser& options) {
  const QString folder = options.positionalArguments()[0];
  const QString file = folder + "/" + QString::fromStdString(visit.name) + ".png";
  choose_theme(options.value("theme"), visit.owner);
  Device device(visit.owner);
  device.window().resize(900, 680);  // which has room for the ways to all pages
  device.window().show();
  device.window().activateWindow();
  device.tell(daemon_status::Connected());
  settle();
  if (const std::string missing = go_to(visit, device.window()); !missing.empty()) {
    std::fprintf(stderr, "no way to %s: \"%s\" cannot be pressed\n", visit.name.c_str(),
                 missing.c_str());
    return false;
  }
  // Waits until the page is reached, since a narrow window can hide the controls on the way there.
  device.window().resize(size_of(options.value("size")));
  settle();
  // The new width has to be in effect first, because narrower pages wrap their words and become
  // higher.
  if (options.isSet("whole")) show_whole_page(device.window());
  if (device.window().grab().save(file)) return true;
  std::fprintf(stderr, "cannot write %s\n", qPrintable(file));
  return false;
}

}  // namespace

int main(int argc, char** argv) {
  // These must be known before there is an application.
  qputenv("QT_QPA_PLATFORM", "offscreen");
  // Qt reads the scale when the application is made, before the parser below can run. The loop
  // ends one short of the last argument, so there is a value after each --scale that it finds.
  for (int i = 1; i + 1 < argc; ++i) {
    if (std::string_view(argv[i]) == "--scale") qputenv("QT_SCALE_FACTOR", argv[i + 1]);
  }
  QApplication application(argc, argv);
  QCommandLineParser options;
  // `scale` is listed for the parser to accept it and for the help; its value has been used above.
  options.addOptions({{"theme", "The theme.", "name", "light"},
                      {"language", "The language.", "code", "en"},
                      {"size", "The size of the window.", "pixels", "900x680"},
                      {"scale", "The scale of the screen.", "factor"},
                      {"whole", "Show pages to their ends."}});
  options.addHelpOption();
  options.addPositionalArgument("folder", "Where the pictures go.");
  options.addPositionalArgument("visit", "The beginning of a name.", "[visit]");
  options.process(application);
  // showHelp() ends the program, so from here on there is a folder, on which write_picture()
  // relies.
  if (options.positionalArguments().isEmpty()) options.showHelp(1);

  components::install_look(application);
  texts::follow_preferences({{options.value("language").toStdString()}});
  if (texts::current().is_right_to_left()) QApplication::setLayoutDirection(Qt::RightToLeft);
  QDir().mkpath(options.positionalArguments()[0]);
  // Device needs it, so it is made before the first of them and outlives them all.
  desktop::TaskLoop tasks;
  // One failure makes the exit code 1, but the pictures after it are still written.
  bool is_complete = true;
  for (const Visit& visit : visits()) {
    // Without a second argument this is empty, and every name begins with that. "settings" takes
    // the settings and their dialogs, but not "organization-settings".
    const QString wanted = options.positionalArguments().value(1);
    if (QString::fromStdString(visit.name).startsWith(wanted))
      is_complete &= write_picture(visit, options);
  }
  return is_complete ? 0 : 1;
}
