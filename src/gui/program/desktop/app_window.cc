/*
 * Keeps one top-level widget, the Frame, alive behind AppWindow and turns its Qt events into the
 * state that the app follows. Closing by the user ends in hide(), and the show and hide events set
 * `is_open_`, whichever way the window came or went. An event filter on the whole application
 * notes the last input, for is_in_use(), and the end of the session, after which closing is no
 * longer refused. Quitting and relaunching leave Qt's loop with exit(); the wanted relaunch is
 * read afterwards.
 */
#include "desktop/app_window.h"

#include <QApplication>
#include <QCloseEvent>
#include <QLineEdit>
#include <QPainter>
#include <QPlainTextEdit>
#include <QScreen>
#include <QTextEdit>
#include <QVBoxLayout>
#include <algorithm>
#include <chrono>

#include "artwork/pictures.h"
#include "desktop_session/dock.h"
#include "theme/current.h"

namespace desktop {

namespace {

constexpr QSize usual_size(900, 680);
constexpr QSize least_size(380, 520);
// A window counts as in use for so long after the last input. The second time holds while there is
// a text that the user has changed.
constexpr auto pause_in_use = std::chrono::seconds(30);
constexpr auto longest_draft = std::chrono::minutes(30);

}  // namespace

class AppWindow::Frame : public QWidget {
 public:
  explicit Frame(state::State<bool>& is_open) : is_open_(is_open) {
    // On the application and not on this widget, so that input to any child, popup or other window
    // of the process counts too.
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
    // The least size wins over the screen: with 1280x600 available the window gets 900x600, with
    // 800x480 it gets 800x520 and reaches beyond the edge.
    QRect place({}, usual_size.boundedTo(room.size()).expandedTo(least_size));
    place.moveCenter(room.center());
    setGeometry(place);
  }

  bool is_in_use(bool has_unsaved) const {
    const auto idle = std::chrono::steady_clock::now() - last_input_;
    // Ten minutes after the last key the first test fails, and the second holds if a text is
    // unsaved; after 31 minutes neither does.
    return idle < pause_in_use || (idle < longest_draft && (has_unsaved || has_draft()));
  }

  std::function<void()> activated;

 protected:
  // The system tells the application of the session's end before it closes the windows.
  bool eventFilter(QObject* object, QEvent* event) override {
    // Stays set from then on, so closeEvent() accepts and hideEvent() keeps the state as it was.
    if (object == qApp && event->type() == QEvent::Quit) is_session_ending_ = true;
    if (is_input(event->type())) last_input_ = std::chrono::steady_clock::now();
    // The base class returns false here, so the filter watches events without taking them from
    // their receivers.
    return QWidget::eventFilter(object, event);
  }
  void closeEvent(QCloseEvent* event) override {
    if (is_session_ending_) return event->accept();
    // An accepted event would let Qt count the window as closed, and by default end the loop after
    // the last one.
    event->ignore();
    hide();
    desktop_session::show_in_dock(false);
  }
  void showEvent(QShowEvent*) override { is_open_.set(true); }
  void hideEvent(QHideEvent* event) override {
    // A spontaneous hide comes from the window system, as when the user minimizes the window: it
    // still counts as open, though is_visible() is false.
    if (!event->spontaneous() && !is_session_ending_) is_open_.set(false);
  }
  void changeEvent(QEvent* event) override {
    // The event comes on losing the focus as well, hence the test for being active.
    if (event->type() == QEvent::ActivationChange && isActiveWindow() && activated) activated();
  }
  void paintEvent(QPaintEvent*) override {
    QPainter(this).fillRect(rect(), theme::colors().bg.base);
  }

 private:
  static bool is_input(QEvent::Type type) {
    return type == QEvent::KeyPress || type == QEvent::InputMethod || type == QEvent::Wheel ||
           type == QEvent::MouseButtonPress || type == QEvent::TouchBegin;
  }
  // Whether the user has changed a text that is still on the screen.
  bool has_draft() const {
    auto is_changed = [](const auto* field) {
      // Fields on a hidden page do not count, nor does any field while the window itself is
      // hidden, since a child is visible only if its parents are.
      return field->isVisible() && !field->isReadOnly() && is_modified(*field);
    };
    return std::ranges::any_of(findChildren<QLineEdit*>(), is_changed) ||
           std::ranges::any_of(findChildren<QPlainTextEdit*>(), is_changed) ||
           std::ranges::any_of(findChildren<QTextEdit*>(), is_changed);
  }
  // QLineEdit keeps the flag itself, and this overload is preferred for it; the two other editors
  // keep it in their document.
  static bool is_modified(const QLineEdit& line) { return line.isModified(); }
  static bool is_modified(const auto& text) { return text.document()->isModified(); }

  state::State<bool>& is_open_;
  std::chrono::steady_clock::time_point last_input_ = std::chrono::steady_clock::now();
  bool is_session_ending_ = false;
};

// The frame holds a reference to `is_open_`, which is declared before `frame_` and therefore
// outlives it.
AppWindow::AppWindow() : frame_(std::make_unique<Frame>(is_open_)) {}
// Defined here, where Frame is complete, because unique_ptr has to delete it.
AppWindow::~AppWindow() = default;

void AppWindow::set_content(QWidget* content) {
  // The title is read once; a later change of the content's title does not reach the window.
  frame_->setWindowTitle(content->windowTitle());
  // The layout makes the frame the parent of the content, which then deletes it.
  frame_->layout()->addWidget(content);
}
void AppWindow::on_activated(std::function<void()> callback) {
  frame_->activated = std::move(callback);
}

void AppWindow::show(bool to_front) {
  // Placed at the first showing alone, so that later ones leave the window where the user has
  // moved it.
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
  // Set before the loop ends, as wanted_relaunch() is asked after it.
  relaunch_ = Relaunch::with_open_window;
  quit();
}
void AppWindow::relaunch_unnoticed() {
  relaunch_ = Relaunch::as_it_was;
  quit();
}
bool AppWindow::is_in_use(bool has_unsaved) const { return frame_->is_in_use(has_unsaved); }

}  // namespace desktop
