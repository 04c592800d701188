/*
 * Drives a browser process through lines of text: commands such as "open" and "raise" go to its
 * input, and links come back on its output. One process serves successive calls of `open` while it
 * runs; a new one starts only after it has ended.
 */
#include "desktop/web_window.h"

#include <QUrl>

#include "browser_sign_in/callback.h"
#include "events/log.h"
#include "platform/paths.h"

namespace desktop {

namespace {

constexpr auto program = "/usr/libexec/web-window";
constexpr int patience_ms = 3000;

}  // namespace

async::Task<bool> WebWindow::open(std::string url) {
  if (!is_open()) start();
  // Blocks the calling thread for up to three seconds, but returns at once if the process already
  // runs.
  if (!browser_->waitForStarted(patience_ms)) {
    LOG_ERROR("The browser does not start").with("err", browser_->errorString().toStdString());
    co_return false;
  }
  tell("open " + QUrl(QString::fromStdString(url)).toEncoded());
  co_return true;
}

void WebWindow::start() {
  close();
  browser_ = new QProcess;
  browser_->setProgram(QString::fromStdString(platform::resolve(program)));
  if (on_link_) browser_->setArguments({QString::fromUtf8(browser_sign_in::callback_scheme)});
  browser_->setProcessChannelMode(QProcess::ForwardedErrorChannel);
  QObject::connect(browser_, &QProcess::readyReadStandardOutput, browser_,
                   [this, browser = browser_] { read_links(*browser); });
  browser_->start();
}

// The browser ends with its input, and takes its time to tidy up.
void WebWindow::close() {
  QProcess* browser = std::exchange(browser_, nullptr);
  if (!browser) return;
  // This has to precede the `finished` connection below, which it would otherwise cut. A process
  // that has already ended will not send that signal, so it is deleted directly.
  browser->disconnect();
  if (browser->state() == QProcess::NotRunning) return browser->deleteLater();
  QObject::connect(browser, &QProcess::finished, browser, &QObject::deleteLater);
  browser->closeWriteChannel();
}

void WebWindow::tell(const QByteArray& line) {
  if (browser_) browser_->write(line + '\n');
}

void WebWindow::read_links(QProcess& browser) {
  // An incomplete line stays buffered until more output arrives.
  while (browser.canReadLine()) {
    const QByteArray line = browser.readLine().trimmed();
    if (line.startsWith("link ")) on_link_(line.mid(5).toStdString());
  }
}

}  // namespace desktop
