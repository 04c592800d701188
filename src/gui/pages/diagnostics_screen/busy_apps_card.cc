/*
 * Shows which programs use the most processor time and memory, in two columns of rows with a name,
 * a bar and a percentage. A new reading is written into the rows that exist, and rows are added or
 * deleted just for the difference in number. The card stays hidden until there is a first reading.
 */
#include "components/flow.h"
#include "components/layout.h"
#include "components/tooltip.h"
#include "diagnostics_screen/cards.h"

namespace diagnostics_screen {

using namespace components;
using connection_quality::BusyApp;
using connection_quality::SystemLoadState;

namespace {

constexpr int least_wide = 640;
constexpr int name_share = 4;
constexpr int bar_share = 3;
constexpr int value_width = 52;
constexpr double least_bar = 0.02;  // so that every program has one

}  // namespace

class BusyAppsCard::Column : public QWidget {
 public:
  // `lines_` starts empty and is filled by add_row(). The stretch under it keeps the rows at the
  // top when the other column is taller.
  Column(const QString& title, theme::ColorOf color) : color_(color), lines_(column({})) {
    auto* heading = new Text(title, theme::bold13);
    setLayout(column({heading, Gap{theme::spacing.space8}, lines_, Stretch{}}));
  }

  void show_apps(const std::vector<BusyApp>& apps) {
    // Deleting the line also deletes its name, bar and value, which are its children, and takes it
    // out of the layout.
    for (; rows_.size() > apps.size(); rows_.pop_back()) delete rows_.back().line;
    while (rows_.size() < apps.size()) add_row();
    // Bars are relative to the largest program: 40 and 10 percent fill the whole bar and a
    // quarter. Starting at 1 avoids a division by zero and keeps the bars short when all programs
    // are nearly idle.
    double scale = 1;
    for (const BusyApp& app : apps) scale = std::max(scale, app.percent);
    for (std::size_t i = 0; i < apps.size(); ++i) {
      const auto& [name, percent] = apps[i];
      rows_[i].name->setText(QString::fromStdString(name));
      rows_[i].bar->show_share(std::max(percent / scale, least_bar));
      rows_[i].value->setText(
          connection_quality::percent(percent, texts::current(), percent < 10 ? 1 : 0));
    }
  }

 private:
  // Owns nothing: the line belongs to the column, and the other three to the line.
  struct Row {
    QWidget* line;
    Text* name;
    Bar* bar;
    Text* value;
  };

  void add_row() {
    Row made{new QWidget, (new Text({}, theme::body13))->limit_lines(1), new Bar(color_),
             (new Text({}, theme::bold13))->align(Qt::AlignTrailing | Qt::AlignVCenter)};
    show_whole_under_pointer(made.name);
    // With one width for all values, the bars end at the same place in every row.
    made.value->setFixedWidth(value_width);
    auto* cells = row({{made.name, name_share}, Gap{12}, {made.bar, bar_share}, made.value});
    cells->setContentsMargins(0, 4, 0, 4);
    // The bar's share counts, not what the name would like.
    made.name->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Minimum);
    made.bar->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    made.line->setLayout(cells);
    // `lines_` is already part of the column's layout, so this also makes the column the parent of
    // the line.
    lines_->addWidget(made.line);
    rows_.push_back(made);
  }

  theme::ColorOf color_;
  QBoxLayout* lines_;
  std::vector<Row> rows_;
};

BusyAppsCard::BusyAppsCard()
    : cpu_(new Column(texts::current().cpuLabel(), chart_colors::cpu)),
      memory_(new Column(texts::current().memory(), chart_colors::memory)) {
  const auto& t = texts::current();
  auto* columns = row({{cpu_, 1}, {memory_, 1}});
  auto* content = new QWidget;
  content->setLayout(columns);
  card_ = new Surface(nullptr, content);
  section_ = new DiagnosticsSection(t.busiestApps(), t.waitingFirstReading(), card_);
  setLayout(column({section_}));
  arrange_by_width(card_, least_wide, [columns](bool is_wide) {
    columns->setDirection(is_wide ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
    columns->setSpacing(is_wide ? 24 : 16);
  });
  // Until show_load() has a reading, the section shows just its heading and the text about
  // waiting.
  card_->hide();
}

// Without a reading it leaves everything as it is. The card is shown last, when both columns are
// filled.
void BusyAppsCard::show_load(const SystemLoadState& state) {
  const auto* newest = state.newest();
  if (!newest) return;
  section_->set_description(texts::current().cpuAndMemory(
      newest->cpu_count, connection_quality::rounded(newest->memory_total_gb, 0)));
  cpu_->show_apps(newest->cpu_by_app);
  memory_->show_apps(newest->memory_by_app);
  card_->show();
}

}  // namespace diagnostics_screen
