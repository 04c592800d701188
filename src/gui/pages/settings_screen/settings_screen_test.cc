/*
 * Drives the settings screen in a real window with simulated keys, against a daemon whose calls
 * each test can replace. A test first calls open, which walks to a form and remembers the field
 * that has the keyboard; problem_with then types into that field. Checked are the errors that the
 * field reports, the values that reach the daemon, and where the keyboard is after a failed save
 * or a changed list.
 */
#include <gmock/gmock.h>

#include <QAbstractButton>
#include <QLineEdit>
#include <QPointer>

#include "app_pictures/visits.h"
#include "components/text.h"
#include "desktop/task_loop.h"
#include "gui_testing/fixture.h"
#include "settings_screen/list_editor.h"

namespace settings_screen {
namespace {

using app_pictures::Device;
using app_pictures::Owner;
using ipc_manager::answer;
using testing::ElementsAre;

class SettingsScreen : public gui_testing::GuiTest {
 protected:
  // Opens the window of a device, and presses these.
  void open(Device& device, const std::vector<QString>& presses) {
    device.window().resize(900, 680);
    device.window().show();
    ASSERT_EQ(app_pictures::go_to({"", Owner::consumer, presses}, device.window()), "");
    // This relies on the last press putting the keyboard into a text field, as both the modify
    // button and the code dialog do.
    field_ = qobject_cast<QLineEdit*>(device.window().focusWidget());
    ASSERT_TRUE(field_);
  }
  // Writes a text in the place of what the field holds, and gives what is wrong with it.
  std::string problem_with(const QString& text) {
    field_->clear();
    QTest::keyClicks(field_, text);
    // Return submits the form, which runs the validators. The error is read from the accessible
    // description, so an empty result means that the text was accepted.
    QTest::keyClick(field_, Qt::Key_Return);
    return field_->accessibleDescription().toStdString();
  }

  desktop::TaskLoop tasks_;
  QLineEdit* field_ = nullptr;
};

TEST_F(SettingsScreen, SendsOnlyOverrideCodesOfTheRightSize) {
  Device device(Owner::organization);
  std::vector<std::uint32_t> sent;
  device.daemon().calls.set_override_code = [&](auto code) {
    sent.push_back(code.value);
    return answer<std::uint64_t>(60);
  };
  open(device, {"Settings", "Enter admin code"});
  EXPECT_EQ(problem_with(""), "Override code cannot be empty.");
  EXPECT_EQ(problem_with("12a"), "Override code must be a number.");
  // 4294967296 is 2^32, one more than a 32-bit code can hold. The largest code, 4294967295, is
  // accepted below.
  EXPECT_EQ(problem_with("4294967296"), "Invalid override code.");
  // A QPointer turns null when its widget is deleted, which shows at the end that the dialog has
  // gone.
  const QPointer<QLineEdit> field = field_;
  EXPECT_EQ(problem_with("4294967295"), "");
  ASSERT_TRUE(wait_until([&] { return !sent.empty(); }));
  // One value in the list also proves that none of the three rejected texts was sent.
  EXPECT_THAT(sent, ElementsAre(4294967295u));
  EXPECT_TRUE(wait_until([&] { return !field; })) << "the dialog is still open";
}

TEST_F(SettingsScreen, SendsOnlyPorts) {
  Device device(Owner::consumer);
  std::vector<std::uint16_t> sent;
  device.daemon().calls.set_vayl_proxy_port = [&](std::uint16_t port) {
    sent.push_back(port);
    return ipc_manager::done();
  };
  open(device, {"Settings", "Modify"});
  EXPECT_EQ(problem_with(""), "Enter a port number.");
  // The number parser would skip the space and read 80, so this checks the rule for digits.
  EXPECT_EQ(problem_with(" 80"), "Port must be a number.");
  // 0 and 65536 are the nearest numbers outside the range on either side.
  EXPECT_EQ(problem_with("0"), "Enter a valid port number (1–65535).");
  EXPECT_EQ(problem_with("65536"), "Enter a valid port number (1–65535).");
  EXPECT_EQ(problem_with("65535"), "");
  ASSERT_TRUE(wait_until([&] { return !sent.empty(); }));
  EXPECT_THAT(sent, ElementsAre(65535));
}

TEST_F(SettingsScreen, LeavesTheKeyboardOnSaveWhenThePortCannotBeSaved) {
  Device device(Owner::consumer);
  int asked = 0;
  device.daemon().calls.set_vayl_proxy_port = [&](std::uint16_t) {
    ++asked;
    // The daemon answers with a timeout, so the save fails and the card stays in its editing mode.
    return answer<void>(std::unexpected(vayl_ipc::IpcError(vayl_ipc::Timeout())));
  };
  open(device, {"Settings", "Modify"});
  field_->setText("41000");
  QAbstractButton* save = nullptr;
  for (auto* button : device.window().findChildren<QAbstractButton*>())
    if (button->isVisible() && button->text() == "Save") save = button;
  ASSERT_TRUE(save);
  // The save is started from the button and not from the field, because the button is what must
  // keep the keyboard.
  save->setFocus();
  QTest::keyClick(save, Qt::Key_Return);
  // One call together with an enabled button means that the save has come back.
  EXPECT_TRUE(wait_until([&] { return asked == 1 && save->isEnabled(); }));
  EXPECT_EQ(device.window().focusWidget(), save);
}

TEST_F(SettingsScreen, GivesUpAPortThatWasNotSaved) {
  Device device(Owner::consumer);
  open(device, {"Settings", "Modify"});
  field_->setText("41000");
  // Leaving for another page hides the card, which ends the editing. The field is the same widget
  // after the return, so field_ still holds.
  ASSERT_EQ(app_pictures::go_to({"", Owner::consumer, {"Home", "Settings"}}, device.window()), "");
  // 40000 is the port that the device had before, so the unsaved 41000 is gone.
  EXPECT_EQ(field_->text(), "40000");
  EXPECT_TRUE(field_->isReadOnly());
}

TEST_F(SettingsScreen, KeepsTheKeyboardInAListThatTheOrganizationChanges) {
  const ListLook look = {
      .title = "Split Tunnel", .note = [](auto) { return QString(); }, .columns = {{"Address"}}};
  auto* list = new ListView;
  list->show_list(look, {{"192.0.2.1", ""}});
  list->open(show(new QWidget), look.title);
  press(Qt::Key_Tab);
  ASSERT_TRUE(list->isAncestorOf(window->focusWidget()));
  // The organization's new rows replace the one that was shown while the keyboard is inside the
  // list. It must not fall out of the list.
  list->show_list(look, {{"192.0.2.2", ""}});
  EXPECT_TRUE(list->isAncestorOf(window->focusWidget()));
  const QPointer<ListView> shown = list;
  // Escape still has to reach the list after the change, and closes and deletes it.
  press(Qt::Key_Escape);
  EXPECT_TRUE(wait_until([&] { return !shown; }));
}

}  // namespace
}  // namespace settings_screen
