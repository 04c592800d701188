/*
 * Shows a label over a closed field and opens a separate list for the choice. The field turns
 * clicks and keys into calls of the owner's `open()`, which builds a new list each time; the list
 * hands a picked number to `pick()`, which refreshes the field and then tells the callback. The
 * field also holds the options of the groups in one flat run, so its current index gives both the
 * painted text and what screen readers say. `show_value()` sets that index from the owner's value
 * or, without one, from the last pick.
 */
#include "components/combobox.h"

#include <QKeyEvent>

#include "artwork/icon.h"
#include "components/behind_dialog.h"
#include "components/combobox_field.h"
#include "components/draw_text.h"
#include "components/layout.h"
#include "components/option_list.h"
#include "components/tooltip.h"
#include "theme/current.h"

namespace components {
namespace {
constexpr int caret_ms = 250;
constexpr int list_gap = 4;
}  // namespace

ComboboxField::ComboboxField(Combobox* owner) : owner_(owner) {
  setCursor(Qt::PointingHandCursor);
  // Hovering repaints the field, which `paintEvent` needs because it picks the fill by
  // `underMouse()`.
  setAttribute(Qt::WA_Hover);
  setFocusPolicy(Qt::StrongFocus);
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
  caret_.setDuration(caret_ms);
  caret_.setEasingCurve(QEasingCurve::OutCubic);
  caret_.setStartValue(0.0);
  caret_.setEndValue(1.0);
  connect(&caret_, &QVariantAnimation::valueChanged, this, [this] { update(); });
}

// Starting an animation that already runs does nothing in Qt, so a list closed in mid-turn only
// reverses the caret from where it stands.
void ComboboxField::show_open(bool open) {
  caret_.setDirection(open ? QAbstractAnimation::Forward : QAbstractAnimation::Backward);
  caret_.start();
  update();
}

void ComboboxField::mousePressEvent(QMouseEvent* event) {
  if (event->button() == Qt::LeftButton) owner_->open();
}

// Up and Down open the list here, where a plain QComboBox would change the choice at once. Other
// keys are ignored and so go on to the parent.
void ComboboxField::keyPressEvent(QKeyEvent* event) {
  switch (event->key()) {
    case Qt::Key_Space:
    case Qt::Key_Return:
    case Qt::Key_Enter:
    case Qt::Key_Up:
    case Qt::Key_Down:
    case Qt::Key_F4:
      return owner_->open();
    default:
      event->ignore();
  }
}

void ComboboxField::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const auto& colors = theme::colors();
  // The list takes the focus while it is open, so the field asks for both to keep its strong
  // border.
  const bool active = hasFocus() || owner_->is_open();
  Box box{.fill = colors.bg.muted, .border = colors.ring.base, .radius = theme::radius().base};
  const bool enabled = looks_enabled(*this);
  if (enabled) box.fill = underMouse() ? colors.bg.hover : colors.bg.base;
  if (active) box.border = colors.ring.strong;
  paint_box(painter, rect(), box);

  // The box is painted already; only the text and the caret become fainter.
  if (!enabled) painter.setOpacity(0.5);
  const QRect inner = rect().adjusted(theme::spacing.space12, 0, -theme::spacing.space12, 0);
  const int side = artwork::icon_sm;
  const int text_width = inner.width() - side - theme::spacing.space8;
  const QRect text_box = QStyle::visualRect(
      layoutDirection(), inner, QRect(inner.left(), inner.top(), text_width, inner.height()));
  const bool chosen = currentIndex() >= 0;
  draw_line(painter, text_box, chosen ? currentText() : hint_, theme::body14,
            chosen ? colors.text.primary : colors.text.secondary, layoutDirection());

  // `QRect::right()` is the last pixel inside, hence the 1 that is added before the side is taken
  // off.
  const QRectF caret = QStyle::visualRect(
      layoutDirection(), inner, QRect(inner.right() + 1 - side, (height() - side) / 2, side, side));
  // With the origin at the caret's centre it turns on the spot: halfway, at 0.5, it stands at 90
  // degrees.
  painter.translate(caret.center());
  const double turn = caret_.currentValue().toDouble();
  if (turn > 0 && turn < 1) painter.setRenderHint(QPainter::SmoothPixmapTransform);
  painter.rotate(180 * turn);
  artwork::paint(painter, artwork::Icon::CaretDown2Outline,
                 QRectF(-side / 2.0 + 1, -side / 2.0 + 1, side - 2, side - 2),
                 enabled ? colors.text.secondary : colors.text.disabled);
}

Combobox::Combobox(const QString& label, const QString& hint, QWidget* parent)
    : QWidget(parent),
      groups_(1),
      label_(new Text(label, theme::bold14)),
      field_(new ComboboxField(this)) {
  field_->set_hint(hint);
  auto* lines = column({label_, field_});
  if (label.isEmpty()) label_->hide();  // it has no parent yet, and would become a window
  if (!label.isEmpty()) lines->insertSpacing(1, theme::spacing.space4);
  setLayout(lines);
  set_name(label);
  setFocusProxy(field_);
  setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

void Combobox::set_name(const QString& name) { field_->setAccessibleName(name); }

void Combobox::expand() {
  field_->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
}

void Combobox::set_options(const QStringList& options) { set_groups({{QString(), options}}); }

// The open list is closed first because its rows number the old options. The last pick is then
// followed by its text, while the owner's value stays the same number.
void Combobox::set_groups(const std::vector<ComboboxGroup>& groups) {
  if (groups == groups_) return;  // an open list stays open
  close();
  groups_ = groups;
  if (groups_.empty()) groups_.emplace_back();
  // This has to be read before `clear()` takes the texts away.
  const QString last_pick = last_pick_ ? field_->itemText(*last_pick_) : QString();
  field_->clear();
  for (const auto& group : groups_) field_->addItems(group.items);
  if (last_pick_) {  // it may have another number now, or none
    const int option = field_->findText(last_pick);
    last_pick_ = option >= 0 ? std::optional(option) : std::nullopt;
  }
  // QComboBox selects the first item that is added to an empty box, so the index must be set anew
  // even when nothing was chosen.
  show_value();
}

void Combobox::make_searchable(const QString& search_hint, const QString& nothing_found,
                               Filter filter, int least_options) {
  searchable_from_ = least_options;
  search_hint_ = search_hint;
  nothing_found_ = nothing_found;
  filter_ = std::move(filter);
}

// The number is not checked against the options here. A value of 3 with two options shows the hint
// until more options come.
void Combobox::set_value(std::optional<int> option) {
  value_ = option;
  show_value();
}

// This asks whether a value is set, not whether it is zero, so option 0 of the owner wins over the
// last pick too.
std::optional<int> Combobox::shown_option() const { return value_ ? value_ : last_pick_; }

void Combobox::show_value() {
  const int shown = shown_option().value_or(-1);
  field_->setCurrentIndex(shown < field_->count() ? shown : -1);
  field_->update();
  update_tooltip();
}

// A choice that is cut off can be read in full under the pointer.
void Combobox::update_tooltip() {
  // This is the text width of `ComboboxField::paintEvent`; the two must change together.
  const int room =
      field_->width() - 2 * theme::spacing.space12 - artwork::icon_sm - theme::spacing.space8;
  const QString text = field_->currentText();
  const bool is_cut = QFontMetrics(theme::body14.font()).horizontalAdvance(text) > room;
  set_tooltip(field_, is_cut ? text : QString(), {.side = TooltipSide::Bottom, .wide = true});
}

void Combobox::resizeEvent(QResizeEvent*) { update_tooltip(); }

// A closed list is deleted a little later, so the pointer alone does not tell that it is open.
bool Combobox::is_open() const { return list_ && list_->isVisible(); }

void Combobox::open() {
  if (is_open() || !isEnabled()) return;
  field_->setFocus();
  // With a least number of 8, seven options open without a search field and eight with one. The
  // count is taken at each opening.
  const bool searchable = searchable_from_ && field_->count() >= *searchable_from_;
  const OptionListContent content{
      groups_,      shown_option(), item_text_, searchable, field_->accessibleName(),
      search_hint_, nothing_found_, filter_};
  auto* list = new OptionList(this, content, [this](int option) { pick(option); });
  list->setAttribute(Qt::WA_DeleteOnClose);
  list_ = list;
  list->on_close([this] { field_->show_open(false); });

  const int most = OptionList::most_height(content);
  const int top = field_->mapTo(window(), QPoint(0, 0)).y();
  const int room_below = window()->height() - top - (field_->height() + list_gap);
  // The side is chosen by the greatest height, the place by the present one. In a window 600 high,
  // a field 36 high at 400 leaves 600 - 400 - 40 = 160 below; a list of up to 300 then opens
  // upward, as 400 is more than 300. Where neither side has room, it opens below.
  const bool upward = room_below < most && top > most;
  const int height = list->height_for(field_->width());
  const QPoint corner =
      field_->mapToGlobal(QPoint(0, upward ? -list_gap - height : field_->height() + list_gap));
  list->show_at({corner, QSize(field_->width(), height)});
  list->focusProxy()->setFocus();
  field_->show_open(true);
}

void Combobox::close() {
  if (list_) list_->close();
}

void Combobox::pick(int option) {
  if (!value_) last_pick_ = option;
  show_value();
  // The callback is copied, so it may set another one while it runs. It comes last, so a
  // `set_value` within it has the final word.
  if (const auto picked = picked_) picked(option);
}

}  // namespace components
