/*
 * Gives GUI tests one application for the whole process and each test a visible window of its own.
 * A test puts its widget in with show(), which lays it out at once, and then sends keys to
 * whatever has the focus at that moment.
 */
#include "gui_testing/fixture.h"

#include <QApplication>
#include <QVBoxLayout>

#include "components/style.h"
#include "theme/current.h"

namespace gui_testing {
namespace {

// The one application of the process: Qt does not bear a second.
class ApplicationEnvironment : public testing::Environment {
 public:
  void SetUp() override {
    // Qt picks its platform while the application is constructed, so this has to come first.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    application_ = std::make_unique<QApplication>(count_, arguments_);
    components::install_look(*application_);
    theme::apply(theme::variant_of(theme::Theme::Moru, theme::Brightness::Light));
  }
  void TearDown() override { application_.reset(); }

 private:
  // QApplication keeps referring to the count and the arguments, so they are members, declared
  // before the application and destroyed after it.
  int count_ = 1;
  char name_[5] = "test";
  char* arguments_[2] = {name_, nullptr};
  std::unique_ptr<QApplication> application_;
};

// Before the tests begin, as GoogleTest wants it.
const auto* const environment = testing::AddGlobalTestEnvironment(new ApplicationEnvironment);

}  // namespace

GuiTest::GuiTest() {
  window = std::make_unique<QWidget>();
  window->resize(600, 500);
  window->setLayout(new QVBoxLayout);
  window->show();
  QApplication::setActiveWindow(window.get());
}

void GuiTest::add(QWidget* widget) {
  window->layout()->addWidget(widget);
  // Without this the widget would get its place only later, and a click could miss it.
  window->layout()->activate();
  QApplication::processEvents();
}

// Where keys go: an open list or menu, or the window.
QWidget* GuiTest::keyboard_target() const {
  QWidget* top = QApplication::activePopupWidget();
  if (!top) top = window.get();
  return top->focusWidget() ? top->focusWidget() : top;
}

bool GuiTest::wait_until(const std::function<bool()>& condition) {
  // Events are handled while it waits, for 20 seconds at most.
  return QTest::qWaitFor(condition, 20'000);
}

void GuiTest::press(Qt::Key key, Qt::KeyboardModifiers modifiers) {
  QTest::keyClick(keyboard_target(), key, modifiers);
  QApplication::processEvents();
}

void GuiTest::type(const QString& text) {
  QTest::keyClicks(keyboard_target(), text);
  QApplication::processEvents();
}

}  // namespace gui_testing
