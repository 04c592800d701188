/*
 * Shows a picture, a message and a close button in one window, and blocks in Qt's event loop until
 * the button or the closing of the window ends it. A QApplication must exist already. The theme is
 * applied first, before any widget is made.
 */
#include "app/failure_window.h"

#include <QApplication>

#include "artwork/pictures.h"
#include "components/button.h"
#include "components/layout.h"
#include "components/text.h"
#include "desktop/app_window.h"
#include "texts/localizations.h"
#include "theme/current.h"

namespace app {

using namespace components;

void show_failure_to_start() {
  theme::apply(theme::variant_of(theme::Theme::Moru, theme::Brightness::Light));
  const auto& t = texts::current();
  auto* message = new Text(t.applicationFailedInitializeContactSystemAdministrator());
  auto* close = new Button(t.close());
  on_click(close, [] { QCoreApplication::exit(); });
  auto* content = new QWidget;
  content->setLayout(column(
      {Stretch{},
       row({Stretch{}, artwork::picture_view(artwork::Picture::Problem, {180, 180}), Stretch{}}),
       Gap{32}, message->align(Qt::AlignCenter), Gap{32}, row({Stretch{}, close, Stretch{}}),
       Stretch{}}));
  content->layout()->setContentsMargins(24, 24, 24, 24);
  content->setWindowTitle("Quorvane Ovira Client");
  desktop::AppWindow window;
  window.set_content(content);
  window.show(/*to_front=*/true);
  // Closing an AppWindow merely hides it, so the loop has to be ended from here. The callback
  // ignores the value it gets and is attached after show(), which has by then set is_open to true.
  const auto closing = window.is_open().follow_changes([](bool) { QCoreApplication::exit(); });
  QApplication::exec();
}

}  // namespace app
