/*
 * Shows one web page with its scheme and host in a label above it. Navigation requests pass
 * through acceptNavigationRequest(), which prints main-frame links of one chosen scheme to the
 * standard output and otherwise lets only a short list of schemes through. A change of address or
 * of the window's size writes the label anew, so it follows links and redirects as well as open().
 */
#include "web_window/window.h"

#include <QScreen>
#include <QVBoxLayout>
#include <QWebEnginePage>
#include <cstdio>

namespace web_window {

namespace {

constexpr QSize usual_size(760, 680);

class Page : public QWebEnginePage {
 public:
  Page(QWebEngineProfile& profile, QString handed_over, QObject* parent)
      : QWebEnginePage(&profile, parent), handed_over_(std::move(handed_over)) {}

 protected:
  bool acceptNavigationRequest(const QUrl& url, NavigationType, bool is_main_frame) override {
    const QString scheme = url.scheme();
    if (is_main_frame && !scheme.isEmpty() && scheme == handed_over_) {
      std::printf("link %s\n", url.toEncoded().constData());
      // A pipe is buffered in blocks, so without this the reader would not get the line yet.
      std::fflush(stdout);
      return false;
    }
    // Others would start programs of the user's.
    return QStringList{"https", "http", "about", "data", "blob"}.contains(scheme);
  }

  QWebEnginePage* createWindow(WebWindowType) override { return this; }  // there is one window
  void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel, const QString&, int,
                                const QString&) override {}

 private:
  QString handed_over_;
};

}  // namespace

Window::Window(QWebEngineProfile& profile, const QString& handed_over)
    : host_(new QLabel), view_(new QWebEngineView) {
  view_->setPage(new Page(profile, handed_over, view_));
  host_->setTextFormat(Qt::PlainText);
  host_->setAlignment(Qt::AlignCenter);
  // A label otherwise asks for the width of its text, which would keep the window from becoming
  // narrower than a long host.
  host_->setMinimumWidth(1);
  host_->setMargin(6);
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->setSpacing(0);
  layout->addWidget(host_);
  layout->addWidget(view_, 1);
  const QRect room = screen()->availableGeometry();
  // Each side is limited on its own: with 1280 by 600 available, the window becomes 760 by 600.
  QRect place({}, usual_size.boundedTo(room.size()));
  place.moveCenter(room.center());
  setGeometry(place);
  connect(view_, &QWebEngineView::titleChanged, this, &QWidget::setWindowTitle);
  connect(view_, &QWebEngineView::urlChanged, this, [this] { show_host(); });
}

void Window::open(const QUrl& url) {
  setWindowTitle(url.host());  // until the page has one
  view_->setUrl(url);
  bring_to_front();
}

void Window::bring_to_front() {
  if (isMinimized()) showNormal();
  show();
  raise();
  activateWindow();
}

// The end of a name says whose it is, so a long one loses its beginning.
void Window::show_host() {
  const QString host = view_->url().scheme() + "://" + view_->url().host();
  // The 12 are the label's margin of 6, on the left and on the right.
  host_->setText(fontMetrics().elidedText(host, Qt::ElideLeft, width() - 12));
}

void Window::resizeEvent(QResizeEvent*) { show_host(); }

}  // namespace web_window
