/*
 * Shows the connection's status line, its tunnel, and a timeline with a verdict on its health. The
 * data comes by two separate calls: show_status() tells whether there is a connection, and
 * show_connection() brings the history and the ticks. Both store their part and end in
 * show_verdict(), which combines the two, so they may come in either order.
 */
#include "components/flow.h"
#include "components/layout.h"
#include "diagnostics_screen/cards.h"

namespace diagnostics_screen {

using namespace components;
using connection_quality::DiagnosticsState;

SummaryCard::SummaryCard()
    : title_(new Text({}, theme::bold16)),
      subtitle_(new Text({}, theme::body14_secondary)),
      since_(new Text({}, theme::body14_secondary)),
      verdict_(new Text({}, theme::bold13)),
      bar_(new SessionBar),
      timeline_(new QWidget) {
  auto* words = new WrapRow(8, 8, WrapRow::Lines::spread);
  words->addWidget(since_);
  words->addWidget(verdict_);
  auto* lines = column({Gap{theme::spacing.space16}, bar_, Gap{theme::spacing.space8}, words});
  timeline_->setLayout(lines);
  auto* content = new QWidget;
  content->setLayout(column({title_, subtitle_, timeline_}));
  setLayout(column({new Surface(nullptr, content)}));
}

void SummaryCard::show_status(const QString& line, bool is_connected) {
  title_->setText(line);
  is_connected_ = is_connected;
  show_verdict();
}

void SummaryCard::show_connection(const DiagnosticsState& state) {
  const auto& t = texts::current();
  const QString tunnel = connection_quality::tunnel_line(state, t);
  subtitle_->setText(tunnel);
  subtitle_->setVisible(!tunnel.isEmpty());
  bar_->show_history(state.health_history);
  since_->setText(t.since(t.format_time_of_day(state.started_at)));
  // Kept even while disconnected, so that a later show_status() can bring the verdict back without
  // new ticks.
  health_ = overall_health(state.ticks);
  show_verdict();
}

// Shows no verdict without a connection, since the history is that of an earlier one.
void SummaryCard::show_verdict() {
  const auto& t = texts::current();
  const auto health = is_connected_ ? health_ : std::nullopt;
  const QString verdict = connection_quality::verdict(health, t);
  verdict_->setText(verdict);
  // Without a health value the style still needs a colour, and info serves as the fallback.
  verdict_->set_text_style(theme::bold13.in(health_color(health.value_or(Health::info))));
  const QString name = t.diagnosticsPage_timeline_name();
  // The bar's verdict is also put in words for screen readers, as name, colon, verdict. An empty
  // verdict leaves the bare name, without a dangling colon.
  bar_->setAccessibleName(verdict.isEmpty() ? name : name + ": " + verdict);
}

void SummaryCard::show_timeline(bool shown) { timeline_->setVisible(shown); }

}  // namespace diagnostics_screen
