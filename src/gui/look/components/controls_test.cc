/*
 * Tests buttons, toggles, links and texts by the clicks, keys and accessibility actions that a
 * user would cause. Most tests show a control in the fixture's window, count what its callbacks
 * report and compare that with the control's state. Several follow the keyboard focus through the
 * window, so the order in which controls are shown matters there. Tests that change the theme or
 * the language set it back at the end.
 */
#include "components/button.h"
#include "components/copy_text.h"
#include "components/input.h"
#include "components/layout.h"
#include "components/link.h"
#include "components/scrolling_text.h"
#include "components/toggles.h"
#include "gui_testing/fixture.h"
#include "texts/localizations.h"
#include "theme/current.h"

#include <QAccessible>
#include <QApplication>
#include <QClipboard>
#include <QContextMenuEvent>
#include <QMenu>
#include <QScrollArea>
#include <QScrollBar>

namespace components {
namespace {

class Controls : public gui_testing::GuiTest {};

TEST_F(Controls, AButtonIsPressedOnceByMouseAndKeys) {
  int presses = 0;
  auto* button = show(new Button("Connect"));
  on_click(button, [&] { ++presses; });
  // Exact counts after each step would also reveal a key or click that pressed twice.
  QTest::mouseClick(button, Qt::LeftButton);
  EXPECT_EQ(presses, 1);
  button->setFocus();
  press(Qt::Key_Return);
  EXPECT_EQ(presses, 2);
  press(Qt::Key_Space);
  EXPECT_EQ(presses, 3);
}

TEST_F(Controls, ALoadingButtonTakesNoPress) {
  int presses = 0;
  auto* button = show(new Button("Connect"));
  on_click(button, [&] { ++presses; });
  button->set_loading(true, "Connecting…");
  QTest::mouseClick(button, Qt::LeftButton);
  EXPECT_EQ(presses, 0);
  button->set_loading(false);
  // A count of 1 shows both that the button works again and that the click made during loading was
  // not kept for later.
  QTest::mouseClick(button, Qt::LeftButton);
  EXPECT_EQ(presses, 1);

  // The button goes back to the state it had before loading, which here is disabled.
  button->setEnabled(false);
  button->set_loading(true, "Connecting…");
  button->set_loading(false);
  EXPECT_FALSE(button->isEnabled()) << "loading must not enable what its owner had disabled";
}

TEST_F(Controls, AButtonThatHasLoadedGetsTheKeyboardBackUnlessTheUserHasMovedOn) {
  auto* reset = new Button("Reset keys");
  auto* card = new QWidget;
  // The card gives the button a parent other than the window, and that parent holds the focus
  // during loading. In the first round the focus returns from there; in the second, Tab has taken
  // it to Help, where it must stay.
  card->setLayout(row({reset}));
  show(card);
  auto* other = show(new Button("Help"));
  for (const bool moves_on : {false, true}) {
    reset->setFocus();
    reset->set_loading(true, "Resetting…");
    press(Qt::Key_Space);
    EXPECT_EQ(window->focusWidget(), card) << "a second press must not press another button";
    if (moves_on) press(Qt::Key_Tab);
    reset->set_loading(false);
    EXPECT_EQ(window->focusWidget(), moves_on ? other : reset);
  }
}

TEST_F(Controls, AButtonThatLoadsDoesNotScrollThePage) {
  auto* reset = new Button("Reset keys");
  auto* page = new QWidget;
  // Qt passes the focus of a disabled widget to the next one, and a scroll area scrolls to a child
  // that gets it by Tab order. Help, 2000 pixels down, would therefore pull the page away if the
  // focus went there.
  page->setLayout(column({reset, Gap{2000}, new Button("Help")}));
  auto* area = new QScrollArea;
  area->setWidget(page);
  show(area);
  reset->setFocus();
  reset->set_loading(true, "Resetting…");
  EXPECT_EQ(area->verticalScrollBar()->value(), 0);
}

TEST_F(Controls, TogglesWaitForTheirOwner) {
  for (QAbstractButton* toggle : std::initializer_list<QAbstractButton*>{
           new Switch("Connect"), new Checkbox("Share", "Why")}) {
    std::vector<bool> wanted;
    show(toggle);
    on_toggle(toggle, [&](bool on) { wanted.push_back(on); });
    // The click asks for the opposite of the present state but leaves the toggle unchecked. Once
    // the owner has checked it, Space, Return and the accessible action each ask for false, which
    // gives one true and three false.
    QTest::mouseClick(toggle, Qt::LeftButton);
    EXPECT_FALSE(toggle->isChecked());
    toggle->setChecked(true);
    toggle->setFocus();
    press(Qt::Key_Space);
    press(Qt::Key_Return);
    auto* accessible = QAccessible::queryAccessibleInterface(toggle);
    EXPECT_EQ(accessible->role(), QAccessible::CheckBox);
    EXPECT_TRUE(accessible->state().checked);
    accessible->actionInterface()->doAction(QAccessibleActionInterface::toggleAction());
    EXPECT_EQ(wanted, (std::vector{true, false, false, false}));
    EXPECT_TRUE(toggle->isChecked());
  }
}

TEST_F(Controls, TheRingIsForThoseWhoUseKeys) {
  auto* first = show(new Button("Retry"));
  auto* second = show(new Button("Help"));
  // Widgets have the focus only in an active window, so the checks below depend on this.
  window->activateWindow();
  ASSERT_TRUE(QTest::qWaitForWindowActive(window.get()));
  const auto count_parts = [&] {
    // The ring shows up as one more direct child of the window, so counting the children tells
    // whether it is there.
    return window->findChildren<QWidget*>(QString(), Qt::FindDirectChildrenOnly).size();
  };
  const auto without_ring = count_parts();
  QTest::mouseClick(first, Qt::LeftButton);
  // Disabling the first button moves the focus to the second without a key, and that must not
  // bring up the ring.
  first->setEnabled(false);
  ASSERT_TRUE(second->hasFocus());
  EXPECT_EQ(count_parts(), without_ring);
  first->setEnabled(true);
  press(Qt::Key_Tab);
  ASSERT_TRUE(first->hasFocus());
  EXPECT_EQ(count_parts(), without_ring + 1);
}

TEST_F(Controls, ASwitchMovesOnlyWhenItChanges) {
  auto* toggle = show(new Switch("Connect"));
  toggle->setChecked(true);
  // The slide must be over before the first picture is taken. If the second, equal `setChecked`
  // started it again, the next picture would show the switch on its way.
  QTest::qWait(300);  // longer than it slides
  const QImage on = toggle->grab().toImage();
  toggle->setChecked(true);
  EXPECT_EQ(toggle->grab().toImage(), on);
}

TEST_F(Controls, ALinkIsALinkToScreenReaders) {
  int opened = 0;
  auto* link = show(new Link("Help centre"));
  on_click(link, [&] { ++opened; });
  auto* accessible = QAccessible::queryAccessibleInterface(link);
  EXPECT_EQ(accessible->role(), QAccessible::Link);
  EXPECT_EQ(accessible->text(QAccessible::Name), "Help centre");
  accessible->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
  EXPECT_EQ(opened, 1);
}

TEST_F(Controls, AParagraphShowsMarkupAsText) {
  int opened = 0;
  auto* paragraph = show(
      new Paragraph("<b>Wi-Fi</b> wants you to accept its terms.", {{"terms", [&] { ++opened; }}}));
  paragraph->setFocus();
  press(Qt::Key_Tab);
  press(Qt::Key_Return);
  EXPECT_EQ(opened, 1);
  // The tags are escaped, and the hyphen in Wi-Fi becomes one that does not break the line.
  EXPECT_TRUE(paragraph->text().contains("&lt;b&gt;Wi\u2011Fi"));
  paragraph->set_content("Without a link there is nothing to press.");
  EXPECT_FALSE(paragraph->focusPolicy() & Qt::TabFocus);
}

TEST_F(Controls, TheTabKeyLeadsToTheLinksOfAText) {
  std::string opened;
  auto* text =
      new Paragraph("Read the terms and the policy.",
                    {{"terms", [&] { opened += 't'; }}, {"policy", [&] { opened += 'p'; }}});
  show(new Button("Before"))->setFocus();
  show(text);
  show(new Button("After"));
  // Each Tab goes on to the next link and each Return opens it, which gives t and then p. A
  // further Tab leaves the text, and going backwards enters it at its last link, hence the second
  // p.
  for (const Qt::Key key : {Qt::Key_Tab, Qt::Key_Return, Qt::Key_Tab, Qt::Key_Return}) press(key);
  EXPECT_EQ(opened, "tp");
  press(Qt::Key_Tab);
  EXPECT_FALSE(text->hasFocus());
  press(Qt::Key_Backtab, Qt::ShiftModifier);
  press(Qt::Key_Return);
  EXPECT_EQ(opened, "tpp");
}

TEST_F(Controls, TheTabKeyLeavesATextThatBeginsWithALink) {
  auto* before = show(new Button("Before"));
  auto* text = show(new Paragraph("Terms and policy", {{"Terms", {}}, {"policy", {}}}));
  show(new Button("After"))->setFocus();
  // Backwards from After the text is entered at link 1, then comes link 0. That link starts at the
  // first character, and the next step back must still leave the text.
  for (const int link : {1, 0}) {
    press(Qt::Key_Backtab, Qt::ShiftModifier);
    EXPECT_EQ(text->focused_link(), link);
  }
  press(Qt::Key_Backtab, Qt::ShiftModifier);
  EXPECT_TRUE(before->hasFocus());
  press(Qt::Key_Tab);
  EXPECT_EQ(text->focused_link(), 0);
}

TEST_F(Controls, ALinkWithinATextIsALinkToScreenReaders) {
  std::string opened;
  auto* text = show(new Paragraph(
      "Read the terms of Wi-Fi and the policy.",
      {{"terms of Wi-Fi", [&] { opened += 't'; }}, {"policy", [&] { opened += 'p'; }}}));
  auto* accessible = QAccessible::queryAccessibleInterface(text);
  ASSERT_EQ(accessible->childCount(), 2);
  const QPoint middle = accessible->rect().center();
  EXPECT_FALSE(accessible->childAt(middle.x(), middle.y())) << "who points at it hears the text";
  for (const int number : {0, 1}) {
    press(Qt::Key_Tab);
    auto* link = accessible->focusChild();
    ASSERT_EQ(link, accessible->child(number));
    EXPECT_EQ(link->role(), QAccessible::Link);
    // The name is compared with the link's own text, so it has to be "terms of Wi-Fi" with a plain
    // hyphen.
    EXPECT_EQ(link->text(QAccessible::Name), text->links().at(number).text);
    link->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
  }
  EXPECT_EQ(opened, "tp");
}

// The items of the menu that a click with the other mouse button opens.
QStringList menu_of(QWidget* widget) {
  const QPoint middle = widget->rect().center();
  QContextMenuEvent click(QContextMenuEvent::Mouse, middle, widget->mapToGlobal(middle));
  // `sendEvent` returns only when the event is handled, so this works for menus that open without
  // waiting for a choice. Where no menu opens, the list stays empty.
  QApplication::sendEvent(widget, &click);
  auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
  QStringList labels;
  if (!menu) return labels;
  for (const QAction* action : menu->actions())
    if (!action->isSeparator()) labels += action->text();
  // An open menu would still be the active popup when the next widget is asked.
  menu->close();
  return labels;
}

TEST_F(Controls, TheMenusOfTextsSpeakTheUsersLanguage) {
  texts::follow_preferences({{"de"}});
  const QStringList labels = {"Widerrufen", "Wiederholen", "Ausschneiden",   "Kopieren",
                              "Einsetzen",  "Löschen",     "Alles auswählen"};
  EXPECT_EQ(menu_of(&show(new Input("Name"))->field()), labels);
  // In a scrolling text field the viewport receives the mouse events, so the click goes there.
  EXPECT_EQ(menu_of(show(new InputArea("Text"))->field().viewport()), labels);
  EXPECT_EQ(menu_of(show(new Paragraph("See the terms.", {{"terms", [] {}}}))),
            QStringList({"Kopieren", "Alles auswählen"}));
  texts::follow_preferences({});
}

TEST_F(Controls, TextsGetTheWidthThatAnotherThemeWants) {
  auto* words = new Text("Connection status", theme::bold14);
  auto* line = new QWidget;
  // The stretch leaves spare room in the line, so the text can grow when the new theme needs more.
  line->setLayout(row({words, Stretch{}}));
  show(line);
  theme::apply(theme::variant_of(theme::Theme::Vayl, theme::Brightness::Light));
  // Layouts are redone by posted events, which have to run before the width is read.
  QApplication::processEvents();
  EXPECT_GE(words->width(), words->sizeHint().width());
  theme::apply(theme::variant_of(theme::Theme::Moru, theme::Brightness::Light));
}

TEST_F(Controls, ALongTextIsScrolledByKeys) {
  // 900 words are too many for the box, so there is something to scroll.
  auto* text = show(new ScrollingText(new Paragraph(QStringLiteral("word ").repeated(900)), 60));
  press(Qt::Key_Tab);
  press(Qt::Key_Down);
  EXPECT_GT(text->verticalScrollBar()->value(), 0);
}

TEST_F(Controls, ATextIsCopiedByKeys) {
  auto* text = show(new CopyableText("2.4.1"));
  press(Qt::Key_Tab);
  // The button takes the focus although it is not drawn until then.
  ASSERT_TRUE(text->isAncestorOf(window->focusWidget()));
  press(Qt::Key_Return);
  EXPECT_EQ(QGuiApplication::clipboard()->text(), "2.4.1");
  // The name changes back after a while, so it is read right after the press.
  EXPECT_EQ(window->focusWidget()->accessibleName(), "Copied");
}

}  // namespace
}  // namespace components
