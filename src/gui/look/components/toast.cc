/*
 * Shows notices as children of the window they belong to, and stacks them. No list is kept: the
 * window's children of this type, sorted by `number_`, are the stack. `show` makes a toast, places
 * it and starts its animation; from then on each step of an animation and each resize of the
 * window places the whole stack again. The timer or the close button ends in `dismiss`, which
 * plays the animation backwards out and then deletes the toast.
 */
#include "components/toast.h"

#include <QAccessible>
#include <QEvent>
#include <QTimerEvent>

#include "components/button.h"
#include "components/layout.h"
#include "components/paint.h"
#include "components/surface.h"
#include "components/text.h"
#include "texts/localizations.h"
#include "theme/current.h"

namespace components {
namespace {

constexpr int life_ms = 5000;
constexpr int widest_at_bottom = 395;  // a wider window has its toasts at the top
constexpr int margin = theme::spacing.space16;
constexpr int top_margin = theme::spacing.space40;
constexpr int stack_gap = theme::spacing.space8;
// The widget is larger than the visible box by this much on each side, since it cannot paint
// outside itself. Sizes and margins below add or subtract it.
constexpr int shadow_room = 24;
constexpr int below_edge = theme::spacing.space8;  // of the close button, which is nearer to it

struct ToastLook {
  theme::ColorOf foreground;
  std::optional<artwork::Icon> icon;
};

ToastLook look_of(ToastVariant variant) {
  using artwork::Icon;
  switch (variant) {
    case ToastVariant::Default:
      return {[](auto& colors) { return colors.text.primary; }, {}};
    case ToastVariant::Success:
      return {[](auto& colors) { return colors.text.success; }, Icon::YesCheckSolid};
    case ToastVariant::Alert:
      return {[](auto& colors) { return colors.text.warning; }, Icon::AttentionSolid};
    case ToastVariant::Error:
      return {[](auto& colors) { return colors.text.danger; }, Icon::AttentionSolid};
    case ToastVariant::Informational:
      return {[](auto& colors) { return colors.text.info; }, Icon::InfoSolid};
  }
  return {};
}

// Values, where `ToastLook` has a function: these are worked out in each paint, while the
// foreground is handed to child widgets that stay.
struct ToastColors {
  theme::Color tint;
  theme::Color border;
  double border_width = 0.3;
};

ToastColors colors_of(ToastVariant variant) {
  const auto& [bg, ring] = std::tie(theme::colors().bg, theme::colors().ring);
  constexpr double tint = 0.05;
  switch (variant) {
    case ToastVariant::Default:
      // No tint, and a full pixel of border, which is faint except in high contrast.
      return {theme::transparent,
              theme::colors().high_contrast ? ring.strong : ring.strong.with_alpha(0.1), 1};
    case ToastVariant::Success:
      return {bg.success.with_alpha(tint), ring.success};
    case ToastVariant::Alert:
      return {bg.warning.with_alpha(tint), ring.warning};
    case ToastVariant::Error:
      return {bg.danger.with_alpha(tint), ring.danger};
    case ToastVariant::Informational:
      return {bg.info.with_alpha(tint), ring.info};
  }
  return {};
}

// Qt counts a minimised window as visible, so both have to be asked.
bool can_be_seen(const QWidget& window) { return window.isVisible() && !window.isMinimized(); }

}  // namespace

QPointer<Toast> Toast::show(QWidget* context, const ToastContent& content) {
  QWidget* window = context->window();
  // Some notices come every day, and a window may be closed for weeks.
  if (!can_be_seen(*window)) {
    // While nobody can see the window, a repeated message replaces its earlier toast and does not
    // pile up. The accessible name holds the message, so a different description does not matter.
    // `latest_first` returns a list of its own, so deleting children in this loop does not disturb
    // it.
    for (Toast* earlier : latest_first(window))
      if (earlier->accessibleName() == content.message) delete earlier;
  }
  auto* toast = new Toast(window, content);
  // Named in full because the static `show` hides the one of `QWidget`.
  toast->QWidget::show();
  // Gives the toast its size and place before its animation starts.
  place_all(window);
  toast->appear_->enter();
  QAccessibleEvent alert(toast, QAccessible::Alert);
  QAccessible::updateAccessibility(&alert);
  // The pointer becomes null when the toast is deleted, so callers have to check it before
  // `dismiss`.
  return toast;
}

Toast::Toast(QWidget* window, const ToastContent& content)
    : QWidget(window), variant_(content.variant), appear_(new Appear(this)) {
  static int made = 0;
  number_ = ++made;
  const ToastLook look = look_of(variant_);
  auto* line = row({});
  // The caller's icon goes before the variant's. With neither, as in a plain `Default`, no room is
  // left for one.
  if (const auto icon = content.icon ? content.icon : look.icon) {
    line->addLayout(column(
        {Gap{below_edge + 2}, icon_view(*icon, artwork::icon_base, look.foreground), Stretch{}}));
    line->addSpacing(theme::spacing.space8);
  }
  auto* texts =
      column({Gap{below_edge}, new Text(content.message, theme::bold16.in(look.foreground))});
  if (!content.description.isEmpty()) {
    texts->addSpacing(theme::spacing.space4);
    texts->addWidget(new Text(content.description, theme::body14_secondary));
  }
  line->addLayout(texts, 1);
  line->addSpacing(theme::spacing.space16);
  auto* close_button = new Button(artwork::Icon::XExitOutline, texts::current().close(),
                                  ButtonVariant::Ghost, ButtonSize::Xs);
  close_button->set_padding(2);
  close_button->set_colors([] {
    const auto& colors = theme::colors();
    return ButtonColors{colors.text.secondary, theme::transparent,
                        colors.bg.inverse.with_alpha(0.1)};
  });
  on_click(close_button, [this] { dismiss(); });
  line->addWidget(close_button, 0, Qt::AlignTop);
  constexpr int inset = shadow_room + theme::spacing.space16;
  constexpr int near_corner = shadow_room + theme::spacing.space8;
  // Top and right are narrower for the close button; `below_edge` makes up for it above the icon
  // and the texts.
  line->setContentsMargins(inset, near_corner, near_corner, inset);
  setLayout(line);
  setAccessibleName(content.message);
  // A step moves the whole stack, because the others make room for this toast as it comes and
  // goes.
  appear_->on_step([window] { place_all(window); });
  window->installEventFilter(this);
  life_.start(life_ms, this);
}

void Toast::dismiss() {
  // Besides stopping a second dismissal, this marks the toast as leaving: `eventFilter` starts the
  // timer again only where it is active.
  life_.stop();
  // Deleted later, since this runs within a call from `appear_`, which belongs to the toast.
  appear_->leave([this] { deleteLater(); });
}

std::vector<Toast*> Toast::latest_first(const QWidget* window) {
  std::vector<Toast*> toasts;
  // These are direct children only, which is why a toast's parent has to be the window itself.
  for (QObject* child : window->children()) {
    if (auto* toast = dynamic_cast<Toast*>(child)) toasts.push_back(toast);
  }
  std::ranges::sort(toasts, std::ranges::greater{}, &Toast::number_);
  return toasts;
}

void Toast::place_all(QWidget* window) {
  // At a width of 395 the stack is at the bottom, at 396 at the top.
  const bool at_top = window->width() > widest_at_bottom;
  int edge = at_top ? top_margin : window->height() - margin;
  // Each toast gets the edge that the one before it returns, so the order of the list is the order
  // on the screen.
  for (Toast* toast : latest_first(window)) edge = toast->place(edge, at_top);
}

int Toast::place(int edge, bool at_top) {
  const int room = parentWidget()->width() - 2 * margin;
  // The hint includes the room for the shadow: of 348 pixels, 300 are the box. A narrow window
  // limits it further.
  const int width = std::min(sizeHint().width() - 2 * shadow_room, room);
  const int outer_width = width + 2 * shadow_room;
  const int height =
      (hasHeightForWidth() ? heightForWidth(outer_width) : sizeHint().height()) - 2 * shadow_room;
  const double there = appear_->progress();
  // The toast slides in from beyond the edge by its own height, and the others make room meanwhile.
  const double hidden = (1 - there) * height;
  // For a height of 60, half way in, 30 are hidden. From an edge of 40 at the top the box begins
  // at 10; from one of 600 at the bottom, at 570.
  const double top = at_top ? edge - hidden : edge - height + hidden;
  setGeometry((parentWidget()->width() - outer_width) / 2,
              static_cast<int>(std::lround(top)) - shadow_room, outer_width,
              height + 2 * shadow_room);
  // Above the window's other children. As the latest is raised first, older toasts lie over it
  // while it slides in.
  raise();
  // Grows with the animation, so the others move smoothly: a height of 60 and a gap of 8 take 34
  // at half way, and 68 at the end.
  const int taken = static_cast<int>(std::lround((height + stack_gap) * there));
  return at_top ? edge + taken : edge - taken;
}

void Toast::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  const auto& colors = theme::colors();
  const ToastColors look = colors_of(variant_);
  const double radius = theme::radius().lg;
  const QRectF box = rect().adjusted(shadow_room, shadow_room, -shadow_room, -shadow_room);
  const theme::Color base =
      variant_ == ToastVariant::Informational ? colors.bg.control : colors.bg.base;
  paint_shadow(painter, box, radius, theme::dialog_shadow);
  // The opaque base comes first, because the tint drawn over it is just 5 percent and would let
  // the window show through.
  paint_box(painter, box, {.fill = base, .radius = radius});
  // A line thinner than a pixel is a fainter one.
  const theme::Color border = look.border_width < 1 && !colors.high_contrast
                                  ? look.border.faded(std::max(look.border_width, 0.5))
                                  : look.border;
  paint_box(painter, box, {.fill = look.tint, .border = border, .radius = radius});
}

void Toast::timerEvent(QTimerEvent* event) {
  // The timer repeats until it is stopped, so a toast that cannot be seen now gets another 5
  // seconds and is asked again.
  if (event->timerId() == life_.timerId() && can_be_seen(*parentWidget())) dismiss();
}

bool Toast::eventFilter(QObject* object, QEvent* event) {
  if (object == parentWidget() && event->type() == QEvent::Resize) place_all(parentWidget());
  // The user comes back to the window.
  const bool is_opened =
      event->type() == QEvent::Show || event->type() == QEvent::WindowStateChange;
  // The full time begins anew, but not for a toast that is already leaving.
  if (object == parentWidget() && is_opened && life_.isActive()) life_.start(life_ms, this);
  return QWidget::eventFilter(object, event);
}

}  // namespace components
