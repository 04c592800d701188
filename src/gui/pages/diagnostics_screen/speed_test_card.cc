/*
 * Turns the state of a speed test into one card: an explanation, a button that starts the test,
 * and a body. show_test() is the single entry for updates and can be called repeatedly. The body
 * is either the live view, the comparison of results, or nothing, so at most one of live_ and
 * comparison_ is set after a call.
 */
#include "diagnostics_screen/speed_test_card.h"

#include "components/layout.h"
#include "diagnostics_screen/speed_test_views.h"
#include "texts/localizations.h"

namespace diagnostics_screen {

using namespace components;
using namespace connection_quality;

namespace {

// Picks the text by phase first, and looks at the results only if the test neither runs nor has
// failed. With only an outside result, the tunnel tells why the inside one is absent.
QString explanation(const SpeedTestState& state, SpeedTestTunnel tunnel) {
  const auto& t = texts::current();
  if (state.phase == SpeedTestPhase::running) {
    if (tunnel == SpeedTestTunnel::connected) return t.diagnosticsPage_speedTest_measuringBoth();
    return tunnel == SpeedTestTunnel::none
               ? t.diagnosticsPage_speedTest_measuringNetworkOnly()
               : t.diagnosticsPage_speedTest_measuringConnectToCompare();
  }
  if (state.phase == SpeedTestPhase::failed) {
    if (state.failure && std::holds_alternative<SpeedTestUnreachable>(*state.failure))
      return t.diagnosticsPage_speedTest_failedServiceUnreachable();
    if (state.failure && std::holds_alternative<SpeedTestTimedOut>(*state.failure))
      return t.diagnosticsPage_speedTest_failedTimeout();
    return t.diagnosticsPage_speedTest_failedSeeReport();
  }
  if (state.outside_tunnel && state.inside_tunnel) return t.measuresNetworkOwnThroughClientSo();
  if (state.inside_tunnel) return t.diagnosticsPage_speedTest_unreachableWithoutClient();
  if (state.outside_tunnel) {
    switch (tunnel) {
      case SpeedTestTunnel::disconnected:
        return t.diagnosticsPage_speedTest_clientNotConnected();
      case SpeedTestTunnel::none:
        return t.diagnosticsPage_speedTest_modeBypassesClient();
      case SpeedTestTunnel::connected:
        // Being connected does not explain the gap, so this case leaves the switch for the text
        // about an unreachable path.
        break;
    }
    return t.diagnosticsPage_speedTest_unreachableThroughClient();
  }
  // Neither path has a result here. After a finished test that means both were unreachable; in the
  // remaining case the general explanation is shown.
  return state.phase == SpeedTestPhase::done ? t.diagnosticsPage_speedTest_unreachableBoth()
                                             : t.measuresNetworkOwnThroughClientSo();
}

}  // namespace

SpeedTestCard::SpeedTestCard(std::function<void()> run)
    : button_(
          new Button(texts::current().diagnosticsPage_speedTest_run(), ButtonVariant::Secondary)),
      place_(new QWidget) {
  on_click(button_, std::move(run));
  place_->setLayout(column({}));
  card_ = new Surface(nullptr, place_);
  section_ = new DiagnosticsSection(texts::current().diagnosticsPage_speedTest_title(), {}, card_,
                                    button_);
  setLayout(column({section_}));
}

void SpeedTestCard::show_test(const SpeedTestState& state, SpeedTestTunnel tunnel) {
  const auto& t = texts::current();
  const bool is_running = state.phase == SpeedTestPhase::running;
  section_->set_description(explanation(state, tunnel));
  button_->setText(state.outside_tunnel && !is_running ? t.diagnosticsPage_speedTest_runAgain()
                                                       : t.diagnosticsPage_speedTest_run());
  button_->set_loading(is_running, t.diagnosticsPage_speedTest_testing());

  if (is_running) {
    // Deleting a widget also takes it out of its layout. The exchange clears the member, so later
    // checks see no stale pointer.
    delete std::exchange(comparison_, nullptr);
    if (!live_) place_->layout()->addWidget(live_ = new LiveTest);
    live_->show_test(state);
  } else {
    delete std::exchange(live_, nullptr);
    // The same state again keeps the existing comparison. After a run comparison_ is null, so it
    // is built anew even if the result equals compared_.
    if (!comparison_ || state != compared_) {
      delete std::exchange(comparison_, nullptr);
      if (state.has_result()) place_->layout()->addWidget(comparison_ = make_comparison(state));
      compared_ = state;
    }
  }
  // Without a body the empty surface would still show, so it is hidden.
  card_->setVisible(live_ || comparison_);
}

}  // namespace diagnostics_screen
