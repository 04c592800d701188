// Shows the components in every theme variant: in a window, or as PNG files for those who judge
// them.
//
//   gallery                                 a window
//   gallery --png DIR [--scale 2] [PAGE]    a file for each page, variant and direction

#include <QApplication>
#include <QCommandLineParser>
#include <QDir>
#include <QElapsedTimer>
#include <QEnterEvent>
#include <QKeyEvent>
#include <QPainter>
#include <QScrollArea>
#include <cstdio>

#include "components/style.h"
#include "gallery/page.h"
#include "theme/current.h"

namespace {

using theme::Brightness;
using theme::Theme;

// The name becomes part of the PNG's file name and is also what --theme is compared with.
struct Variant {
  const char* name;
  const theme::ThemeVariant& variant;
};

const Variant variants[] = {
    {"light", theme::variant_of(Theme::Moru, Brightness::Light)},
    {"dark", theme::variant_of(Theme::Moru, Brightness::Dark)},
    {"contrast-light", theme::variant_of(Theme::Moru, Brightness::Light, true)},
    {"contrast-dark", theme::variant_of(Theme::Moru, Brightness::Dark, true)},
    {"vayl-light", theme::variant_of(Theme::Vayl, Brightness::Light)},
    {"vayl-dark", theme::variant_of(Theme::Vayl, Brightness::Dark)},
};

constexpr int page_width = 900;

QWidget* framed(const gallery::Page& page) {
  auto* window = new QWidget;
  window->setLayout(components::column({page.make()}));
  window->layout()->setContentsMargins(32, 32, 32, 32);
  // Wrapped text grows taller as it gets narrower, so such a layout is asked for its height at 900
  // pixels. This happens before the window is shown, so what opens later does not count.
  const int height = window->hasHeightForWidth() ? window->heightForWidth(page_width)
                                                 : window->sizeHint().height();
  window->setFixedSize(page_width, height);
  return window;
}

// The window with the lists, menus and bubbles that are open over it.
QImage picture_of(QWidget& window) {
  // grab() draws only the window and its children. Popups are windows of their own and are painted
  // over it afterwards; what reaches beyond the window's edge is cut off.
  QPixmap picture = window.grab();
  QPainter painter(&picture);
  for (QWidget* other : QApplication::topLevelWidgets()) {
    if (other == &window || !other->isVisible()) continue;
    // Both positions are on the screen, so their difference is the place in the picture: a list at
    // (140, 90) over a window at (100, 50) is drawn at (40, 40).
    painter.drawPixmap(other->geometry().topLeft() - window.geometry().topLeft(), other->grab());
  }
  return picture.toImage();
}

// Until nothing moves any more.
void settle() {
  constexpr int longest_animation_ms = 600;
  QElapsedTimer timer;
  timer.start();
  // Runs for the whole 600 ms even when nothing moves; a longer animation would be caught halfway.
  while (timer.elapsed() < longest_animation_ms)
    QApplication::processEvents(QEventLoop::AllEvents, 10);
}

// Without `only` it makes 6 variants times 2 directions times 15 pages, so 180 files and at least
// 108 seconds in settle(); the name of one page leaves 12 files.
bool write_pages(const QString& folder, const QString& only) {
  if (!QDir().mkpath(folder)) return false;
  for (const auto& [name, variant] : variants) {
    theme::apply(variant);
    for (const auto direction : {Qt::LeftToRight, Qt::RightToLeft}) {
      QApplication::setLayoutDirection(direction);
      for (const auto& page : gallery::pages) {
        if (!only.isEmpty() && only != page.name) continue;
        // Made after theme and direction are set, and deleted before the next one: picture_of()
        // draws every other visible window, so one left over would show up in the next picture.
        const std::unique_ptr<QWidget> window(framed(page));
        window->show();
        settle();
        if (auto* focus = window->findChild<QWidget*>("focus")) {
          // The window comes first: a widget gets the keyboard focus only in the active window.
          window->activateWindow();
          QKeyEvent key(QEvent::KeyPress, Qt::Key_Shift, Qt::NoModifier);
          QApplication::sendEvent(window.get(), &key);  // a ring stands for use by keys
          focus->setFocus();
          settle();
        }
        if (auto* under_pointer = window->findChild<QWidget*>("hover")) {
          // No pointer moves here, so the widget is told directly that one has entered.
          QEnterEvent enter({1, 1}, {1, 1}, {1, 1});
          QApplication::sendEvent(under_pointer, &enter);
          settle();
        }
        const QString file =
            QStringLiteral("%1/%2-%3%4.png")
                .arg(folder, page.name, name, direction == Qt::RightToLeft ? "-rtl" : "");
        if (!picture_of(*window).save(file)) return false;
      }
    }
  }
  return true;
}

QWidget* make_window() {
  auto* content = new QWidget;
  auto* layout = components::column({});
  layout->setContentsMargins(32, 32, 32, 32);
  layout->setSpacing(48);
  for (const auto& page : gallery::pages) layout->addWidget(page.make());
  content->setLayout(layout);
  auto* window = new QScrollArea;
  // The layout must be in place before this call, or the content would not show. The area now owns
  // the widget.
  window->setWidget(content);
  window->setWidgetResizable(true);
  window->resize(980, 760);
  return window;
}

}  // namespace

int main(int argc, char** argv) {
  // These two must be known before there is an application.
  for (int i = 1; i < argc; ++i) {
    // Qt reads both variables while QApplication is constructed, and the parser runs only after
    // that, so the raw arguments are searched here.
    if (std::string_view(argv[i]) == "--png") qputenv("QT_QPA_PLATFORM", "offscreen");
    if (std::string_view(argv[i]) == "--scale" && i + 1 < argc)
      qputenv("QT_SCALE_FACTOR", argv[i + 1]);
  }
  QApplication application(argc, argv);
  QCommandLineParser parser;
  // The scale has done its work by now but is still declared, since process() ends the program on
  // an unknown option.
  parser.addOptions({{"png", "Write PNG files into this folder.", "folder"},
                     {"scale", "Draw at this scale.", "factor"},
                     {"theme", "The variant of the window.", "name", "light"}});
  parser.addHelpOption();
  parser.addPositionalArgument("page", "Only this page.", "[page]");
  parser.process(application);
  components::install_look(application);
  if (parser.isSet("png")) {
    if (write_pages(parser.value("png"), parser.positionalArguments().value(0))) return 0;
    std::fprintf(stderr, "cannot write to %s\n", qPrintable(parser.value("png")));
    return 1;
  }
  for (const auto& [name, variant] : variants) {
    if (parser.value("theme") == name) theme::apply(variant);
  }
  // Declared after the application and so deleted before it: no widget may outlive QApplication.
  const std::unique_ptr<QWidget> window(make_window());
  window->show();
  return QApplication::exec();
}
