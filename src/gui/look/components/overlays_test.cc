/*
 * Exercises what lies over a window: dialogs, the open list of a combobox, tool tips and toasts,
 * along with a line that cannot expand. The tests send key and mouse events to the fixture's
 * window and its widgets, then look at which widget has the keyboard, what is enabled and what
 * still exists. Overlays take time to leave, so their end is awaited with wait_until() on a
 * pointer that turns null.
 */
#include <QApplication>

#include "components/combobox.h"
#include "components/disclosure.h"
#include "components/input.h"
#include "components/layout.h"
#include "components/modal.h"
#include "components/text.h"
#include "components/toast.h"
#include "components/tooltip.h"
#include "gui_testing/fixture.h"

namespace components {
namespace {

// The button starts with the focus, so a dialog opened from a test has a place to return the
// keyboard to.
class Overlays : public gui_testing::GuiTest {
 protected:
  Overlays() : button(show(new Button("Log out"))) { button->setFocus(); }

  Button* button;
};

TEST_F(Overlays, ADialogHoldsTheKeyboardAndGivesItBack) {
  const auto dialog = Modal::show_message(
      button, "Log out?", "You can come back.",
      {{"Cancel", ButtonVariant::Secondary, {}}, {"Log out", ButtonVariant::Destructive, {}}});
  EXPECT_FALSE(button->isEnabled()) << "a screen reader could press it";
  // The stops are the two buttons and the dialog itself, so four presses go past the last one.
  for (int i = 0; i < 4; ++i) {
    press(Qt::Key_Tab);
    EXPECT_TRUE(dialog->isAncestorOf(window->focusWidget()));
  }
  // Must not close: on_close() is set after it, so a dialog already closing would leave `closed`
  // at 0.
  press(Qt::Key_Escape, Qt::ShiftModifier);
  int closed = 0;
  dialog->on_close([&] { ++closed; });
  press(Qt::Key_Escape);
  press(Qt::Key_Escape);
  EXPECT_EQ(closed, 1);
  EXPECT_TRUE(wait_until([&] { return !dialog; }));
  EXPECT_TRUE(button->isEnabled());
  EXPECT_EQ(window->focusWidget(), button);
}

TEST_F(Overlays, ADialogLeavesNoToastTheKeyboardWhenItsButtonIsNoLongerNeeded) {
  auto* enter_code = new Button("Enter code");
  auto* card = new QWidget;
  card->setLayout(row({enter_code}));
  show(card);
  enter_code->setFocus();
  const auto dialog = Modal::show_message(enter_code, "Code", "", {{"Disconnect"}});
  press(Qt::Key_Escape);
  // The page has been enabled since Escape, so this disables the button for good, before the
  // keyboard comes back.
  enter_code->setEnabled(false);
  Toast::show(button, {"Disconnected", ToastVariant::Success});
  EXPECT_TRUE(wait_until([&] { return !dialog; }));
  EXPECT_EQ(window->focusWidget(), card);
}

TEST_F(Overlays, ADialogGivesTheKeyboardToWhatIsLeftAroundItsButton) {
  auto* retry = new Button("Retry");
  auto* card = new QWidget;
  card->setLayout(row({retry}));
  show(card);
  retry->setFocus();
  // `button` is the context, not `retry`, whose deletion would otherwise take the dialog along.
  const auto dialog = Modal::show_message(button, "Quit?", "", {{"Quit"}});
  delete retry;  // the page shows something else by now
  press(Qt::Key_Escape);
  EXPECT_TRUE(wait_until([&] { return !dialog; }));
  EXPECT_EQ(window->focusWidget(), card);
}

TEST_F(Overlays, ADialogIsAnsweredOnce) {
  int answers = 0;
  const auto dialog = Modal::show_message(
      button, "Log out?", "", {{"Log out", ButtonVariant::Destructive, [&] { ++answers; }, true}});
  press(Qt::Key_Return);
  // The first Return has put the focus on the dialog itself, so the next keys reach no button.
  press(Qt::Key_Return);
  press(Qt::Key_Space);
  EXPECT_EQ(answers, 1);
  EXPECT_TRUE(wait_until([&] { return !dialog; }));
}

TEST_F(Overlays, ADialogThatLeadsToAnotherLeavesItTheKeyboard) {
  QPointer<Modal> second;
  const auto open_second = [&] {
    second = Modal::show_message(button, "It failed.", "", {{"Retry"}});
  };
  // With `closes` set, the first dialog is leaving when `open_second` runs. The second takes over
  // its noted focus, which is why `button` has the keyboard at the end.
  const QPointer<Modal> first = Modal::show_message(
      button, "Log out?", "", {{"Log out", ButtonVariant::Destructive, open_second, true}});
  press(Qt::Key_Return);
  EXPECT_TRUE(wait_until([&] { return !first; }));
  ASSERT_TRUE(second);
  EXPECT_TRUE(second->isAncestorOf(window->focusWidget()));
  EXPECT_FALSE(button->isEnabled());
  press(Qt::Key_Escape);
  EXPECT_TRUE(wait_until([&] { return !second; }));
  EXPECT_EQ(window->focusWidget(), button);
}

TEST_F(Overlays, ThePageKeepsItsLookBehindADialog) {
  const QImage look = button->grab().toImage();
  const auto dialog = Modal::show_message(button, "Log out?", "", {});
  EXPECT_FALSE(button->isEnabled());
  EXPECT_EQ(button->grab().toImage(), look);
}

TEST_F(Overlays, ADialogGoesWithWhatOpenedIt) {
  const auto dialog = Modal::show_message(button, "Log out?", "", {{"Log out"}});
  // The dialog is hidden within this delete and is itself deleted later, from the event loop.
  delete button;
  EXPECT_FALSE(dialog->isVisible());
  EXPECT_TRUE(wait_until([&] { return !dialog; }));
}

TEST_F(Overlays, OnlyAClickBesideTheDialogClosesIt) {
  const auto dialog = Modal::show(button, "Feedback", new Input("What happened?"));
  QTest::mouseClick(dialog->childAt(dialog->rect().center()), Qt::LeftButton);
  QTest::qWait(300);
  ASSERT_TRUE(dialog);
  // In the corner there is veil, as the card stands in the middle.
  QTest::mouseClick(dialog, Qt::LeftButton, {}, {3, 3});
  EXPECT_TRUE(wait_until([&] { return !dialog; }));
}

TEST_F(Overlays, ADialogOverADialogEnablesOnlyWhatItDisabled) {
  const auto lower = Modal::show(button, "Feedback", new Input("What happened?"));
  // `lower` is a child of the window like the page, so it is disabled. `button` already was, and
  // is therefore not enabled when `upper` closes.
  const auto upper = Modal::show_message(button, "Discard it?", "", {});
  EXPECT_FALSE(lower->isEnabled());
  upper->close();
  EXPECT_TRUE(wait_until([&] { return !upper; }));
  EXPECT_TRUE(lower->isEnabled());
  EXPECT_FALSE(button->isEnabled());
  // Deleted without close(), so the destructor has to enable the page.
  delete lower;
  EXPECT_TRUE(button->isEnabled());
}

class DoubleClicks : public Overlays {
 protected:
  DoubleClicks() {
    // The first click of a pair opens the dialog, and the second then meets a button that was not
    // there before.
    on_click(button, [this] {
      auto* restore = new Button("Restore defaults");
      restore->setFixedHeight(300);  // it comes under the pointer
      on_click(restore, [this] {
        ++restored;
        dialog->close();
      });
      dialog = Modal::show(button, "Entries", restore);
    });
  }
  // As from a mouse: the window finds out which widget is meant.
  void double_click_button() {
    const QPoint place = button->mapTo(window.get(), button->rect().center());
    QTest::mouseDClick(window->windowHandle(), Qt::LeftButton, {}, place);
  }

  QPointer<Modal> dialog;
  int restored = 0;
};

TEST_F(DoubleClicks, PressNothingThatComesOrGoesBetweenTheTwo) {
  double_click_button();
  ASSERT_TRUE(dialog);
  EXPECT_EQ(restored, 0);
  auto* restore = dialog->childAt(button->mapTo(window.get(), button->rect().center()));
  EXPECT_FALSE(restore->hasFocus()) << "Return would press it";
  // The first click closes the dialog, and the second falls where `button` is enabled again. A
  // press there would open another dialog, and `dialog` would not become null.
  double_click_button();  // which lies behind
  EXPECT_EQ(restored, 1);
  EXPECT_TRUE(wait_until([&] { return !dialog; }));
}

// The first click closes the list; the second has to reach the button.
TEST_F(DoubleClicks, PressWhatLiesBesideAnOpenListWithTheSecond) {
  auto* list = show(new Combobox("Mode"));
  list->set_options({"a", "b"});
  list->open();
  double_click_button();
  EXPECT_FALSE(list->is_open());
  EXPECT_TRUE(dialog);
}

TEST_F(Overlays, ThePointerShowsTheWholeOfATextThatIsCut) {
  Text* text = show((new Text("The old system in the second data center"))->limit_lines(1));
  show_whole_under_pointer(text);
  const auto bubbles_at_width = [&](int width) {
    text->setFixedWidth(width);
    QEvent leave(QEvent::Leave);
    QApplication::sendEvent(text, &leave);
    QEnterEvent enter({}, {}, {});
    QApplication::sendEvent(text, &enter);
    return std::ranges::count(window->findChildren<QWidget*>(), Qt::ToolTip, &QWidget::windowType);
  };
  EXPECT_EQ(bubbles_at_width(100), 1);
  EXPECT_EQ(bubbles_at_width(500), 0);
}

TEST_F(Overlays, ThePointerReachesTheTextsOfALineThatCannotExpand) {
  auto* text = new Text("The old system");
  Disclosure* line = show(new Disclosure("", column({text})));
  const QPoint place = text->mapTo(window.get(), QPoint(2, 2));
  EXPECT_EQ(window->childAt(place), text);
  QTest::mouseClick(line, Qt::LeftButton);
  EXPECT_FALSE(line->isChecked());
}

TEST_F(Overlays, ToastsDoNotCoverEachOtherAndLeaveByThemselves) {
  const auto first = Toast::show(button, {"Saved", ToastVariant::Success});
  const auto second =
      Toast::show(button, {"Failed", ToastVariant::Error, "The server did not answer."});
  constexpr int shadows = 2 * 24;  // around each of them
  // Each toast's geometry has 24 of shadow on every side, so two neighbours may overlap by 48
  // without covering each other.
  EXPECT_TRUE(wait_until([&] { return first->y() >= second->geometry().bottom() - shadows; }));
  QTest::mouseClick(second->findChild<QPushButton*>(), Qt::LeftButton);
  EXPECT_TRUE(wait_until([&] { return !second; }));
  EXPECT_TRUE(first);
  // While the window is minimized the toast's time must not run out.
  window->showMinimized();
  QTest::qWait(6000);  // longer than its life
  EXPECT_TRUE(first);
  // The same message again takes the place of the first toast at once.
  const auto repeated = Toast::show(button, {"Saved", ToastVariant::Success});
  EXPECT_FALSE(first);
  window->showNormal();
  EXPECT_TRUE(wait_until([&] { return !repeated; }));
}

}  // namespace
}  // namespace components
