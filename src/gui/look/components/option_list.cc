/*
 * Shows the options of a combobox in a popup and reports the one that is picked. search() turns
 * the groups and the query into flat rows of headers and options, Rows hands them to the view, and
 * RowPainter measures and draws them. The view's current row is the single mark of what would be
 * picked: pointer, arrow keys and search() move it, and pick_current() reads it. Keys come in
 * through eventFilter(), whether the search field or the view has the focus, and a pick closes the
 * list before it is reported.
 */
#include "components/option_list.h"

#include <QAbstractListModel>
#include <QCoreApplication>
#include <QHelpEvent>
#include <QKeyEvent>
#include <QListView>
#include <QStyledItemDelegate>
#include <QTextOption>
#include <QToolTip>

#include "artwork/icon.h"
#include "components/draw_text.h"
#include "components/input.h"
#include "components/layout.h"
#include "components/pressed_rows.h"
#include "theme/current.h"

namespace components {
namespace {

constexpr int most_plain_height = 120;
constexpr int most_other_height = 200;
constexpr int side_padding = theme::spacing.space12;
constexpr int top_padding = theme::spacing.space8;
constexpr int check_gap = theme::spacing.space8;
constexpr int header_line = 14;
constexpr theme::TextStyle header_text =
    theme::body14.in(theme::secondary_text).sized(10, header_line).weighing(500);

enum Role { OptionRole = Qt::UserRole, FirstRole, SelectedRole };  // a header has no option

// Measuring and drawing share above_header() and text_width(). A change to one side alone would
// cut texts or shift them.
class RowPainter : public QStyledItemDelegate {
 public:
  RowPainter(QListView* view, Combobox::ItemText text)
      : QStyledItemDelegate(view), view_(view), text_(text) {}

  QSize sizeHint(const QStyleOptionViewItem&, const QModelIndex& index) const override {
    const int width = view_->viewport()->width();
    return {width, height_of(index, width)};
  }

  int height_of(const QModelIndex& index, int width) const {
    // The first header is 8 + 14 + 4 = 26 high, a later one 12 + 14 + 4 = 30, which has room for
    // the line above it.
    if (!index.data(OptionRole).isValid()) return above_header(index) + header_line + 4;
    int height = theme::body14.line_height;
    if (text_ == Combobox::ItemText::Whole) {
      Text words(index.data().toString());
      height = words.heightForWidth(text_width(index, width));
    }
    return std::max(height + 2 * top_padding, 32);
  }

  void paint(QPainter* painter, const QStyleOptionViewItem& option,
             const QModelIndex& index) const override {
    const auto& colors = theme::colors();
    const Qt::LayoutDirection direction = view_->layoutDirection();
    const QString text = index.data().toString();
    painter->save();
    if (!index.data(OptionRole).isValid()) {
      if (!index.data(FirstRole).toBool()) {
        paint_line(*painter, QRect(option.rect.topLeft(), QSize(option.rect.width(), 1)),
                   colors.border.base);
      }
      const QRect box = option.rect.adjusted(side_padding, above_header(index), -side_padding, -4);
      draw_line(*painter, box, text.toUpper(), header_text, colors.text.secondary, direction);
    } else {
      // Hovering makes a row current, so this one fill serves pointer and keys.
      if (index == view_->currentIndex()) painter->fillRect(option.rect, QColor(colors.bg.hover));
      const QRect inner = option.rect.adjusted(side_padding, 0, -side_padding, 0);
      QRect box(inner.left(), inner.top(), text_width(index, option.rect.width()), inner.height());
      painter->setFont(theme::body14.font());
      painter->setPen(QColor(colors.text.primary));
      box = QStyle::visualRect(direction, inner, box);
      if (text_ == Combobox::ItemText::Whole) {
        QTextOption lines(QStyle::visualAlignment(direction, Qt::AlignLeft) | Qt::AlignVCenter);
        lines.setTextDirection(direction_of(text, direction));
        lines.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);  // as sizeHint() expects
        painter->drawText(QRectF(box), text, lines);
      } else {
        draw_line(*painter, box, text, theme::body14, colors.text.primary, direction);
      }
      if (index.data(SelectedRole).toBool()) {
        // QRect::right() and center() count from the last pixel, hence each + 1. In a row 32 high,
        // an icon of 16 would start at 15 - 8 + 1 = 8 and leave 8 above and below.
        const QRect check(inner.right() + 1 - artwork::icon_sm,
                          inner.center().y() - artwork::icon_sm / 2 + 1, artwork::icon_sm,
                          artwork::icon_sm);
        artwork::paint(*painter, artwork::Icon::OkCheckOutline,
                       QStyle::visualRect(direction, inner, check), colors.text.primary);
      }
    }
    painter->restore();
  }

  bool helpEvent(QHelpEvent* event, QAbstractItemView*, const QStyleOptionViewItem& option,
                 const QModelIndex& index) override {
    const QString text = index.data().toString();
    // Measured against the width that paint() uses, so the tip comes when the end of the text is
    // out of view. The true returned below holds back the default tip.
    const bool cut = QFontMetricsF(theme::body14.font()).horizontalAdvance(text) >
                     text_width(index, option.rect.width());
    if (text_ == Combobox::ItemText::EllipsisWithTooltip && cut)
      QToolTip::showText(event->globalPos(), text, view_);
    return true;
  }

 private:
  static int above_header(const QModelIndex& index) {
    return index.data(FirstRole).toBool() ? 8 : 12;
  }
  static int text_width(const QModelIndex& index, int width) {
    return width - 2 * side_padding -
           (index.data(SelectedRole).toBool() ? artwork::icon_sm + check_gap : 0);
  }

  QListView* view_;
  Combobox::ItemText text_;
};

// A press by a screen reader is told as a click.
class Options : public PressedRows<QListView> {
 protected:
  // Emits the view's own signal, so the press takes the same path to pick_current() as the mouse.
  void press_cell(const QModelIndex& index) override { clicked(index); }
};

}  // namespace

// The headers and options that match the search, from top to bottom.
class OptionList::Rows : public QAbstractListModel {
 public:
  using QAbstractListModel::QAbstractListModel;

  struct Row {
    QString text;
    // Counted through all groups, matching or not; empty for a header.
    std::optional<int> option;
    bool first = false;
    bool selected = false;
  };

  void set(std::vector<Row> rows) {
    // A reset also clears the view's current row, which search() therefore sets afterwards.
    beginResetModel();
    rows_ = std::move(rows);
    endResetModel();
  }
  const std::vector<Row>& rows() const { return rows_; }

  int rowCount(const QModelIndex& parent) const override {
    return parent.isValid() ? 0 : static_cast<int>(rows_.size());
  }
  QVariant data(const QModelIndex& index, int role) const override {
    const Row& row = rows_.at(static_cast<std::size_t>(index.row()));
    if (role == Qt::DisplayRole) return row.text;
    if (role == OptionRole) return row.option ? QVariant(*row.option) : QVariant();
    if (role == FirstRole) return row.first;
    if (role == SelectedRole) return row.selected;
    return {};
  }
  Qt::ItemFlags flags(const QModelIndex& index) const override {
    // Without flags a header cannot be selected, and the arrow keys pass over it.
    if (!rows_.at(static_cast<std::size_t>(index.row())).option) return Qt::NoItemFlags;
    return Qt::ItemIsEnabled | Qt::ItemIsSelectable;
  }

 private:
  std::vector<Row> rows_;
};

// `content` must have at least one group, if need be without a label. search({}) fills the list
// and comes after the model and the connections are in place.
OptionList::OptionList(QWidget* owner, const OptionListContent& content,
                       std::function<void(int)> pick)
    : Popup(owner),
      content_(content),
      pick_(std::move(pick)),
      rows_(new Rows(this)),
      view_(new Options),
      nothing_found_(new Text(content.nothing_found, theme::body14_secondary)) {
  view_->setModel(rows_);
  view_->setItemDelegate(new RowPainter(view_, content.item_text));
  view_->setFrameShape(QFrame::NoFrame);
  view_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  view_->setVerticalScrollMode(QListView::ScrollPerPixel);
  view_->setResizeMode(QListView::Adjust);
  view_->setEditTriggers(QListView::NoEditTriggers);
  // `entered` needs mouse tracking; without it, plain hovering would go unnoticed.
  view_->setMouseTracking(true);
  view_->setCursor(Qt::PointingHandCursor);
  view_->viewport()->setAutoFillBackground(false);
  view_->setAccessibleName(content.name);
  view_->installEventFilter(this);
  connect(view_, &QListView::entered, this,
          [this](const QModelIndex& index) { view_->setCurrentIndex(index); });
  connect(view_, &QListView::clicked, this, [this](const QModelIndex& index) {
    // A press by a screen reader comes without hovering, so the row is made current here.
    view_->setCurrentIndex(index);
    pick_current();
  });

  auto* lines = column({});
  if (content.searchable) {
    auto* search_input = Input::search(content.search_hint);
    search_ = &search_input->field();
    search_->installEventFilter(this);
    connect(&search_input->field(), &QLineEdit::textChanged, this,
            [this](const QString& query) { search(query); });
    auto* frame = row({{search_input, 1}});
    frame->setContentsMargins(8, 8, 8, 8);
    lines->addLayout(frame);
  }
  nothing_found_->setContentsMargins(side_padding, 0, side_padding, 0);
  nothing_found_->align(Qt::AlignHCenter | Qt::AlignVCenter);
  lines->addWidget(nothing_found_);
  lines->addWidget(view_, 1);
  auto* frame = new QWidget;
  frame->setLayout(lines);
  const bool grouped = content.groups.size() > 1 || !content.groups.front().label.isEmpty();
  lines->setContentsMargins(0, grouped || content.searchable ? 0 : 4, 0, grouped ? 0 : 4);
  set_content(frame);
  search({});
  setFocusProxy(search_ ? search_ : view_);
}

int OptionList::most_height(const OptionListContent& content) {
  const bool plain =
      !content.searchable && content.groups.size() == 1 && content.groups.front().label.isEmpty();
  return plain ? most_plain_height : most_other_height;
}

// Only a list with headers is measured; any other gets its most. With options 32 high, two groups
// of two need 2 + 26 + 64 + 30 + 64 = 186, and a search field brings that to the limit of 200.
int OptionList::height_for(int width) {
  const int most = most_height(content_);
  const bool grouped = content_.groups.size() > 1 || !content_.groups.front().label.isEmpty();
  if (!grouped) return most;
  int height = 2;
  if (search_) height += search_->height() + 16;
  // The view itself has its width only when it is shown.
  const auto* painter = static_cast<const RowPainter*>(view_->itemDelegate());
  for (int number = 0; number < rows_->rowCount({}); ++number)
    height += painter->height_of(rows_->index(number), width - 2);
  return std::min(height, most);
}

void OptionList::search(const QString& query) {
  std::vector<Rows::Row> found;
  int option = 0;
  for (const auto& group : content_.groups) {
    std::vector<Rows::Row> members;
    for (const auto& item : group.items) {
      const bool matches =
          query.isEmpty() || (content_.filter ? content_.filter(option, query)
                                              : item.contains(query, Qt::CaseInsensitive));
      if (matches) members.push_back({item, option, false, content_.selected == option});
      // Options that do not match are counted too: with one group of a and b and another of c, a
      // search for c gives one row with option 2.
      ++option;
    }
    if (members.empty()) continue;
    // A header is the first if no row stands above it, so this depends on the search and not on
    // the group's own place.
    if (!group.label.isEmpty()) found.push_back({group.label, {}, found.empty(), false});
    std::ranges::move(members, std::back_inserter(found));
  }
  rows_->set(std::move(found));
  // Text and view take turns. With no text to show, an empty result leaves both hidden.
  nothing_found_->setVisible(rows_->rows().empty() && !nothing_found_->text().isEmpty());
  view_->setVisible(!rows_->rows().empty());

  // The keys begin at the chosen option, or at the first.
  QModelIndex start;
  for (int number = 0; number < rows_->rowCount({}); ++number) {
    const auto& candidate = rows_->rows()[static_cast<std::size_t>(number)];
    // With the chosen option in row 2, `start` is row 1 at first and is then replaced. If the
    // search hides the chosen one, the first match stays.
    if (candidate.option && (!start.isValid() || candidate.selected)) start = rows_->index(number);
  }
  // With no rows this clears the current row, and Return picks nothing.
  view_->setCurrentIndex(start);
}

void OptionList::pick_current() {
  // An invalid index gives an invalid value too, so an empty list and a header both end here.
  const QVariant option = view_->currentIndex().data(OptionRole);
  if (!option.isValid()) return;
  const auto pick = pick_;  // closing may delete this list
  close();
  pick(option.toInt());
}

// Watches the view and the search field. True keeps the key from the widget, false lets the widget
// have it.
bool OptionList::eventFilter(QObject* object, QEvent* event) {
  if (event->type() != QEvent::KeyPress) return Popup::eventFilter(object, event);
  const auto* key = static_cast<QKeyEvent*>(event);
  switch (key->key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
      pick_current();
      return true;
    case Qt::Key_Escape:
    case Qt::Key_Tab:
    case Qt::Key_Backtab:
      close();
      return true;
    case Qt::Key_Space:
      if (object != view_) return false;  // a part of the search
      pick_current();
      return true;
    case Qt::Key_Up:
    case Qt::Key_Down:
    case Qt::Key_PageUp:
    case Qt::Key_PageDown:
      // A key from the search field is sent on to the view, which brings it through this filter a
      // second time. There `object` is the view, and false lets it move the current row.
      if (object == view_) return false;
      QCoreApplication::sendEvent(view_, event);
      return true;
    default:
      return false;
  }
}

}  // namespace components
