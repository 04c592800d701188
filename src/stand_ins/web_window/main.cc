// A browser in a window, for programs that hold none themselves. What its pages do stays here.
//
//   web-window [SCHEME]
//
// The standard input tells it what to do, a line each, and ends it by ending:
//
//   open URL   shows this page in the place of the present one
//   raise      brings the window to the front
//
// The standard output has "link URL" when a page leads to an address with the SCHEME, as that of a
// sign-in does when it is done. All other addresses but web pages lead nowhere. A certificate that
// the computer does not trust ends the visit; nobody can go on to the page.

#include <unistd.h>

#include <QApplication>
#include <QLoggingCategory>
#include <QSocketNotifier>
#include <QWebEngineProfile>
#include <cerrno>
#include <functional>

#include "web_window/profile_home.h"
#include "web_window/window.h"

namespace {

// Calls `told` with each line of the standard input, and quits at its end.
class Input {
 public:
  explicit Input(std::function<void(const QByteArray&)> told) : told_(std::move(told)) {
    QObject::connect(&notifier_, &QSocketNotifier::activated, &notifier_, [this] { read(); });
  }

 private:
  void read() {
    char buffer[4096];
    const ssize_t size = ::read(STDIN_FILENO, buffer, sizeof buffer);
    if (size < 0 && errno == EINTR) return;
    if (size <= 0) {
      notifier_.setEnabled(false);
      return QCoreApplication::quit();
    }
    received_.append(buffer, size);
    for (qsizetype end; (end = received_.indexOf('\n')) >= 0; received_.remove(0, end + 1))
      told_(received_.left(end));
  }

  std::function<void(const QByteArray&)> told_;
  QByteArray received_;
  QSocketNotifier notifier_{STDIN_FILENO, QSocketNotifier::Read};
};

}  // namespace

// Qt's browser frees some of its objects by another type than it has made them.
// NOLINTNEXTLINE(bugprone-reserved-identifier): the sanitizer looks for it
extern "C" const char* __asan_default_options() { return "new_delete_type_mismatch=0"; }

int main(int argc, char** argv) {
  const web_window::ProfileHome home;
  QLoggingCategory::setFilterRules("qt.webenginecontext*=false");  // how it draws
  QApplication application(argc, argv);
  QWebEngineProfile profile;  // keeps nothing
  web_window::Window window(profile, QApplication::arguments().value(1));
  const Input input([&window](const QByteArray& line) {
    if (line == "raise") window.bring_to_front();
    if (line.startsWith("open ")) window.open(QUrl::fromEncoded(line.mid(5)));
  });
  return QApplication::exec();
}
