/*
 * Offers two texts that can be copied with a button. `CopyableText` draws its button only while
 * the pointer, the focus or a recent copy calls for it, and `place()` lays out both parts again
 * whenever one of these changes. `ClipboardText` has a frame and a square button that is always
 * drawn, whose icons slide from copy to a check mark. Both put the text on the clipboard, change
 * the button's accessible name and go back when a timer ends.
 */
#include "components/copy_text.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QStyle>
#include <QTimerEvent>

#include "components/layout.h"
#include "components/paint.h"
#include "components/tooltip.h"
#include "texts/localizations.h"
#include "theme/current.h"

namespace components {
namespace {

constexpr int copied_ms = 2000;
constexpr int clipboard_copied_ms = 3000;
constexpr int slide_ms = 200;
constexpr int most_text_width = 240;

// The square at the end of a `ClipboardText`.
class SlidingButton : public QAbstractButton, public HasFocusRing {
 public:
  explicit SlidingButton(Text* text) {
    setFixedSize(theme::height.lg, theme::height.lg);
    setCursor(Qt::PointingHandCursor);
    setFocusPolicy(Qt::StrongFocus);
    setAccessibleName(texts::current().copy());
    set_tooltip(this, texts::current().copy());
    slide_.setDuration(slide_ms);
    slide_.setEasingCurve(QEasingCurve::InOutQuad);
    slide_.setStartValue(0.0);
    slide_.setEndValue(1.0);
    connect(&slide_, &QVariantAnimation::valueChanged, this, [this] { update(); });
    // The text is read at the moment of the press, so the button copies what the widget holds
    // then. The widget has to live as long as the button; both belong to the same `ClipboardText`.
    on_click(this, [this, text] {
      QGuiApplication::clipboard()->setText(text->text());
      show_copied(true);
    });
  }
  double corner_radius() const override { return theme::radius().md; }

 protected:
  bool event(QEvent* event) override {
    return press_by_return(*this, event) || QAbstractButton::event(event);
  }

  // This button starts one timer only, so the event's number is not checked.
  void timerEvent(QTimerEvent*) override { show_copied(false); }

  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    const auto& colors = theme::colors();
    const double radius = theme::radius().md;
    // The corners at the outer end are the frame's.
    const bool left_to_right = layoutDirection() == Qt::LeftToRight;
    // The box reaches past the inner edge by its radius, and the clip cuts that part off, so it
    // looks square there. With a radius of 8, left to right, it begins at -8 and its left corners
    // end at 0. The 1 on the other sides leaves the frame's border free.
    const QRectF box =
        QRectF(rect()).adjusted(left_to_right ? -radius : 1, 1, left_to_right ? -1 : radius, -1);
    if (underMouse()) {
      painter.setClipRect(rect());
      paint_box(painter, box, {.fill = colors.bg.hover, .radius = radius - 1});
    }
    const double line = left_to_right ? 0 : width() - 1;
    paint_line(painter, QRectF(line, 1, 1, height() - 2), colors.border.base);
    // The icons slide through the frame's top and bottom lines, which this clip keeps clear.
    painter.setClipRect(rect().adjusted(0, 1, 0, -1));
    // With a height of 36 and the slide halfway, the shift is 18: the copy icon is 18 above the
    // middle and the check mark 18 below it.
    const double shift = slide_.currentValue().toDouble() * height();
    auto middle = [&](double side, double down) {
      return QRectF((width() - side) / 2, (height() - side) / 2 + down, side, side);
    };
    artwork::paint(painter, artwork::Icon::CopyDuplicateOutline, middle(artwork::icon_sm, -shift),
                   colors.text.primary);
    artwork::paint(painter, artwork::Icon::OkCheckOutline,
                   middle(artwork::icon_sm, height() - shift), colors.text.primary);
  }

 private:
  void show_copied(bool copied) {
    if (copied) {
      // Another press starts the time anew, so the check mark stays for the full span after the
      // last one.
      shown_.start(clipboard_copied_ms, this);
    } else {
      // A QBasicTimer repeats until it is stopped.
      shown_.stop();
    }
    setAccessibleName(copied ? texts::current().copied() : texts::current().copy());
    slide_.setDirection(copied ? QAbstractAnimation::Forward : QAbstractAnimation::Backward);
    // A press while the check mark is already in place would otherwise play the slide again from
    // its beginning.
    if (slide_.currentValue().toDouble() != (copied ? 1 : 0)) slide_.start();
  }

  QVariantAnimation slide_;
  QBasicTimer shown_;
};

}  // namespace

CopyableText::CopyableText(const QString& text, const theme::TextStyle& style, QWidget* parent)
    : QWidget(parent),
      text_(new Text({}, style, this)),
      button_(new Button(artwork::Icon::CopyDuplicateOutline, texts::current().copy(),
                         ButtonVariant::Ghost, ButtonSize::Xs, this)) {
  text_->limit_lines(1);
  text_->align(Qt::AlignLeading | Qt::AlignVCenter);
  // The button is always there for the keyboard and screen readers, but is drawn only when it is
  // wanted.
  button_->set_colors([this] {
    ButtonColors colors = colors_of(ButtonVariant::Ghost);
    // The foreground is transparent as well, so the icon vanishes while the button still takes
    // clicks and focus.
    if (!shows_button()) colors = {theme::transparent, theme::transparent, theme::transparent};
    return colors;
  });
  // Focus changes reach only the button itself, so the filter is what lets this widget lay itself
  // out again.
  button_->installEventFilter(this);
  set_tooltip(button_, texts::current().copy());
  on_click(button_, [this] { copy(); });
  setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
  set_text(text);
}

// An empty text is replaced by a notice, and the button is hidden since there is nothing to copy.
void CopyableText::set_text(const QString& text) {
  is_missing_ = text.isEmpty();
  text_->setText(is_missing_ ? QString(texts::current().notAvailable()) : text);
  button_->setVisible(!is_missing_);
  updateGeometry();
  place();
}

void CopyableText::stand_at_end(bool is_at_end) {
  is_at_end_ = is_at_end;
  place();
}

QSize CopyableText::sizeHint() const {
  // The button adds nothing to the width. It stands in spare room after the text if there is any,
  // or else over the text's end.
  return {text_->sizeHint().width(),
          std::max(text_->sizeHint().height(), button_->sizeHint().height())};
}

QSize CopyableText::minimumSizeHint() const {
  return {button_->sizeHint().width(), sizeHint().height()};
}

bool CopyableText::shows_button() const {
  return underMouse() || button_->hasFocus() || copied_.isActive();
}

// With a width of 100 and a button of 20, a text of 60 has the button right after it, at 60. A
// text of 95 has it at 80 and is shortened to 80 while the button shows; otherwise it keeps its
// 95.
void CopyableText::place() {
  const int side = button_->sizeHint().width();
  const int text_end = std::min(width(), text_->sizeHint().width());
  const QRect all(0, 0, width(), height());
  const QRect button(std::min(text_end, width() - side), (height() - side) / 2, side, side);
  const QRect text(0, 0, shows_button() ? button.left() : text_end, height());
  // Standing at the end turns the direction round, so in a right-to-left layout it means left to
  // right.
  const bool is_mirrored = (layoutDirection() == Qt::RightToLeft) != is_at_end_;
  const auto direction = is_mirrored ? Qt::RightToLeft : Qt::LeftToRight;
  text_->setGeometry(QStyle::visualRect(direction, all, text));
  button_->setGeometry(QStyle::visualRect(direction, all, button));
  // The colours may have changed although the place has not, and then `setGeometry` alone would
  // not repaint.
  button_->update();
}

void CopyableText::copy() {
  QGuiApplication::clipboard()->setText(text());
  // The timer must run before `place()`, which asks `shows_button()` and so keeps the check mark
  // in view after the pointer has left.
  copied_.start(copied_ms, this);
  button_->set_icon(artwork::Icon::OkCheckOutline);
  button_->setAccessibleName(texts::current().copied());
  place();
}

void CopyableText::timerEvent(QTimerEvent* event) {
  if (event->timerId() != copied_.timerId()) return;
  // Stopped before `place()`, so the button can disappear if neither the pointer nor the focus
  // holds it.
  copied_.stop();
  button_->set_icon(artwork::Icon::CopyDuplicateOutline);
  button_->setAccessibleName(texts::current().copy());
  place();
}

void CopyableText::resizeEvent(QResizeEvent*) { place(); }
void CopyableText::enterEvent(QEnterEvent*) { place(); }
void CopyableText::leaveEvent(QEvent*) { place(); }

bool CopyableText::eventFilter(QObject* object, QEvent* event) {
  if (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut) place();
  return QWidget::eventFilter(object, event);
}

ClipboardText::ClipboardText(const QString& text, QWidget* parent)
    : QWidget(parent), text_(new Text(text, theme::body12)) {
  text_->limit_lines(1);
  text_->align(Qt::AlignLeading | Qt::AlignVCenter);
  text_->setMaximumWidth(most_text_width);
  // A text wider than the limit is cut to one line, and the tooltip gives it in full.
  set_tooltip(text_, text);
  auto* line = row(
      {Gap{theme::spacing.space12}, text_, Gap{theme::spacing.space12}, new SlidingButton(text_)});
  setLayout(line);
  setFixedHeight(theme::height.lg);
  // The frame may shrink but does not grow beyond its content.
  setSizePolicy(QSizePolicy::Maximum, QSizePolicy::Fixed);
}

void ClipboardText::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const auto& colors = theme::colors();
  paint_box(painter, rect(),
            {.fill = colors.bg.base, .border = colors.border.base, .radius = theme::radius().md});
}

}  // namespace components
