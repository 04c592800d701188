#include "screens/navigation.h"

#include <QPainter>
#include <algorithm>

#include "artwork/pictures.h"
#include "components/discard.h"
#include "components/focus_ring.h"
#include "components/keep_focus.h"
#include "components/layout.h"
#include "components/paint.h"
#include "components/press.h"
#include "components/tooltip.h"
#include "texts/localizations.h"
#include "theme/current.h"
#include "theme/text_style.h"

namespace screens {

using namespace components;

namespace {

constexpr int least_width = 160;
constexpr int entry_height = 36;
constexpr int icon_start = 12;
constexpr int label_start = 38, label_end = 6;  // the room before and after it
constexpr double dot_side = 9;

}  // namespace

class NavigationDrawer::Entry : public QAbstractButton, public HasFocusRing {
 public:
  Entry(const NavigationDrawer& drawer, const Destination& destination)
      : drawer_(drawer), icon_(destination.icon) {
    setText(destination.label);
    setCheckable(true);
    setAutoExclusive(true);
    setFocusPolicy(Qt::StrongFocus);
    setFixedHeight(entry_height);
    setAttribute(Qt::WA_Hover);
  }

  void show_attention(const QString& reason) {
    if (attention_ == reason) return;
    attention_ = reason;
    setAccessibleDescription(reason);
    update();
  }

  void show_label(bool is_shown) {
    shows_label_ = is_shown;
    const bool left_to_right = layoutDirection() == Qt::LeftToRight;
    set_tooltip(this, is_shown ? QString() : text(),
                {.side = left_to_right ? TooltipSide::Right : TooltipSide::Left});
    setAccessibleDescription(attention_);  // in place of the tooltip, which is the name
    updateGeometry();
    update();
  }

  double corner_radius() const override { return theme::radius().base; }
  QSize sizeHint() const override {
    if (!shows_label_) return {2 * icon_start + artwork::icon_sm, entry_height};
    // Bold, as it is when chosen.
    const int label = QFontMetrics(theme::bold14.font()).horizontalAdvance(text());
    return {label_start + label + label_end, entry_height};
  }
  QSize minimumSizeHint() const override { return sizeHint(); }

 protected:
  bool event(QEvent* event) override {
    return press_by_return(*this, event) || QAbstractButton::event(event);
  }

  // An arrow key leads to the next entry. Qt would also choose that, and every choice closes a
  // drawer that slides over the page.
  void keyPressEvent(QKeyEvent* event) override {
    const int step = event->key() == Qt::Key_Down ? 1 : event->key() == Qt::Key_Up ? -1 : 0;
    if (!drawer_.slides_ || step == 0) return QAbstractButton::keyPressEvent(event);
    if (Entry* next = drawer_.neighbour(this, step)) next->setFocus(Qt::TabFocusReason);
  }

  // When the keyboard comes to an entry that opens no page, Qt lets Tab stop at all the others.
  void focusInEvent(QFocusEvent* event) override {
    QAbstractButton::focusInEvent(event);
    if (!isCheckable()) drawer_.stop_tab_at_open_page();
  }

  void paintEvent(QPaintEvent*) override {
    const auto& colors = theme::colors();
    const bool is_consumer = theme::current().theme == theme::Theme::Vayl;
    const theme::Color background =
        isChecked() || underMouse() ? colors.bg.hover : colors.bg.sunken;
    const theme::Color foreground = !isChecked()  ? colors.text.strong
                                    : is_consumer ? colors.bg.brand
                                                  : colors.text.primary;
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    paint_box(painter, rect(), {.fill = background, .radius = corner_radius()});

    const bool is_reversed = layoutDirection() == Qt::RightToLeft;
    const auto mirrored = [&](QRectF box) {
      if (is_reversed) box.moveLeft(width() - box.right());
      return box;
    };
    const QRectF icon = mirrored(
        {icon_start, (entry_height - artwork::icon_sm) / 2.0, artwork::icon_sm, artwork::icon_sm});
    artwork::paint(painter, icon_, icon, foreground, layoutDirection());
    if (!attention_.isEmpty()) {
      painter.setPen(QPen(QColor(background), 1));
      painter.setBrush(QColor(colors.bg.danger));
      painter.drawEllipse(QRectF(icon.right() + 2 - dot_side, icon.top() - 2, dot_side, dot_side));
    }
    if (!shows_label_) return;
    painter.setPen(QColor(foreground));
    painter.setFont((isChecked() ? theme::bold14 : theme::body14).font());
    const QRectF place =
        mirrored({label_start, 0, double(width() - label_start), double(height())});
    painter.drawText(place, Qt::AlignVCenter | Qt::AlignLeft, text());
  }

 private:
  const NavigationDrawer& drawer_;
  artwork::Icon icon_;
  QString attention_;  // why there is a dot
  bool shows_label_ = true;
};

NavigationDrawer::NavigationDrawer(const std::vector<Destination>& destinations,
                                   std::function<void(int)> go_to) {
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Preferred);
  logo_ = new QWidget;
  logo_->setLayout(row({Gap{10}, artwork::logo_view()}));
  narrowing_ = new Button(artwork::Icon::SidebarOutline, {}, ButtonVariant::Ghost, ButtonSize::Sm);
  on_click(narrowing_, [this] {
    narrow(!is_narrow_);
    if (narrowed_) narrowed_(is_narrow_);
  });
  auto* list = column({row({logo_, Stretch{}, narrowing_, Gap{8}}), Gap{14}});
  list->setContentsMargins(8, 10, 8, 12);
  for (const Destination& destination : destinations) {
    auto* entry = new Entry(*this, destination);
    connect(entry, &QAbstractButton::toggled, this,
            [go_to, index = static_cast<int>(entries_.size())](bool is_chosen) {
              if (is_chosen) go_to(index);
            });
    list->addWidget(entry);
    list->addSpacing(4);
    entries_.push_back(entry);
  }
  list->addStretch();
  setLayout(list);
  update_labels();
}

NavigationDrawer::Entry* NavigationDrawer::neighbour(const Entry* entry, int step) const {
  std::vector<Entry*> all = entries_;
  if (action_) all.push_back(action_);
  const auto place = std::ranges::find(all, entry) - all.begin() + step;
  return place < 0 || place >= std::ssize(all) ? nullptr : all[static_cast<std::size_t>(place)];
}

void NavigationDrawer::narrow(bool is_narrow) {
  is_narrow_ = is_narrow;
  update_labels();
}

void NavigationDrawer::slide(bool slides) {
  slides_ = slides;
  update_labels();
}

void NavigationDrawer::update_labels() {
  const auto& t = texts::current();
  logo_->setVisible(shows_labels());
  const QString name =
      is_narrow_ ? t.navigation_expandMenu_tooltip() : t.navigation_collapseMenu_tooltip();
  narrowing_->setAccessibleName(name);
  set_tooltip(narrowing_, name, {.side = TooltipSide::Bottom});
  narrowing_->setVisible(!slides_);
  for (Entry* entry : entries_) entry->show_label(shows_labels());
  if (action_) action_->show_label(shows_labels());
}

QSize NavigationDrawer::sizeHint() const {
  return QWidget::sizeHint().expandedTo({shows_labels() ? least_width : 0, 0});
}

void NavigationDrawer::select(int destination) {
  Entry* entry = entries_[static_cast<std::size_t>(destination)];
  entry->setChecked(true);
  stop_tab_at_open_page();
  set_main_control(this, entry);
}

// From there arrow keys lead to the entries of the other pages.
void NavigationDrawer::stop_tab_at_open_page() const {
  constexpr auto without_tab = static_cast<Qt::FocusPolicy>(Qt::StrongFocus & ~Qt::TabFocus);
  for (Entry* entry : entries_)
    entry->setFocusPolicy(entry->isChecked() ? Qt::StrongFocus : without_tab);
}

void NavigationDrawer::show_action(const QString& label, artwork::Icon icon,
                                   std::function<void()> press) {
  discard(std::exchange(action_, nullptr));
  if (label.isEmpty()) return;
  action_ = new Entry(*this, {label, icon, nullptr});
  action_->setCheckable(false);
  action_->show_label(shows_labels());
  on_click(action_, std::move(press));
  layout()->addWidget(action_);
}

void NavigationDrawer::show_attention(int destination, const QString& reason) {
  entries_[static_cast<std::size_t>(destination)]->show_attention(reason);
}

void NavigationDrawer::paintEvent(QPaintEvent*) {
  const auto& colors = theme::colors();
  QPainter painter(this);
  painter.fillRect(rect(), colors.bg.sunken);
  const bool is_reversed = layoutDirection() == Qt::RightToLeft;
  paint_line(painter, QRect(is_reversed ? 0 : width() - 1, 0, 1, height()), colors.border.subtle);
}

}  // namespace screens
