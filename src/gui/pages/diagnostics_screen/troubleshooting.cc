/*
 * Offers the troubleshooting tools and reports on their progress. A button opens a modal with the
 * tool list, whose actions copy or save the report or ask the keeper to collect. The keeper's
 * running() state then drives both the list's buttons and the banner, so neither tracks a run by
 * itself. The banner also follows the captive portal and offers the login test from there.
 * show_result() turns a finished collection into a toast.
 */
#include "diagnostics_screen/troubleshooting.h"

#include "async/spawn.h"
#include "components/banner.h"
#include "components/discard.h"
#include "components/flow.h"
#include "components/keep_focus.h"
#include "components/layout.h"
#include "components/modal.h"
#include "components/spinner.h"
#include "components/surface.h"
#include "components/text.h"
#include "components/toast.h"

namespace diagnostics_screen {

using namespace components;
using connection_quality::CollectionResult;
using connection_quality::TroubleshootingKeeper;
using connection_quality::VaylDiagOutcome;
using vayl_ipc::DiagnosticsCollection;

namespace {

using Collection = std::optional<DiagnosticsCollection>;

constexpr int least_wide = 420;  // for buttons beside the words

// ---- The list of tools ----

QWidget* make_tool(const QString& title, const QString& description, QWidget* extra,
                   const std::vector<Button*>& actions) {
  auto* words = column(
      {new Text(title, theme::bold14), Gap{4}, new Text(description, theme::body14_secondary)});
  if (extra) {
    words->addSpacing(4);
    words->addWidget(extra);
  }
  auto* buttons = row({});
  buttons->setSpacing(theme::spacing.space8);
  for (Button* action : actions) {
    action->setAccessibleDescription(title);  // "Start" alone does not say what
    buttons->addWidget(action, 0, Qt::AlignVCenter);
  }
  auto* parts = row({{words, 1}, buttons});
  auto* tool = new QWidget;
  tool->setLayout(parts);
  // Wide, the buttons stand beside the words, which take the spare width through their stretch of
  // 1. Narrow, they go below, held at the leading edge.
  arrange_by_width(tool, least_wide, [parts, buttons](bool is_wide) {
    parts->setDirection(is_wide ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
    parts->setSpacing(is_wide ? theme::spacing.space16 : theme::spacing.space8);
    parts->setAlignment(buttons, is_wide ? Qt::Alignment() : Qt::AlignLeading);
  });
  return tool;
}

// The modal's content. Its buttons close the modal before they act, and its run buttons mirror
// what the keeper is doing, also when the run was started elsewhere.
class ToolList : public QWidget {
 public:
  ToolList(TroubleshootingKeeper& keeper, const ReportActions& report) : keeper_(keeper) {
    const auto& t = texts::current();
    coverage_ = new Text({}, theme::body13.in(theme::secondary_text));
    // Stays hidden until show_coverage() has a time to tell, so the list can open without waiting
    // for it.
    coverage_->hide();
    collect_ = make_run_button(t.collect(), DiagnosticsCollection::Standard);
    login_test_ = make_run_button(t.start(), DiagnosticsCollection::CaptivePortal);
    setLayout(column(
        {make_tool(t.summaryPage(), t.readableReportPasteIntoTicketChat(), nullptr,
                   {make_button(t.copyReport(), report.copy),
                    make_button(t.diagnosticsPage_saveReport_button(), report.save)}),
         Gap{20},
         make_tool(t.fullDiagnostics(), t.logsAndSettingsZipDescription(), coverage_, {collect_}),
         Gap{20},
         make_tool(t.wiFiLoginTest(), t.onlyHotelAirportSignPageWont(), nullptr, {login_test_})}));
    // show() uses both run buttons, so the subscription comes after they are made.
    running_ = keeper.running().follow([this](const Collection& running) { show(running); });
    asking_ = async::spawn_local("reach of the logs", show_coverage());
  }

 private:
  Button* make_button(const QString& label, std::function<void()> act) {
    auto* button = new Button(label, ButtonVariant::Secondary, ButtonSize::Sm);
    // The action is moved into the handler, which owns it from then on. The modal is told to close
    // first, so that what the action shows is not covered by the list.
    on_click(button, [this, act = std::move(act)] {
      Modal::containing(this).close();
      act();
    });
    return button;
  }
  Button* make_run_button(const QString& label, DiagnosticsCollection kind) {
    // Captures the keeper and not this, because the action runs after the list's modal was told to
    // close.
    return make_button(label, [&keeper = keeper_, kind] { keeper.collect(kind); });
  }

  void show(const Collection& running) {
    const auto& t = texts::current();
    for (auto [button, kind] : {std::pair(collect_, DiagnosticsCollection::Standard),
                                std::pair(login_test_, DiagnosticsCollection::CaptivePortal)}) {
      // An empty optional equals no kind, so nothing loads when nothing runs. During a Standard
      // run collect_ shows as loading and login_test_ does not, yet both are disabled, since one
      // run blocks the other.
      button->set_loading(running == kind, t.running());
      button->setEnabled(!running);
    }
  }

  async::Task<> show_coverage() {
    // The coroutine suspends here while the list is already on screen. Without a known oldest time
    // the label just stays hidden.
    const auto oldest = co_await keeper_.oldest_log_time();
    if (!oldest) co_return;
    // The text is made from an age, not a time: if the oldest entry is from 09:00 and it is now
    // 12:00, it gets three hours.
    coverage_->setText(
        connection_quality::coverage_text(async::wall_now() - *oldest, texts::current()));
    coverage_->show();
  }

  TroubleshootingKeeper& keeper_;
  Text* coverage_;
  Button *collect_, *login_test_;
  // Members are destroyed in reverse order, so the task handle and the subscription go before the
  // pointers and the reference that their code uses.
  state::Following running_;
  async::TaskHandle<> asking_;
};

// ---- Banners ----

QWidget* make_progress_banner(const QString& title, const QString& text) {
  // The gap of 2 lowers the spinner a little towards the title's line, and the stretch keeps it at
  // the top when the text wraps.
  auto* content = new QWidget;
  content->setLayout(row(
      {column({Gap{2}, new Spinner(16), Stretch{}}),
       Gap{12},
       {column({new Text(title, theme::bold14), new Text(text, theme::body14_secondary)}), 1}}));
  return new Surface(nullptr, content);
}

}  // namespace

Button* make_tools_button(TroubleshootingKeeper& keeper, const ReportActions& report) {
  auto* button =
      new Button(texts::current().troubleshootingTools(), ButtonVariant::Secondary, ButtonSize::Sm);
  // The report's functions are copied, as the caller's reference may be gone by the time of a
  // click. The keeper is held by reference. A new list is made for each opening, so its coverage
  // is asked for afresh.
  on_click(button, [button, &keeper, report] {
    Modal::show(button, texts::current().troubleshootingTools(), new ToolList(keeper, report), {},
                {.width = 640});
  });
  return button;
}

TroubleshootingBanner::TroubleshootingBanner(TroubleshootingKeeper& keeper,
                                             const shell::CaptivePortalKeeper& captive_portal)
    : keeper_(keeper), captive_portal_(captive_portal) {
  auto* place = column({});
  place->setContentsMargins(0, theme::spacing.space16, 0, 0);
  setLayout(place);
  // Both sources lead to the same update, which reads the current states itself and ignores the
  // value it is handed.
  running_ = keeper.running().follow([this](auto&) { update_banner(); });
  portal_ = captive_portal.state().follow_changes([this](auto&) { update_banner(); });
}

void TroubleshootingBanner::update_banner() {
  // Made before the old banner goes, because the focus may be on that banner's button.
  const KeepFocus keep(this);
  discard(banner_);
  banner_ = make_banner();
  if (banner_) layout()->addWidget(banner_);
  order_in_place(this);
  if (parentWidget() || !banner_) setVisible(banner_);  // else it opens as a window
}

// Chooses one banner by priority: a collection under way hides the notice of a login page, so the
// test is not offered during a run. Returns null if there is nothing to tell.
QWidget* TroubleshootingBanner::make_banner() {
  const auto& t = texts::current();
  if (*keeper_.running() == DiagnosticsCollection::Standard)
    return make_progress_banner(t.collectingDiagnostics(), t.takesAboutMinuteYoullSeeWhere());
  // Standard was handled above, so a kind that gets here is described as the login test.
  if (*keeper_.running())
    return make_progress_banner(t.runningWiFiLoginTest(), t.wiFiBrieflyReconnectsWhenBack());
  if (captive_portal_.state()->portal_url.empty()) return nullptr;
  auto* test = new Button(t.runWiFiLoginTest2(), ButtonVariant::Secondary, ButtonSize::Sm);
  // Goes through a question instead of starting at once, because the test briefly interrupts the
  // Wi-Fi.
  on_click(test, [this] { ask_to_run_login_test(); });
  return new Banner(BannerVariant::Alert, t.wiFiLoginPageDetected(), t.signPageWontLoadRunWi(),
                    {test});
}

// Only the start button carries an action; cancelling has an empty one. The action captures the
// keeper and not this, so it does not depend on the banner still being there when the user
// answers.
void TroubleshootingBanner::ask_to_run_login_test() {
  const auto& t = texts::current();
  Modal::show_message(
      this, t.runWiFiLoginTest(), t.wiFiBrieflyReconnectsThenNetwork(),
      {{t.cancel(), ButtonVariant::Secondary, {}, true},
       {t.start(), ButtonVariant::Primary,
        [&keeper = keeper_] { keeper.collect(DiagnosticsCollection::CaptivePortal); }, true}});
}

void show_result(QWidget* context, const CollectionResult& result) {
  const auto& t = texts::current();
  switch (result.outcome) {
    case VaylDiagOutcome::saved: {
      ToastContent told{t.diagnosticsSavedTo(result.path), ToastVariant::Success};
      // The time is optional. Without it the toast tells only where the file was saved.
      if (result.oldest_log)
        told.description =
            connection_quality::coverage_text(async::wall_now() - *result.oldest_log, t);
      Toast::show(context, told);
      break;
    }
    case VaylDiagOutcome::failed:
      Toast::show(context, {t.couldntCollectDiagnostics(), ToastVariant::Error});
      break;
    case VaylDiagOutcome::already_running:
      Toast::show(context, {t.diagnosticsCollectionAlreadyRunning()});
      break;
  }
}

}  // namespace diagnostics_screen
