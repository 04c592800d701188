/*
 * Tests the diagnostics page, the list of tests and the drawings with real widgets. The page runs
 * against a daemon whose answers the tests set, and is read and operated through the accessibility
 * tree, as a screen reader would do it. Its work runs in tasks, so what follows from that work is
 * awaited with a time limit, while what has to be true at once is checked directly. The drawings
 * are checked by their geometry, pixels, colours and font sizes.
 */
#include <gmock/gmock.h>

#include <QAccessible>
#include <QApplication>
#include <QClipboard>
#include <QLabel>
#include <QPushButton>
#include <QScrollArea>
#include <QScrollBar>
#include <QStackedWidget>
#include <QTemporaryDir>

#include "components/flow.h"
#include "components/layout.h"
#include "desktop/task_loop.h"
#include "diagnostics_screen/cards.h"
#include "diagnostics_screen/dex_test_list.h"
#include "diagnostics_screen/figures.h"
#include "diagnostics_screen/page.h"
#include "gui_testing/fixture.h"
#include "host/test_host.h"
#include "repositories/test_registered_daemon.h"
#include "theme/current.h"

namespace diagnostics_screen {
namespace {

using ipc_manager::answer;
using vayl_stats::VaylStats;

class Diagnostics : public gui_testing::GuiTest {
 protected:
  Diagnostics() {
    // Each answer is the same 40 ms and counts as one measurement, so a test can tell from the
    // counter whether the page is at work.
    daemon.calls.get_vayl_stats = [this] {
      ++measured;
      return answer<VaylStats>(VaylStats{.vayl_is_on = true, .estimated_latency_ms = 40});
    };
  }

  // The page ends its work while there still are tasks.
  void TearDown() override { window.reset(); }

  // Whether the daemon is asked within the time of one measurement and a half.
  bool is_measuring() {
    // Counts from now on, so earlier measurements don't matter. The answer false takes the whole 3
    // seconds.
    const int before = measured;
    return QTest::qWaitFor([&] { return measured > before; }, 3000);
  }
  // Finds an element of the window by its name for screen readers.
  QAccessibleInterface* find(const QString& name) {
    return find_in(QAccessible::queryAccessibleInterface(window.get()), name);
  }
  void open_tools() {
    ASSERT_TRUE(wait_until([&] { return find("Troubleshooting tools"); }));
    click("Troubleshooting tools");
    ASSERT_TRUE(wait_until([&] { return find("Copy report"); }));
  }
  // The element has to be there, since find gives null otherwise; the tests wait for it first.
  void click(const QString& name) {
    find(name)->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
  }

  // Members are destroyed in reverse order: app goes before the daemon and the host it was given,
  // and the tasks go last.
  desktop::TaskLoop tasks;
  int measured = 0;
  repositories::RegisteredDaemon daemon;
  host::TestHost host;
  app_state::AppState app{daemon, host.host};

 private:
  // Searches depth first and takes the first exact match. An invisible element ends the search in
  // its branch, so null can also mean that the element exists but is hidden.
  static QAccessibleInterface* find_in(QAccessibleInterface* part, const QString& name) {
    if (!part || part->state().invisible) return nullptr;
    if (part->text(QAccessible::Name) == name) return part;
    for (int i = 0; i < part->childCount(); ++i)
      if (auto* found = find_in(part->child(i), name)) return found;
    return nullptr;
  }
};

TEST_F(Diagnostics, AreMeasuredOnlyWhileThePageCanBeSeen) {
  // The page starts behind an empty one, so that it exists without having been seen.
  auto* pages = new QStackedWidget;
  pages->addWidget(new QWidget);
  pages->addWidget(new DiagnosticsPage(app));
  show(pages);
  EXPECT_FALSE(is_measuring());
  pages->setCurrentIndex(1);
  EXPECT_TRUE(is_measuring());
  // A hidden window has to stop the measurements too, though the page is still the current one of
  // the stack.
  window->hide();
  EXPECT_FALSE(is_measuring());
  window->show();
  EXPECT_TRUE(is_measuring());
  // Both ends of the range are 40, since all readings are the same.
  EXPECT_TRUE(wait_until([&] { return find("Latency: Recent readings from 40 ms to 40 ms"); }));
  pages->setCurrentIndex(0);
  EXPECT_FALSE(is_measuring());
}

TEST_F(Diagnostics, HaveSectionsThatOpenAndClose) {
  show(new DiagnosticsPage(app));
  ASSERT_TRUE(wait_until([&] { return find("Busiest apps"); }));
  // Looked up once and used again after the click, as the header stays when its section closes.
  auto* header = find("Busiest apps");
  EXPECT_TRUE(header->state().expanded);
  EXPECT_TRUE(find("Waiting for the first reading…"));
  header->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
  EXPECT_FALSE(header->state().expanded);
  EXPECT_FALSE(find("Waiting for the first reading…"));
}

TEST_F(Diagnostics, SayWhyThereIsNoConnectionAsSoonAsThatIsKnown) {
  network_info::NetworkInfoReply network;
  // Captures the reply by reference, so a change made further down is in the answer to the next
  // call.
  daemon.calls.get_network_info_ffi = [&] {
    return answer<network_info::NetworkInfoReply>(network);
  };
  show(new DiagnosticsPage(app));
  ASSERT_TRUE(wait_until([&] { return find("Captive portal"); }));
  // Set before the daemon tells its new state, so that a page that asks right then already gets
  // the name of the network.
  network.info.v4_ifaces = {{.kind = machine::WiFi{"cafe"}}};
  daemon.tell(daemon_status::DaemonStatus(
      daemon_status::Disconnected{daemon_status::DisabledForNetwork()}));
  EXPECT_TRUE(wait_until([&] { return find("Disconnected · Disabled on trusted network: cafe"); }));
}

TEST_F(Diagnostics, TakeTheirToolsAlong) {
  auto* page = show(new DiagnosticsPage(app));
  open_tools();
  delete page;
  // The search starts at the window, so tools that outlive their page would be found. Nothing is
  // awaited, as they have to be gone at once.
  EXPECT_FALSE(find("Copy report"));
}

TEST_F(Diagnostics, CloseTheirToolsOnceOneIsChosen) {
  show(new DiagnosticsPage(app));
  open_tools();
  // Text left in the clipboard would otherwise pass for the report.
  QApplication::clipboard()->clear();
  click("Copy report");
  EXPECT_TRUE(wait_until([] { return !QApplication::clipboard()->text().isEmpty(); }));
  EXPECT_TRUE(wait_until([&] { return !find("Copy report"); }));
}

TEST_F(Diagnostics, TellWhatBecameOfACollectionWhenTheWindowIsBack) {
  const QTemporaryDir home;
  // Points the home directory to a temporary one that is removed with the test, so the real one
  // isn't used.
  qputenv("HOME", home.path().toUtf8());
  show(new DiagnosticsPage(app));
  window->hide();
  app.troubleshooting.collect(vayl_ipc::DiagnosticsCollection::Standard);  // is refused
  // The collection has to end while the window is hidden, or the test would only show that a
  // visible page tells the outcome.
  ASSERT_TRUE(wait_until([&] { return !*app.troubleshooting.running(); }));
  window->show();
  EXPECT_TRUE(find("Couldn't collect diagnostics"));
}

TEST_F(Diagnostics, ShowACollectionToWhomeverHasStartedIt) {
  // Small enough that the page has to scroll.
  window->resize(600, 400);
  auto* page = show(new DiagnosticsPage(app));
  auto* bar = page->findChild<QScrollArea*>()->verticalScrollBar();
  // Without a range the bar would stay at 0, and the last check would pass with nothing done.
  ASSERT_TRUE(wait_until([&] { return bar->maximum() > 0; }));
  bar->setValue(bar->maximum());
  app.troubleshooting.collect(vayl_ipc::DiagnosticsCollection::Standard);
  EXPECT_TRUE(wait_until([&] { return bar->value() == 0; }));
}

using ExperienceTests = gui_testing::GuiTest;

TEST_F(ExperienceTests, KeepTheKeyboardWhenThereIsOneMore) {
  // The timing is present though its stages have only default values. That is enough to give the
  // row details, and with them something to open.
  const connection_quality::DexTest test{
      .test_id = "1",
      .result = connection_quality::DexHttpResult{.status_code = 200, .timing = {{}}}};
  auto* page = new QWidget;
  auto* list = new DexTestList;
  page->setLayout(components::column({list, new QPushButton("next")}));
  show(page);
  list->show_tests({test}, {});
  // Goes to the first widget that takes the keyboard; the check below makes sure that it is in the
  // list and not the button after it.
  QWidget* row = list->nextInFocusChain();
  while (row->focusPolicy() == Qt::NoFocus) row = row->nextInFocusChain();
  ASSERT_TRUE(list->isAncestorOf(row));
  row->setFocus();
  // One more id makes the list build all its rows anew, which deletes the one with the keyboard.
  // The list itself has to take over, so that the keyboard doesn't jump to the button.
  list->show_tests({test, {.test_id = "2"}}, {});
  EXPECT_EQ(window->focusWidget(), list);
}

class Drawings : public gui_testing::GuiTest {};

TEST_F(Drawings, APathIsARowOnceItsCardIsWideEnough) {
  auto* card = new PathCard;
  card->setParent(window.get());
  card->show_path({{Health::ok, connection_quality::DevicePathNode()},
                   {Health::ok, connection_quality::QuorvanePathNode()}},
                  {});
  card->show();
  QApplication::processEvents();  // Qt shows new widgets only then
  // The last width that is too narrow, and the first that is enough.
  for (const int width : {639, 640}) {
    card->resize(width, 400);
    components::finish_layouts();
    // A set keeps each height once, so a single entry means that all signs are level.
    std::set<int> tops;  // of the stations' signs
    for (const QWidget* part : card->findChildren<QWidget*>())
      if (dynamic_cast<const components::Picture*>(part))
        tops.insert(part->mapTo(card, QPoint(0, 0)).y());
    EXPECT_EQ(tops.size() == 1, width == 640) << width;
  }
}

TEST_F(Drawings, APathTellsUnderThePointerWhatIsCutOff) {
  const std::string provider = "a-provider-with-a-name-that-nobody-can-remember.example";
  window->resize(700, 500);
  auto* card = show(new PathCard);
  card->show_path({{Health::ok, connection_quality::DevicePathNode()},
                   {Health::ok, connection_quality::ProviderPathNode{.label = provider + provider,
                                                                     .trace = {.name = provider}}}},
                  {});
  for (int step = 0; step < 5; ++step) QApplication::processEvents();
  const auto labels = card->findChildren<QLabel*>();
  const auto detail = std::ranges::find_if(labels, [&](const QLabel* label) {
    return label->text().startsWith(QString::fromStdString(provider));
  });
  ASSERT_NE(detail, labels.end());
  // No pointer moves during the test, so its arrival is sent by hand.
  QEnterEvent enter({}, {}, {});
  QApplication::sendEvent(*detail, &enter);
  // A tooltip is a window of its own but can still be a child in the tree of objects, where this
  // finds it. Exactly one has to be there.
  EXPECT_EQ(std::ranges::count(window->findChildren<QWidget*>(), Qt::ToolTip, &QWidget::windowType),
            1);
}

TEST_F(Drawings, TheProcessorsChartCanBeSeenInEveryTheme) {
  // The colours are taken from each variant directly, without changing the theme in use; two
  // themes in two brightnesses make four checks.
  for (const auto theme : {theme::Theme::Vayl, theme::Theme::Moru})
    for (const auto brightness : {theme::Brightness::Light, theme::Brightness::Dark}) {
      const auto& colors = theme::variant_of(theme, brightness).colors;
      EXPECT_GE(theme::contrast(chart_colors::cpu(colors), colors.bg.base), 4.5);
    }
}

TEST_F(Drawings, ATimelineOfGoodHealthHasNoSeams) {
  SessionBar bar;
  bar.resize(333, 10);
  // 37 entries on 333 pixels get 9 each, so a gap or a blended edge between two of them would
  // differ from the colour at 10. Ten pixels at either end are left out.
  bar.show_history(std::vector(37, Health::ok));
  QImage image = bar.grab().toImage();
  for (int x = 10; x < 323; ++x) EXPECT_EQ(image.pixel(x, 5), image.pixel(10, 5)) << x;
  std::vector<Health> halves(36, Health::ok);
  // 36 entries get 9.25 pixels each, so the health changes at 166.5; the pixels at 160 and 172 are
  // clear of that edge on either side.
  std::fill(halves.begin() + 18, halves.end(), Health::down);
  bar.show_history(halves);
  image = bar.grab().toImage();
  EXPECT_EQ(QColor(image.pixel(160, 5)), QColor(health_color(Health::ok)(theme::colors())));
  EXPECT_EQ(QColor(image.pixel(172, 5)), QColor(health_color(Health::down)(theme::colors())));
}

class FiguresTest : public gui_testing::GuiTest {
 protected:
  // The font sizes of the value and its unit.
  static std::vector<int> sizes(const Figures& figures) {
    // Relies on Figures having only texts as children, with the value made before its unit.
    std::vector<int> found;
    for (const QObject* child : figures.children())
      found.push_back(static_cast<const components::Text*>(child)->text_style().size);
    return found;
  }
};

TEST_F(FiguresTest, GetSmallerWhereThereIsNoRoom) {
  Figures figures(theme::heading24, {"megabits", theme::body14, 4});
  figures.resize(300, 32);
  figures.show_value("1234", true);
  EXPECT_EQ(sizes(figures), std::vector({24, 14}));
  figures.resize(80, 32);
  figures.show_value("1234", true);
  // The value has to shrink, and the texts have to end within the 80 pixels.
  EXPECT_LT(sizes(figures)[0], 24);
  EXPECT_LE(figures.childrenRect().right(), 80);
  // A short value gets the full size back, so a size that was once reduced doesn't stay.
  figures.show_value("7", false);
  EXPECT_EQ(sizes(figures)[0], 24);
}

}  // namespace
}  // namespace diagnostics_screen
