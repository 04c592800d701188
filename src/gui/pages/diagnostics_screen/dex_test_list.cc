/*
 * Keeps one row for each test and fills it anew as results come in. show_tests makes new rows only
 * if the ids of the tests or their order have changed, then finds the slowest request and gives
 * its time to each row as the scale, so that the bars can be compared. A row builds its result and
 * details again only when its test or the scale differs from what it shows. The result moves
 * between two places in the header depending on the width, while the details have a fixed place
 * below the header.
 */
#include "diagnostics_screen/dex_test_list.h"

#include <algorithm>

#include "components/disclosure.h"
#include "components/divider.h"
#include "components/flow.h"
#include "components/keep_focus.h"
#include "components/layout.h"
#include "components/surface.h"
#include "components/text.h"
#include "components/tooltip.h"
#include "connection_quality/summary.h"
#include "diagnostics_screen/charts.h"
#include "diagnostics_screen/dex_details.h"

namespace diagnostics_screen {

using namespace components;
using connection_quality::DexTest;

namespace {

// Compared with the width of the header, which is without the margins of the row.
constexpr int least_wide = 400;
constexpr int latency_width = 64;
constexpr int indentation = 20;
// In a wide row the titles get 5 of 11 parts of the shared room and the result gets 6.
constexpr int title_share = 5, result_share = 6;

Health health_of(const DexTest& test) {
  // Asked first, so that a test that has not run yet is neutral and not failing or healthy.
  if (!test.has_result()) return Health::info;
  return test.is_failing() ? Health::down : Health::ok;
}

QWidget* make_result(const DexTest& test, double longest_ms) {
  const auto& t = texts::current();
  if (const auto* trace = test.trace()) return make_trace_summary(*trace);
  const auto* http = test.http();
  if (!http) return new Text(t.noResultYet(), theme::body14_secondary);
  // A failing request shows why it failed and not where its time went; its stages can still be
  // read in the legend when the row is open.
  if (http->timing && !test.is_failing()) return make_timing_bar(*http->timing, longest_ms);
  const connection_quality::Text why = http->error         ? connection_quality::Text(*http->error)
                                       : http->status_code ? t.httpStatus(*http->status_code)
                                                           : connection_quality::no_value;
  return (new Text(why, theme::body14.in(health_color(Health::down))))->limit_lines(3);
}

// Null means that there is nothing to open, which includes a trace without hops.
QWidget* make_details(const DexTest& test) {
  if (const auto* http = test.http(); http && http->timing)
    return make_timing_legend(*http->timing);
  if (const auto* trace = test.trace(); trace && !trace->hops.empty())
    return make_hop_list(trace->hops);
  return nullptr;
}

Divider* make_divider() {
  auto* divider = new Divider([](auto& colors) { return colors.border.base; });
  divider->setFixedHeight(1);
  return divider;
}

}  // namespace

class DexTestList::Row : public QWidget {
 public:
  explicit Row(bool has_divider)
      : dot_(new HealthDot),
        name_((new Text({}, theme::body14))->limit_lines(1)),
        subtitle_((new Text({}, theme::body12.in(theme::secondary_text)))->limit_lines(1)),
        latency_((new Text({}, theme::body14))->align(Qt::AlignTrailing | Qt::AlignVCenter)),
        result_place_(new QWidget),
        beside_(row({})),
        below_(row({Gap{indentation}})),
        details_(row({})),
        details_place_(new QWidget) {
    for (Text* text : {name_, subtitle_}) show_whole_under_pointer(text);
    latency_->setFixedWidth(latency_width);
    // The result goes between the two stretches, which keep it in the middle of the height.
    result_place_->setLayout(column({Stretch{}, Stretch{}}));
    // Like the titles, the result claims no width of its own, so the shares decide and a long text
    // can't push the columns of one row out of line with the others.
    result_place_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    auto* titles = new QWidget;
    titles->setLayout(column({name_, subtitle_}));
    titles->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    auto* line =
        row({dot_, Gap{12}, {titles, title_share}, Gap{12}, {beside_, 0}, Gap{12}, latency_});
    line->setAlignment(dot_, Qt::AlignVCenter);
    first_line_ = line;
    // Both places of the result are inside the header; details_place_ stands below it, outside.
    header_ = new Disclosure({}, column({line, below_}));
    details_place_->setLayout(
        column({Gap{theme::spacing.space12}, row({Gap{indentation}, {details_, 1}})}));

    auto* content = new QWidget;
    auto* lines = column({header_, details_place_});
    lines->setContentsMargins(16, 12, 16, 12);
    content->setLayout(lines);
    auto* all = column({});
    if (has_divider) all->addWidget(make_divider());
    all->addWidget(content);
    setLayout(all);
    arrange_by_width(header_, least_wide, [this](bool is_wide) { arrange(is_wide); });
  }

  void show_test(const DexTest& test, double longest_ms, timing::WallTime now) {
    const auto& t = texts::current();
    // The subtitle depends on the current time, so it is renewed even when the test is the same.
    subtitle_->setText(test.subtitle(now, t));
    // Leaves the widgets as they are when nothing has changed. A new row has a scale of 0 and
    // show_tests passes at least 1, so the first call goes on even for a test that equals an empty
    // one.
    if (test == shown_ && longest_ms == longest_ms_) return;
    shown_ = test;
    longest_ms_ = longest_ms;
    const QString name = test.name_or_unknown(t);
    const QString latency = connection_quality::milliseconds(test.latency_ms(), t);
    name_->setText(name);
    latency_->setText(latency);
    dot_->show_health(health_of(test));
    dot_->setAccessibleName(connection_quality::health_name(health_of(test), t));
    header_->setAccessibleName(name + ", " + latency);

    delete std::exchange(result_, make_result(test, longest_ms));
    // A deleted widget leaves its layout, so index 1 is again the place between the stretches.
    static_cast<QBoxLayout*>(result_place_->layout())->insertWidget(1, result_);
    // The header lets go of the details before the old ones are deleted, and takes them back only
    // if there are new ones.
    header_->set_details(nullptr);
    delete std::exchange(shown_details_, make_details(test));
    if (shown_details_) {
      details_->addWidget(shown_details_);
      header_->set_details(details_place_);
    } else {
      details_place_->hide();
    }
  }

  // Known only after the first show_test, so new rows have to be filled before the next comparison
  // of ids.
  const std::string& id() const { return shown_.test_id; }

 private:
  void arrange(bool is_wide) {
    // Removing a widget from a layout that doesn't hold it does nothing, so either place may be
    // the current one.
    beside_->removeWidget(result_place_);
    below_->removeWidget(result_place_);
    (is_wide ? beside_ : below_)->addWidget(result_place_);
    // In a narrow row the empty place beside the titles gives up its share to them; in a wide one
    // the empty place below loses its margin.
    first_line_->setStretchFactor(beside_, is_wide ? result_share : 0);
    below_->setContentsMargins(0, is_wide ? 0 : theme::spacing.space6, 0, 0);
  }

  DexTest shown_;
  double longest_ms_ = 0;
  HealthDot* dot_;
  Text *name_, *subtitle_, *latency_;
  QWidget* result_place_;
  QBoxLayout *beside_, *below_;  // the two places of the result
  QBoxLayout* details_;
  QWidget* details_place_;
  QBoxLayout* first_line_ = nullptr;
  Disclosure* header_ = nullptr;
  QWidget* result_ = nullptr;
  QWidget* shown_details_ = nullptr;
};

DexTestList::DexTestList() : rows_place_(new QWidget) {
  rows_place_->setLayout(column({}));
  auto* card = new Surface(nullptr, rows_place_);
  // Just a pixel, since the content of a row has its own margins while the dividers run from side
  // to side.
  card->set_padding({1, 1, 1, 1});
  setLayout(column({card}));
}

void DexTestList::show_tests(const std::vector<DexTest>& tests, timing::WallTime now) {
  const auto is_row_of = [](const Row* row, const DexTest& test) {
    return row->id() == test.test_id;
  };
  // Has to be made before rows are deleted, as one of them may have the keyboard; it lives until
  // the function returns.
  const KeepFocus keep(this);
  // Compares number, ids and order: going from 1, 2 to 2, 1 builds all rows anew, while new
  // results of the same tests build none.
  if (!std::ranges::equal(rows_, tests, is_row_of)) {
    for (Row* row : rows_) delete row;
    rows_.clear();
    for (std::size_t i = 0; i < tests.size(); ++i)
      rows_place_->layout()->addWidget(rows_.emplace_back(new Row(i > 0)));
  }
  // At least 1, as the bars divide by it. With totals of 120 and 480 ms the first bar fills a
  // quarter of its width.
  double longest = 1;
  for (const DexTest& test : tests) {
    if (const auto* http = test.http(); http && http->timing)
      longest = std::max(longest, static_cast<double>(http->timing->total()));
  }
  for (std::size_t i = 0; i < tests.size(); ++i) rows_[i]->show_test(tests[i], longest, now);
  order_in_place(this);  // a row takes the keyboard once it has a result
}

}  // namespace diagnostics_screen
