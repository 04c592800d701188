/*
 * Draws the way from the device to the apps as a chain of stations with connectors between them,
 * side by side where there is room and one below the other elsewhere. show_path() adapts the
 * number of nodes and connectors to the path, keeps those it can and then fills them in. arrange()
 * sets the direction, both when the width calls for it and when nodes have been added. After each
 * show_path() there is one connector fewer than there are nodes, or none of either.
 */
#include <QPainter>

#include "artwork/icon.h"
#include "components/flow.h"
#include "components/layout.h"
#include "components/tooltip.h"
#include "diagnostics_screen/cards.h"
#include "theme/current.h"

namespace diagnostics_screen {

using namespace components;
using artwork::Icon;
using connection_quality::PathNode;

namespace {

// The connectors use it too, to meet the badges in the middle.
constexpr int badge_side = 40;
constexpr int connector_thickness = 2;
constexpr int least_wide = 640;
constexpr double connector_opacity = 0.6;

// A visitor for std::visit, with one overload for each kind of station, so a new kind needs one
// here before the code compiles.
struct IconOf {
  Icon operator()(const connection_quality::DevicePathNode&) const { return Icon::LaptopOutline; }
  Icon operator()(const connection_quality::LocalNetworkPathNode& node) const {
    if (node.interface && std::holds_alternative<machine::Ethernet>(*node.interface))
      return Icon::EthernetOutline;
    if (node.interface && std::holds_alternative<machine::Cellular>(*node.interface))
      return Icon::CellularOutline;
    // Also the choice when the interface is not known.
    return Icon::WifiOutline;
  }
  Icon operator()(const connection_quality::ProviderPathNode&) const { return Icon::RouterOutline; }
  Icon operator()(const connection_quality::QuorvanePathNode&) const { return Icon::CloudOutline; }
  Icon operator()(const connection_quality::AppsPathNode&) const { return Icon::AppsOutline; }
};

// The sign of a station, in the colours of its health.
class Badge : public Picture {
 public:
  Badge() { setFixedSize(badge_side, badge_side); }
  void show_station(Icon icon, Health health) {
    icon_ = icon;
    health_ = health;
    update();
  }

 private:
  void paintEvent(QPaintEvent*) override {
    const auto& colors = theme::colors();
    const theme::Color color = health_color(health_)(colors);
    QPainter painter(this);
    // A radius of half the side makes the badge a circle.
    paint_box(painter, rect(),
              {.fill = health_background(health_)(colors),
               .border = color.with_alpha(0.5),
               .radius = badge_side / 2.0});
    QRectF icon(0, 0, artwork::icon_base, artwork::icon_base);
    icon.moveCenter(QRectF(rect()).center());
    artwork::paint(painter, icon_, icon, color);
  }
  Icon icon_ = Icon::LaptopOutline;
  Health health_ = Health::info;
};

}  // namespace

class PathCard::Node : public QWidget {
 public:
  Node()
      : badge_(new Badge),
        title_(new Text({}, theme::bold13)),
        value_(new Text({}, theme::bold16)),
        detail_((new Text({}, theme::body12.in(theme::secondary_text)))->limit_lines(4)),
        line_(row({column({badge_, Stretch{}}),
                   Gap{12},
                   {column({title_, value_, detail_, Stretch{}}), 1}})) {
    // Details beyond 4 lines are cut, so the whole of them is offered here.
    show_whole_under_pointer(detail_);
    setLayout(line_);
  }

  // Puts the badge above the words, all centred, in the wide form, and before them in the narrow
  // one.
  void arrange(bool is_wide) {
    line_->setDirection(is_wide ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight);
    // Item 0 has to be the column with the badge. An empty alignment lets it fill its place again.
    line_->itemAt(0)->setAlignment(is_wide ? Qt::AlignHCenter : Qt::Alignment());
    const Qt::Alignment side = is_wide ? Qt::AlignHCenter : Qt::AlignLeading;
    for (Text* text : {title_, value_, detail_}) text->align(side | Qt::AlignTop);
  }

  void show_node(const PathNode& node, timing::WallTime now) {
    const auto& t = texts::current();
    const auto words = describe_node(node, now, t);
    badge_->show_station(std::visit(IconOf(), node.station), node.health);
    // The badge shows the health by its colours, so it is put into words for assistive technology.
    badge_->setAccessibleName(connection_quality::health_name(node.health, t));
    title_->setText(words.title);
    value_->setText(words.value);
    value_->set_text_style(theme::bold16.in(health_color(node.health)));
    detail_->setText(words.detail);
  }

 private:
  Badge* badge_;
  Text *title_, *value_, *detail_;
  QBoxLayout* line_;
};

// Runs from badge to badge. Its colour is that of the station after it.
class PathCard::Connector : public QWidget {
 public:
  void arrange(bool is_wide) {
    // Across its direction the connector measures as much as a badge, so that its line can run
    // through the middle of both neighbours.
    is_wide_ = is_wide;
    if (is_wide) {
      setFixedSize(20, badge_side);
    } else {
      setFixedSize(badge_side, 16);
    }
  }
  void show_health(Health health) {
    // show_path() calls this on every update, so it repaints only if the health has changed.
    if (std::exchange(health_, health) != health) update();
  }

 private:
  void paintEvent(QPaintEvent*) override {
    const auto& colors = theme::colors();
    const theme::Color color = health_ == Health::info
                                   ? colors.border.base
                                   : health_color(health_)(colors).with_alpha(connector_opacity);
    // (40 - 2) / 2 = 19 on either side puts the line of 2 in the middle of the 40.
    constexpr int before = (badge_side - connector_thickness) / 2;
    const QRect line = is_wide_ ? QRect(0, before, width(), connector_thickness)
                                : QRect(before, 0, connector_thickness, height());
    QPainter painter(this);
    paint_line(painter, line, color);
  }
  Health health_ = Health::info;
  bool is_wide_ = false;
};

PathCard::PathCard() : line_(column({})) {
  auto* content = new QWidget;
  content->setLayout(line_);
  auto* card = new Surface(nullptr, content);
  setLayout(column({card}));
  arrange_by_width(card, least_wide, [this](bool is_wide) { arrange(is_wide); });
}

void PathCard::arrange(bool is_wide) {
  // Kept for show_path(), which has to give the same form to nodes made later.
  is_wide_ = is_wide;
  line_->setDirection(is_wide ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
  for (Node* node : nodes_) {
    node->arrange(is_wide);
    // In a row the nodes share the width equally, while the connectors keep their fixed size. In a
    // column no node is stretched.
    line_->setStretchFactor(node, is_wide ? 1 : 0);
  }
  for (Connector* connector : connectors_) {
    connector->arrange(is_wide);
    // The badges are at the top of a row and at the leading edge of a column, so the connectors
    // are held there as well.
    line_->setAlignment(connector, is_wide ? Qt::AlignTop : Qt::AlignLeading);
  }
}

void PathCard::show_path(const std::vector<PathNode>& path, timing::WallTime now) {
  setVisible(!path.empty());
  // Takes stations off the end, each with the connector before it. The first node has no
  // connector, hence the check. Going from 5 nodes and 4 connectors to a path of 3 leaves 3 and 2,
  // and an empty path leaves none. Qt removes a deleted widget from its layout.
  while (nodes_.size() > path.size()) {
    delete nodes_.back();
    nodes_.pop_back();
    if (connectors_.empty()) continue;
    delete connectors_.back();
    connectors_.pop_back();
  }
  // Noted before the loop, which makes the two sizes equal.
  const bool has_grown = nodes_.size() < path.size();
  while (nodes_.size() < path.size()) {
    // A connector goes before each node but the first, so the layout alternates between the two.
    if (!nodes_.empty()) line_->addWidget(connectors_.emplace_back(new Connector));
    line_->addWidget(nodes_.emplace_back(new Node));
  }
  // New nodes and connectors do not have the present form yet.
  if (has_grown) arrange(is_wide_);
  for (std::size_t i = 0; i < path.size(); ++i) {
    nodes_[i]->show_node(path[i], now);
    // Connector i - 1 leads to node i and takes its health; the first station has none before it.
    if (i > 0) connectors_[i - 1]->show_health(path[i].health);
  }
}

}  // namespace diagnostics_screen
