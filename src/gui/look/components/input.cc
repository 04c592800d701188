#include "components/input.h"

#include <QAbstractTextDocumentLayout>
#include <QApplication>
#include <QEvent>
#include <QPainter>
#include <QScrollArea>
#include <QStyle>
#include <QTextBlock>
#include <cmath>

#include "components/behind_dialog.h"
#include "components/focus_ring.h"
#include "components/layout.h"
#include "components/paint.h"
#include "components/surface.h"
#include "theme/current.h"

namespace components {
namespace {

struct Metrics {
  int side_padding;
  int top_padding;
  theme::TextStyle text;

  int height() const { return text.line_height + 2 * top_padding; }
};

const Metrics& metrics_of(InputSize size) {
  static constexpr Metrics small{theme::spacing.space8, theme::spacing.space10, theme::body12};
  static constexpr Metrics base{theme::spacing.space14, theme::spacing.space12, theme::body14};
  return size == InputSize::Sm ? small : base;
}

// The field tells by this property that its frame shows a problem.
constexpr const char* wrong_property = "wrong";

// A field that can only be read looks as if it were disabled, but its text does not.
FieldLook look_of(const QWidget& field) {
  const auto* line = qobject_cast<const QLineEdit*>(&field);
  return {.focused = field.hasFocus(),
          .hovered = field.underMouse(),
          .enabled = looks_enabled(field) && !(line && line->isReadOnly()),
          .wrong = field.property(wrong_property).toBool()};
}

enum class LineKind { Framed, Search, Underlined };

class Line : public QLineEdit {
 public:
  Line(InputSize size, LineKind kind) : kind_(kind) {
    const Metrics& metrics = metrics_of(size);
    const bool framed = kind != LineKind::Underlined;
    padding_ = framed ? metrics.side_padding : 0;
    setFrame(false);
    setAttribute(Qt::WA_Hover);
    setAttribute(Qt::WA_MacShowFocusRect, false);
    setFixedHeight(framed ? metrics.height() : metrics.text.line_height + theme::spacing.space2);
    setFont(metrics.text.font());
    const int before = padding_ + (kind == LineKind::Search ? artwork::icon_sm + padding_ / 2 : 0);
    const bool left_to_right = layoutDirection() == Qt::LeftToRight;
    constexpr int own_margin = 2;  // which Qt adds
    setTextMargins((left_to_right ? before : padding_) - own_margin, 0,
                   (left_to_right ? padding_ : before) - own_margin, 0);
    setAlignment(QStyle::visualAlignment(layoutDirection(), Qt::AlignLeft));
    QPalette clear = palette();
    clear.setBrush(QPalette::Base, Qt::transparent);
    setPalette(clear);
  }

 protected:
  void paintEvent(QPaintEvent* event) override {
    QPainter painter(this);
    const FieldLook look = look_of(*this);
    if (kind_ == LineKind::Underlined) {
      paint_underline(painter, look);
    } else {
      paint_field(painter, rect(), look);
    }
    if (kind_ == LineKind::Search) paint_search_icon(painter);
    painter.end();
    QLineEdit::paintEvent(event);
  }

 private:
  void paint_underline(QPainter& painter, const FieldLook& look) const {
    if (!look.enabled || !(look.focused || look.wrong)) return;
    const theme::Color color = look.wrong ? theme::colors().border.danger : focus_ring_color();
    paint_line(painter, QRectF(0, height() - 1, width(), 1), color);
  }
  void paint_search_icon(QPainter& painter) const {
    const auto& colors = theme::colors();
    constexpr int side = artwork::icon_sm;
    const int left = layoutDirection() == Qt::LeftToRight ? padding_ : width() - padding_ - side;
    const QRectF box(left + 1, (height() - side) / 2.0 + 1, side - 2, side - 2);
    artwork::paint(painter, artwork::Icon::SearchOutline, box,
                   looks_enabled(*this) ? colors.text.secondary : colors.text.disabled);
  }

  LineKind kind_;
  int padding_;
};

// The frame around an area, which scrolls inside it.
class Area : public QPlainTextEdit {
 public:
  Area() {
    const Metrics& metrics = metrics_of(InputSize::Base);
    setFrameShape(NoFrame);
    setFont(metrics.text.font());
    setTabChangesFocus(true);
    // The area is as high as its text. A bar that comes and goes would have all of that laid out
    // anew.
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    viewport()->setAutoFillBackground(false);
    constexpr int document_margin = 4;  // which Qt adds
    const int side = metrics.side_padding - document_margin;
    const int top = metrics.top_padding - document_margin;
    setViewportMargins(side, top, side, top);
    setAttribute(Qt::WA_Hover);
  }

 protected:
  bool event(QEvent* event) override {
    if (event->type() == QEvent::Paint) {
      QPainter painter(this);
      paint_field(painter, rect(), look_of(*this));
      return true;
    }
    if (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut ||
        event->type() == QEvent::HoverEnter || event->type() == QEvent::HoverLeave) {
      update();
    }
    return QPlainTextEdit::event(event);
  }
};

}  // namespace

void paint_field(QPainter& painter, const QRectF& rectangle, const FieldLook& look) {
  const auto& colors = theme::colors();
  Box box{.fill = colors.bg.control, .border = colors.border.base, .radius = theme::radius().base};
  if (!look.enabled) {
    box.fill = colors.bg.muted;
  } else if (look.wrong) {
    box.border = colors.border.danger;
  } else if (look.focused) {
    box.border = colors.high_contrast ? colors.ring.focus : colors.ring.focus.with_alpha(0.5);
  } else if (look.hovered) {
    box.border = over(colors.ring.base, colors.bg.control);
  }
  if (look.enabled && look.focused) box.border_width = 1.5;
  paint_box(painter, rectangle, box);
}

InputBase::InputBase(const QString& label, QWidget* field, QWidget* parent)
    : QWidget(parent),
      field_(field),
      label_(new Text(label, theme::bold14)),
      error_(new Text({}, theme::body13.in(theme::danger_text))) {
  error_line_ = new QWidget;
  error_line_->setLayout(
      row({column({Gap{2},
                   icon_view(artwork::Icon::AttentionOutline, artwork::icon_sm, theme::danger_text),
                   Stretch{}}),
           Gap{theme::spacing.space4},
           {error_, 1}}));
  error_line_->layout()->setContentsMargins(0, theme::spacing.space4, 0, 0);
  error_line_->hide();
  auto* lines = column({label_, field, error_line_});
  label_->setContentsMargins(0, 0, 0, 0);
  if (label.isEmpty()) label_->hide();  // it has no parent yet, and would become a window
  label_->setBuddy(field);
  if (!label.isEmpty()) lines->insertSpacing(1, theme::spacing.space4);
  // Beside a taller neighbour the field stays under its label; an area takes the room.
  if (field->sizePolicy().verticalPolicy() == QSizePolicy::Fixed) lines->addStretch();
  setLayout(lines);
  setFocusProxy(field);
  field->setAccessibleName(label);
  setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Minimum);
}

void InputBase::set_validator(Validator validator) { validator_ = std::move(validator); }

bool InputBase::validate() {
  checks_changes_ = true;
  const auto problem = validator_ ? validator_(text()) : std::nullopt;
  set_error(problem.value_or(QString()));
  return !problem;
}

void InputBase::set_error(const QString& message) {
  if (error_->text() == message) return;
  error_->setText(message);
  error_line_->setVisible(!message.isEmpty());
  field_->setProperty(wrong_property, !message.isEmpty());
  field_->setAccessibleDescription(message);
  field_->update();
}

void InputBase::text_changed() {
  if (checks_changes_ && validator_) validate();
}

void InputBase::changeEvent(QEvent* event) {
  if (event->type() == QEvent::EnabledChange) field_->update();
  QWidget::changeEvent(event);
}

namespace {

Line* make_line(const QString& hint, InputSize size, LineKind kind) {
  auto* line = new Line(size, kind);
  line->setPlaceholderText(hint);
  return line;
}

}  // namespace

Input::Input(const QString& label, const QString& hint, InputSize size, QWidget* parent)
    : Input(label, make_line(hint, size, LineKind::Framed), parent) {}

Input::Input(const QString& label, QLineEdit* line, QWidget* parent)
    : InputBase(label, line, parent), line_(line) {
  connect(line_, &QLineEdit::textChanged, this, [this] { text_changed(); });
}

Input* Input::search(const QString& hint) {
  auto* input = new Input({}, make_line(hint, InputSize::Sm, LineKind::Search), nullptr);
  input->line_->setAccessibleName(hint);
  return input;
}

Input* Input::in_row(const QString& hint) {
  auto* input = new Input({}, make_line(hint, InputSize::Base, LineKind::Underlined), nullptr);
  input->line_->setAccessibleName(hint);
  return input;
}

void Input::set_text(const QString& text) {
  is_being_set_ = true;
  line_->setText(text);
  is_being_set_ = false;
}

// Qt's `textEdited` knows only of keys.
void Input::on_change(std::function<void(const QString&)> callback) {
  connect(line_, &QLineEdit::textChanged, this, [this, callback](const QString& text) {
    if (!is_being_set_) callback(text);
  });
}

void Input::on_submit(std::function<void(const QString&)> callback) {
  connect(line_, &QLineEdit::returnPressed, this, [this, callback] { callback(text()); });
}

InputArea::InputArea(const QString& label, const QString& hint, QWidget* parent)
    : InputArea(label, new Area, parent) {
  area_->setPlaceholderText(hint);
}

InputArea::InputArea(const QString& label, QPlainTextEdit* area, QWidget* parent)
    : InputBase(label, area, parent), area_(area) {
  connect(area_, &QPlainTextEdit::textChanged, this, [this] {
    fit_height();
    text_changed();
  });
  // While the mouse selects text beyond the edge of the page, each step of the page moves the
  // cursor on, and with it the page again.
  selection_pause_.setSingleShot(true);
  selection_pause_.setInterval(100);
  connect(&selection_pause_, &QTimer::timeout, this, [this] { show_cursor(); });
  const auto follow_cursor = [this] {
    if (QApplication::mouseButtons() == Qt::NoButton) return show_cursor();
    if (!selection_pause_.isActive()) selection_pause_.start();
  };
  // Once the area has its new height.
  connect(area_, &QPlainTextEdit::cursorPositionChanged, this, follow_cursor, Qt::QueuedConnection);
  area_->installEventFilter(this);
  fit_height();
}

// The lines also change with the width, and with what an input method composes. That moves the
// cursor without a signal.
bool InputArea::eventFilter(QObject* object, QEvent* event) {
  const bool is_composed = event->type() == QEvent::InputMethod;
  if (is_composed || event->type() == QEvent::Resize) {
    QTimer::singleShot(0, this, [this, is_composed] {  // once the area knows of it
      fit_height();
      if (is_composed) QTimer::singleShot(0, this, [this] { show_cursor(); });
    });
  }
  return InputBase::eventFilter(object, event);
}

// The area is as high as its text, so what scrolls is the page around it. Shows no more than the
// line, since a click must not move the text under the mouse.
void InputArea::show_cursor() {
  if (!area_->hasFocus()) return;
  const QRect cursor = area_->cursorRect();
  for (QWidget* around = parentWidget(); around; around = around->parentWidget()) {
    if (auto* page = qobject_cast<QScrollArea*>(around)) {
      const QPoint place = area_->viewport()->mapTo(page->widget(), cursor.center());
      page->ensureVisible(place.x(), place.y(), 0, cursor.height() / 2 + 1);
    }
  }
}

void InputArea::fit_height() {
  constexpr int least_lines = 8;
  const QFontMetricsF metrics(area_->font());
  const QTextDocument& text = *area_->document();
  double height = -text.documentMargin();  // which the last paragraph has below it
  for (QTextBlock block = text.begin(); block.isValid(); block = block.next())
    height += text.documentLayout()->blockBoundingRect(block).height();
  height = std::max(height, least_lines * std::ceil(metrics.lineSpacing()));
  const int padding = 2 * theme::spacing.space12 + 1;  // with less the area would scroll by a pixel
  area_->setMinimumHeight(static_cast<int>(std::ceil(height)) + padding);
}

}  // namespace components
