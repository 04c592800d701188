#include "desktop/app_window.h"

#include <QApplication>
#include <QCloseEvent>
#include <QPainter>
#include <QScreen>
#include <QVBoxLayout>

#include "artwork/pictures.h"
#include "desktop_session/dock.h"
#include "theme/current.h"

namespace desktop {

namespace {

constexpr QSize usual_size(900, 680);
constexpr QSize least_size(380, 520);

}  // namespace

class AppWindow::Frame : public QWidget {
 public:
  explicit Frame(state::State<bool>& is_open) : is_open_(is_open) {
    qApp->installEventFilter(this);
    setWindowIcon(artwork::app_icon());
    setMinimumSize(least_size);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
  }

  // In the middle of the screen on which the user is.
  void take_place() {
    const QScreen* screen = QGuiApplication::screenAt(QCursor::pos());
    if (!screen) screen = QGuiApplication::primaryScreen();
    if (!screen) return resize(usual_size);
    const QRect room = screen->availableGeometry();
    QRect place({}, usual_size.boundedTo(room.size()).expandedTo(least_size));
    place.moveCenter(room.center());
    setGeometry(place);
  }

  std::function<void()> activated;

 protected:
  // The system tells the application of the session's end before it closes the windows.
  bool eventFilter(QObject* object, QEvent* event) override {
    if (object == qApp && event->type() == QEvent::Quit) is_session_ending_ = true;
    return QWidget::eventFilter(object, event);
  }
  void closeEvent(QCloseEvent* event) override {
    if (is_session_ending_) return event->accept();
    event->ignore();
    hide();
    desktop_session::show_in_dock(false);
  }
  void showEvent(QShowEvent*) override { is_open_.set(true); }
  void hideEvent(QHideEvent* event) override {
    if (!event->spontaneous() && !is_session_ending_) is_open_.set(false);
  }
  void changeEvent(QEvent* event) override {
    if (event->type() == QEvent::ActivationChange && isActiveWindow() && activated) activated();
  }
  void paintEvent(QPaintEvent*) override {
    QPainter(this).fillRect(rect(), theme::colors().bg.base);
  }

 private:
  state::State<bool>& is_open_;
  bool is_session_ending_ = false;
};

AppWindow::AppWindow() : frame_(std::make_unique<Frame>(is_open_)) {}
AppWindow::~AppWindow() = default;

void AppWindow::set_content(QWidget* content) {
  frame_->setWindowTitle(content->windowTitle());
  frame_->layout()->addWidget(content);
}
void AppWindow::on_activated(std::function<void()> callback) {
  frame_->activated = std::move(callback);
}

void AppWindow::show(bool to_front) {
  if (!std::exchange(has_place_, true)) frame_->take_place();
  if (frame_->isMinimized()) frame_->showNormal();
  frame_->show();
  desktop_session::show_in_dock(true);
  if (!to_front) return;
  frame_->raise();
  frame_->activateWindow();
}

void AppWindow::hide() {
  frame_->hide();
  desktop_session::show_in_dock(false);
}
bool AppWindow::is_visible() const { return frame_->isVisible() && !frame_->isMinimized(); }

// QApplication::quit() would ask the window first, which stays.
void AppWindow::quit() { QCoreApplication::exit(0); }
void AppWindow::relaunch() {
  wants_relaunch_ = true;
  quit();
}

}  // namespace desktop
