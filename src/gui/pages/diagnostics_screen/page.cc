/*
 * Builds the diagnostics page and keeps it up to date while it is open. DiagnosticsPage itself
 * stays, but its Content, which holds the measurements and the cards, is made when the page is
 * shown, paused when it is hidden with its window and discarded when the user leaves it. Content
 * follows the app's state and its own Diagnostics, and a change runs the show functions that read
 * that state. These take nothing from the change itself but read the current states, so they can
 * run in any combination. The report is put together from the same states.
 */
#include "diagnostics_screen/page.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QScrollArea>
#include <QScrollBar>

#include "components/discard.h"
#include "components/flow.h"
#include "components/layout.h"
#include "components/toast.h"
#include "connection_quality/report.h"
#include "connection_quality/saved_files.h"
#include "diagnostics_screen/cards.h"
#include "diagnostics_screen/dex_test_list.h"
#include "diagnostics_screen/speed_test_card.h"
#include "diagnostics_screen/troubleshooting.h"

namespace diagnostics_screen {

using namespace components;
using vayl_ipc::OperationMode;

namespace {

constexpr int gap = theme::spacing.space24;
constexpr int narrow_margin = 16, wide_margin = 32;

}  // namespace

class DiagnosticsPage::Content : public QWidget {
 public:
  explicit Content(app_state::AppState& app);

  void start() { diagnostics_.start(); }
  void pause() { diagnostics_.pause(); }

  // The page's height follows from its width. Qt would want the height that its least width needs.
  QSize minimumSizeHint() const override { return {QWidget::minimumSizeHint().width(), 0}; }

 protected:
  void resizeEvent(QResizeEvent*) override {
    // A width of 499 gets side margins of 16, and 500 gets 32.
    const int side = width() < 500 ? narrow_margin : wide_margin;
    layout()->setContentsMargins(side, gap, side, gap);
  }

 private:
  std::optional<OperationMode> mode() const { return app_.settings.state()->operation_mode(); }
  // A tunnel is assumed while the mode is not known.
  bool uses_tunnel() const { return !mode() || repositories::uses_tunnel(*mode()); }
  bool is_gatefold() const;
  std::optional<bool> has_captive_portal() const;

  void show_status();
  void show_connection();
  void show_load();
  void show_path();
  void show_tests();
  void show_speed_test();

  std::string report() const;
  void copy_report();
  async::Task<> save_report();

  app_state::AppState& app_;
  connection_quality::Diagnostics diagnostics_;

  // The cards are made without a parent. setLayout() in the constructor hands them to this widget,
  // which owns them from then on.
  SummaryCard* summary_ = new SummaryCard;
  MetricTiles* tiles_ = new MetricTiles;
  PathCard* path_ = new PathCard;
  DexTestList* tests_ = new DexTestList;
  // This one and the next need texts or a callback, so the constructor makes them.
  DiagnosticsSection* tests_section_;
  SpeedTestCard* speed_test_;
  BusyAppsCard* busy_apps_ = new BusyAppsCard;
  DeviceAndNetworkCard* details_ = new DeviceAndNetworkCard;

  // Declared after diagnostics_ and so destroyed before it, while the states that are followed
  // there still exist.
  std::vector<state::Following> followings_;
  // The latest save; starting another one replaces the handle.
  async::TaskHandle<> saving_;
};

DiagnosticsPage::Content::Content(app_state::AppState& app)
    : app_(app), diagnostics_(app.manager.calls(), app.frequent_stats, app.speed_test) {
  const auto& t = texts::current();
  auto* tools = make_tools_button(
      app.troubleshooting,
      {.copy = [this] { copy_report(); },
       .save = [this] { saving_ = async::spawn_local("saving the report", save_report()); }});
  speed_test_ = new SpeedTestCard([this] { diagnostics_.speed_test.run(); });
  tests_section_ =
      new DiagnosticsSection(t.digitalExperienceTests(), t.testsAdministratorRunsDevice(), tests_);
  auto* header = new WrapRow(12, 12, WrapRow::Lines::spread);
  header->addWidget(new Text(t.navigation_diagnostics_label(), theme::heading24));
  header->addWidget(tools);
  auto* page = column(
      {header, new TroubleshootingBanner(app.troubleshooting, app.captive_portal), Gap{16},
       summary_, Gap{16}, tiles_, Gap{gap},
       new DiagnosticsSection(t.connectionPath(), t.whereTimeSpentBetweenDeviceApps(), path_)});
  for (QWidget* card :
       std::initializer_list<QWidget*>{tests_section_, speed_test_, busy_apps_, details_}) {
    card->setContentsMargins(0, gap, 0, 0);  // so that one that is hidden leaves no gap
    page->addWidget(card);
  }
  page->addStretch(1);
  setLayout(page);

  // Runs the given show functions, in the order given, for a change of the state. They use the
  // cards, so all of these must exist before the first call of follow().
  const auto follow = [this](const auto& state, auto... show) {
    followings_.push_back(state.follow([this, show...](auto&) {
      (std::invoke(show, this), ...);
      if (isVisible()) finish_layouts();
    }));
  };
  // show_connection() is listed for the tunnel, the status and the captive portal because
  // has_captive_portal() reads all three.
  follow(app.tunnel.state(), &Content::show_status, &Content::show_speed_test,
         &Content::show_connection);
  follow(app.status.state(), &Content::show_status, &Content::show_speed_test,
         &Content::show_connection);
  follow(app.trouble.state(), &Content::show_status);
  // The operation mode bears on the timeline, on the path and on whether the speed test has a
  // tunnel to measure.
  follow(app.settings.state(), &Content::show_status, &Content::show_path,
         &Content::show_speed_test);
  follow(app.captive_portal.state(), &Content::show_connection);
  follow(diagnostics_.connection.state(), &Content::show_connection);
  follow(diagnostics_.dex.state(), &Content::show_tests, &Content::show_path);
  follow(diagnostics_.speed_test.state(), &Content::show_speed_test);
  // The device rows and the path read the load as well, so show_connection() has to run too. It
  // calls show_path() and show_tests() itself.
  follow(diagnostics_.load.state(), &Content::show_load, &Content::show_connection);
}

// False while the settings are not known, which keeps the speed test hidden until then.
bool DiagnosticsPage::Content::is_gatefold() const {
  const auto& settings = app_.settings.state()->settings;
  return settings && settings->is_gatefold();
}

// Unknown while the daemon does not tell.
std::optional<bool> DiagnosticsPage::Content::has_captive_portal() const {
  const auto& status = *app_.status.state();
  if (status.daemon_connection_problem) return std::nullopt;
  const auto* unable = std::get_if<daemon_status::Unable>(&*app_.tunnel.state());
  // One sign is enough: a portal address, a status that wants a login, or a tunnel that is unable
  // to connect because the portal timed out.
  return !app_.captive_portal.state()->portal_url.empty() || status.wants_network_login ||
         (unable && std::holds_alternative<daemon_status::CaptivePortalTimedOut>(unable->reason));
}

void DiagnosticsPage::Content::show_status() {
  const auto& tunnel = *app_.tunnel.state();
  const auto& status = *app_.status.state();
  summary_->show_status(
      connection_quality::status_line(tunnel, status, *app_.trouble.state(), texts::current()),
      status.is_connected(tunnel));
  summary_->show_timeline(uses_tunnel());
}

void DiagnosticsPage::Content::show_connection() {
  const auto& connection = *diagnostics_.connection.state();
  summary_->show_connection(connection);
  tiles_->show_connection(connection);
  details_->show_rows(device_and_network(connection, diagnostics_.load.state()->newest(),
                                         has_captive_portal(), texts::current()));
  show_path();
  show_tests();  // for how long ago they ran
}

void DiagnosticsPage::Content::show_load() {
  tiles_->show_load(*diagnostics_.load.state());
  busy_apps_->show_load(*diagnostics_.load.state());
}

void DiagnosticsPage::Content::show_path() {
  // Reads the connection, the load, the tests and the mode together, so a change of any of them
  // has to lead here, directly or through show_connection().
  path_->show_path(connection_quality::connection_path({*diagnostics_.connection.state(),
                                                        diagnostics_.load.state()->samples,
                                                        *diagnostics_.dex.state(), mode()}),
                   async::wall_now());
}

void DiagnosticsPage::Content::show_tests() {
  const auto& tests = *diagnostics_.dex.state();
  tests_->show_tests(tests, async::wall_now());
  // Hides the heading and its description along with the empty list.
  tests_section_->setVisible(!tests.empty());
}

// Consumers have none.
void DiagnosticsPage::Content::show_speed_test() {
  // An unknown mode counts as using a tunnel and differs from VaylProxy, so the card is then told
  // connected or disconnected, not none.
  const bool has_tunnel = uses_tunnel() && mode() != OperationMode::VaylProxy;
  const auto tunnel = !has_tunnel ? SpeedTestTunnel::none
                      : app_.status.state()->is_connected(*app_.tunnel.state())
                          ? SpeedTestTunnel::connected
                          : SpeedTestTunnel::disconnected;
  speed_test_->show_test(*diagnostics_.speed_test.state(), tunnel);
  speed_test_->setVisible(is_gatefold());
}

// ---- The report ----

std::string DiagnosticsPage::Content::report() const {
  // Put together anew for each call, so a copy and a later save can differ.
  return connection_quality::connection_report(
      {diagnostics_, *app_.tunnel.state(), *app_.status.state(), *app_.trouble.state(), mode()},
      async::wall_now());
}

void DiagnosticsPage::Content::copy_report() {
  QGuiApplication::clipboard()->setText(QString::fromStdString(report()));
  Toast::show(this, {texts::current().reportCopiedClipboard(), ToastVariant::Success});
}

async::Task<> DiagnosticsPage::Content::save_report() {
  // The report is complete before the wait begins, so changes during the save do not get into the
  // file.
  const auto path = co_await connection_quality::save_report(report());
  // Fetched after the wait, so that no reference to the texts is held across it.
  const auto& t = texts::current();
  if (path) {
    Toast::show(this, {t.diagnosticsPage_reportSaved_toast(*path), ToastVariant::Success});
  } else {
    Toast::show(this, {t.diagnosticsPage_reportSaveFailed_toast(), ToastVariant::Error});
  }
}

// ---- Opened and left ----

DiagnosticsPage::DiagnosticsPage(app_state::AppState& app) : app_(app) {
  // Stays empty until showEvent() adds the scroll area.
  setLayout(column({}));
  // Both followings last as long as the page, so they also run while it is closed. That is why
  // content_ is checked before scroll_ is used, and why a result is shown on the page and not on
  // Content.
  running_ = app.troubleshooting.running().follow_changes([this](const auto& collection) {
    if (collection && content_) scroll_->verticalScrollBar()->setValue(0);  // where it is told
  });
  collections_ = app.troubleshooting.results().follow(
      [this](const connection_quality::CollectionResult& result) { show_result(this, result); });
}

void DiagnosticsPage::showEvent(QShowEvent*) {
  // The event also comes when the window is shown again. The content still exists then, and only
  // start() is needed.
  if (!content_) {
    content_ = new Content(app_);
    scroll_ = new QScrollArea;
    scroll_->setFrameShape(QFrame::NoFrame);
    // The content takes the width of the area and its height follows from that, so only vertical
    // scrolling is needed.
    scroll_->setWidgetResizable(true);
    scroll_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    scroll_->setFocusPolicy(Qt::NoFocus);
    // The area owns the content from here on, so the two go together in hideEvent().
    scroll_->setWidget(content_);
    layout()->addWidget(scroll_);
    // Qt shows a widget added to the layout of a visible parent only later, from the event loop.
    // It is shown at once here, before the layouts are finished.
    scroll_->show();
    finish_layouts();
  }
  content_->start();
}

// The page itself is hidden when the user leaves it, and not when the window is.
void DiagnosticsPage::hideEvent(QHideEvent*) {
  if (!content_) return;
  // Comes before the check below, so that measuring also pauses when only the window is hidden.
  content_->pause();
  if (!isHidden()) return;
  discard(scroll_);
  // content_ alone tells whether the two exist. scroll_ keeps its old address, so it may be used
  // only after a check of content_.
  content_ = nullptr;
}

}  // namespace diagnostics_screen
