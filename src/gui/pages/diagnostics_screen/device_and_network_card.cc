#include <algorithm>

#include "components/flow.h"
#include "components/layout.h"
#include "components/link.h"
#include "diagnostics_screen/cards.h"

namespace diagnostics_screen {

using namespace components;
using connection_quality::DetailRow;

namespace {

constexpr int least_wide = 440;  // for a label and an IPv6 address beside each other

}  // namespace

// A label and a value that can be selected and copied; under each other where there is no room.
class DetailView : public QWidget {
 public:
  explicit DetailView(const DetailRow& shown)
      : dot_(shown.health ? new HealthDot : nullptr), value_(new Paragraph({}, {}, theme::body13)) {
    value_->setContentsMargins(0, 0, 0, 4);  // Qt puts the room of a line above its text
    auto* value = row({});
    if (dot_) {
      value_->setWordWrap(false);  // the dot stands right before it
      value->addWidget(dot_, 0, Qt::AlignVCenter);
      value->addSpacing(theme::spacing.space8);
    }
    value->addWidget(value_, dot_ ? 0 : 1);
    auto* label =
        (new Text(shown.label, theme::bold14))->align(Qt::AlignLeading | Qt::AlignVCenter);
    auto* parts = row({{label, 3}, {value, 7}});
    setLayout(parts);
    arrange_by_width(this, least_wide, [this, parts, value](bool is_wide) {
      parts->setDirection(is_wide ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
      parts->setSpacing(is_wide ? theme::spacing.space24 : theme::spacing.space2);
      value_->align_to_end(is_wide);
      value->setAlignment(is_wide && dot_ ? Qt::AlignTrailing : Qt::Alignment());
    });
  }

  void show_row(const DetailRow& shown) {
    if (dot_) dot_->show_health(*shown.health);
    if (shown_ == shown.value) return;  // what is selected stays so
    shown_ = shown.value;
    value_->set_content(shown.value);
  }

 private:
  HealthDot* dot_;
  Paragraph* value_;
  std::string shown_;
};

DeviceAndNetworkCard::DeviceAndNetworkCard() {
  auto* place = new QWidget;
  place->setLayout(column({}));
  setLayout(column(
      {new DiagnosticsSection(texts::current().diagnosticsPage_deviceNetwork_title(), {}, place)}));
  place_ = place;
}

void DeviceAndNetworkCard::show_rows(const std::vector<DetailRow>& rows) {
  const auto has_same_form = [](const DetailRow& a, const DetailRow& b) {
    return a.label == b.label && a.health.has_value() == b.health.has_value();
  };
  if (!list_ || !std::ranges::equal(rows, shown_, has_same_form)) make_list(rows);
  for (std::size_t i = 0; i < rows.size(); ++i) views_[i]->show_row(rows[i]);
  shown_ = rows;
}

void DeviceAndNetworkCard::make_list(const std::vector<DetailRow>& rows) {
  delete list_;
  views_.clear();
  std::vector<QWidget*> lines;
  for (const DetailRow& shown : rows) {
    views_.push_back(new DetailView(shown));
    lines.push_back(views_.back());
  }
  list_ = new SurfaceList(lines);
  place_->layout()->addWidget(list_);
}

}  // namespace diagnostics_screen
