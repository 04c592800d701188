/*
 * Lets the user write one or two texts over a table row and hands the outcome on through
 * callbacks. `begin` stores the validator, fills the fields and shows the widget, which is hidden
 * until then; `place` fits its geometry and mask to the row. Each change of the first text runs
 * the validator, and `valid_` and `saving_` together decide whether Save and Return work. The
 * callbacks for saving and cancelling are called without a test, so both must be set before the
 * user can act.
 */
#include "tables/row_editor.h"

#include <QKeyEvent>

#include "components/layout.h"
#include "components/paint.h"
#include "texts/localizations.h"
#include "theme/current.h"

namespace tables {

using namespace components;

namespace {
constexpr int side_padding = theme::spacing.space12;
constexpr int top_padding = theme::spacing.space8;
constexpr int problem_height =
    theme::spacing.space24;  // kept free, so that a problem moves nothing

QString or_else(const QString& given, const QString& usual) {
  return given.isEmpty() ? usual : given;
}

QWidget* cell(Input* input) {
  auto* view = new QWidget;
  auto* lines = column({input});
  lines->addStretch();
  lines->setContentsMargins(side_padding, top_padding, side_padding, 0);
  view->setMinimumHeight(top_padding + input->sizeHint().height() + problem_height);
  view->setLayout(lines);
  return view;
}
}  // namespace

RowEditor::RowEditor(bool has_second, const EditorHints& hints, QWidget* parent)
    : QWidget(parent),
      first_(Input::in_row(or_else(hints.first, texts::current().tableValuePlaceholder()))),
      first_cell_(cell(first_)),
      save_button_(new Button(texts::current().save(), ButtonVariant::Primary, ButtonSize::Sm)) {
  auto* fields = row({first_cell_});
  if (has_second) {
    second_ = Input::in_row(or_else(hints.second, texts::current().tableDescriptionPlaceholder()));
    fields->addWidget(cell(second_), 1);
  } else {
    fields->setStretch(0, 1);
  }
  auto* cancel_button = new Button(texts::current().cancel(), ButtonVariant::Ghost, ButtonSize::Sm);
  auto* buttons = row({Stretch{}, cancel_button, Gap{theme::spacing.space8}, save_button_});
  // The extra pixel at the bottom keeps the buttons clear of the line that `paintEvent` draws on
  // the last row of pixels.
  buttons->setContentsMargins(theme::spacing.space16, theme::spacing.space8, side_padding,
                              theme::spacing.space8 + 1);
  setLayout(column({fields, buttons}));
  first_->on_change([this](const QString&) { first_changed(); });
  on_click(cancel_button, [this] { cancel_(); });
  on_click(save_button_, [this] { save_(); });
  hide();
}

void RowEditor::begin(const QString& first, const QString& second, Validator check) {
  check_ = std::move(check);
  first_->set_text(first);
  if (second_) second_->set_text(second);
  first_->set_error({});
  // The message is cleared but the verdict kept: a first text that the validator rejects disables
  // Save from the start, without a problem being shown.
  valid_ = !check_(this->first());  // nothing is wrong before the user has written
  set_saving(false);
  show();
  raise();
  first_->field().setFocus();
}

void RowEditor::set_saving(bool saving) {
  saving_ = saving;
  // Qt would pass the keyboard on to a button below the table, where a key begins another entry.
  if (!can_save() && save_button_->hasFocus()) first_->field().setFocus();
  save_button_->setEnabled(can_save());
}

void RowEditor::first_changed() {
  const std::optional<QString> problem = check_(first());
  valid_ = !problem;
  first_->set_error(problem.value_or(QString()));
  set_saving(saving_);
  if (resized_) resized_();
}

void RowEditor::place(const QRect& row, const QRect& visible, int first_end) {
  if (second_) first_cell_->setFixedWidth(first_end);
  setGeometry(row);
  has_line_ = row.bottom() < visible.bottom();
  // The mask is in the editor's own coordinates. A row at y 100, 80 high, in an area from 0 to 149
  // shows its pixels 0 to 49 and, as it ends below the area, has no line.
  const QRect part = row.intersected(visible).translated(-row.topLeft());
  // An empty mask would be none.
  setMask(part.isEmpty() ? QRegion(-1, -1, 1, 1) : QRegion(part));
}

void RowEditor::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const auto& colors = theme::colors();
  painter.fillRect(rect(), QColor(colors.bg.base));
  if (has_line_) paint_line(painter, QRect(0, height() - 1, width(), 1), colors.border.base);
}

void RowEditor::keyPressEvent(QKeyEvent* event) {
  const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
  // A key that is held down acts once: its repeats neither save nor cancel.
  if (event->isAutoRepeat()) return event->ignore();
  if (event->key() == Qt::Key_Escape) return cancel_();
  if (enter && can_save()) return save_();
  event->ignore();
}

}  // namespace tables
