/*
 * Lays a dialog over a window as a child widget that covers all of it. The two static functions
 * build the content, wrap it in a Card that scrolls it, and hand that to the constructor, which
 * notes where the keyboard was, disables the widgets beside it and shows itself. close() undoes
 * this in two stages: the page is enabled at once, while the keyboard goes back and the object is
 * deleted after the fade. Sizes come from place(), which runs again when the window, the card or
 * the content changes.
 */
#include "components/modal.h"

#include <QApplication>
#include <QKeyEvent>
#include <QScrollArea>
#include <QScrollBar>
#include <QTimer>

#include "components/behind_dialog.h"
#include "components/divider.h"
#include "components/flow.h"
#include "components/keep_focus.h"
#include "components/layout.h"
#include "components/paint.h"
#include "components/text.h"
#include "texts/localizations.h"
#include "theme/current.h"

namespace components {
namespace {

constexpr int margin = theme::spacing.space16;
constexpr double most_height = 0.85;  // of the window's
constexpr double veil_opacity = 0.8;
// Transparent edge on each side of the card's widget. The shadow is painted there, so a card looks
// 48 narrower and lower than its geometry.
constexpr int shadow_room = 24;

// Has the footer end where the content does, which leaves room for the scroll bar.
void keep_in_line(QWidget& footer, const QScrollBar& bar) {
  // A range above 0 means that the content is higher than its view. Contents margins do not mirror
  // by themselves, so the side of the bar is chosen by hand for right-to-left.
  QObject::connect(&bar, &QScrollBar::rangeChanged, &footer, [&footer, &bar](int, int most) {
    const int beside = most > 0 ? bar.sizeHint().width() : 0;
    const bool left_to_right = footer.layoutDirection() == Qt::LeftToRight;
    footer.setContentsMargins(left_to_right ? 0 : beside, 0, left_to_right ? beside : 0, 0);
  });
}

// The card, with room around it for its shadow. Its content scrolls when the window is too low for
// it.
class Card : public QWidget {
 public:
  Card(QWidget* content, const ModalLook& look) : content_(content), footer_(look.footer) {
    auto* area = new QScrollArea;
    area->setFrameShape(QFrame::NoFrame);
    area->setWidgetResizable(true);
    area->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    if (!look.scroll_bar) area->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    area->setFocusPolicy(Qt::NoFocus);
    area->viewport()->setAutoFillBackground(false);
    area->setWidget(content);
    content->setAutoFillBackground(false);  // the area has just switched it on
    auto* parts = column({{area, 1}});
    if (footer_) {
      auto* line = new Divider([](auto& colors) { return colors.border.base; });
      line->setFixedHeight(1);
      parts->addWidget(line);
      parts->addWidget(footer_);
      keep_in_line(*footer_, *area->verticalScrollBar());
    }
    setLayout(parts);
    constexpr int edge = shadow_room + 1;
    layout()->setContentsMargins(edge, edge, edge, edge);
    // A widget that gets the keyboard focus is scrolled into view, once it has its place.
    connect(qApp, &QApplication::focusChanged, area, [area, content](QWidget*, QWidget* now) {
      if (!now || !content->isAncestorOf(now)) return;
      // The wait of 0 lets pending layout happen first. With `now` as its context, the call is
      // dropped if that widget is deleted meanwhile.
      QTimer::singleShot(0, now, [area, now] { area->ensureWidgetVisible(now); });
    });
  }

  QWidget* content() const { return content_; }

  // `width` counts the shadow: 548 leaves 498 for the content after 25 on each side, which are 24
  // of shadow and 1 of border. The same 50 are added to the height, with 1 more for the divider if
  // there is a footer.
  int height_for(int width) const {
    constexpr int edges = 2 * (shadow_room + 1);
    const int inner = width - edges;
    const auto height_of = [inner](const QWidget& part) {
      return part.hasHeightForWidth() ? part.heightForWidth(inner) : part.sizeHint().height();
    };
    const int height = std::max(height_of(*content_), content_->minimumSizeHint().height());
    return height + (footer_ ? 1 + height_of(*footer_) : 0) + edges;
  }

 protected:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    const auto& colors = theme::colors();
    const double radius = theme::radius().lg;
    const QRectF box = rect().adjusted(shadow_room, shadow_room, -shadow_room, -shadow_room);
    paint_shadow(painter, box, radius, theme::dialog_shadow);
    paint_box(painter, box,
              {.fill = colors.bg.base, .border = colors.border.base, .radius = radius});
  }
  void mousePressEvent(QMouseEvent* event) override {
    event->accept();
  }  // it is no click on the veil

 private:
  QWidget* content_;
  QWidget* footer_;  // may be null
};

ButtonColors close_button_colors() {
  const auto& colors = theme::colors();
  return {colors.text.primary, colors.bg.base, colors.bg.base, colors.ring.base};
}

// `body` and `close_button` may be null, and then their gaps are left out too. The widgets get
// their parent when the layout is set on `content`.
QWidget* make_content(const QString& title, QWidget* body, Button* close_button,
                      const std::vector<ModalAction>& actions, const ModalLook& look) {
  auto* heading = new Text(title, look.title);
  // The first line of the title stands beside the middle of the close button.
  const int above = close_button ? (theme::height.base - look.title.line_height) / 2 : 0;
  auto* header = row({{column({Gap{std::max(above, 0)}, heading, Stretch{}}), 1}});
  if (close_button) {
    header->addSpacing(theme::spacing.space8);
    header->addWidget(close_button, 0, Qt::AlignTop);
  }
  auto* lines = column({header});
  if (body) {
    lines->addSpacing(theme::spacing.space16);
    lines->addWidget(body);
  }
  if (!actions.empty()) {
    lines->addSpacing(theme::spacing.space32);
    auto* buttons =
        new WrapRow(theme::spacing.space8, theme::spacing.space8, WrapRow::Lines::trailing);
    for (const auto& action : actions) {
      auto* button = new Button(action.label, action.variant);
      // The action is copied, since the vector is gone by the time of a click. close() merely
      // starts the leaving, so the button still exists when `press` runs, and a dialog opened
      // there finds this one leaving.
      on_click(button, [button, action] {
        if (action.closes) Modal::containing(button).close();
        if (action.press) action.press();
      });
      buttons->addWidget(button);
    }
    lines->addLayout(buttons);
  }
  lines->setContentsMargins(look.padding);
  auto* content = new QWidget;
  content->setLayout(lines);
  return content;
}

}  // namespace

QPointer<Modal> Modal::show(QWidget* context, const QString& title, QWidget* content,
                            std::vector<ModalAction> actions, const ModalLook& look) {
  auto* close_button = new Button(artwork::Icon::XExitOutline, texts::current().close(),
                                  ButtonVariant::Secondary, ButtonSize::Base);
  close_button->set_icon_side(artwork::icon_xs);
  close_button->set_colors(close_button_colors);
  auto* modal =
      new Modal(context->window(),
                new Card(make_content(title, content, close_button, actions, look), look), look);
  modal->setAccessibleName(title);
  modal->end_with(context);
  on_click(close_button, [modal] { modal->close(); });
  return modal;
}

QPointer<Modal> Modal::show_message(QWidget* context, const QString& title, const QString& text,
                                    std::vector<ModalAction> actions) {
  const ModalLook look;
  auto* body = text.isEmpty() ? nullptr : new Text(text, theme::body14_secondary);
  auto* modal = new Modal(context->window(),
                          new Card(make_content(title, body, nullptr, actions, look), look), look);
  modal->setAccessibleName(title);
  modal->end_with(context);
  return modal;
}

// Walks up the parents until one is a Modal. `part` must stand in a dialog, for the walk has no
// other end.
Modal& Modal::containing(QWidget* part) {
  auto* dialog = dynamic_cast<Modal*>(part);
  return dialog ? *dialog : containing(part->parentWidget());
}

// The focus is noted before disable_page(), because a disabled widget loses it. The geometry is
// set before the dialog is shown.
Modal::Modal(QWidget* window, QWidget* card, const ModalLook& look)
    : QWidget(window), card_(card), look_(look), appear_(new Appear(card, 0.95)) {
  // One dialog may lead to another: the keyboard returns to where it was before both.
  QWidget* focused = window->focusWidget();
  if (auto* last = dynamic_cast<Modal*>(focused); last && last->appear_->is_leaving()) {
    had_focus_ = last->had_focus_;
  } else {
    // From the control outward to the window, so that the first entry still alive is the nearest
    // one.
    for (; focused; focused = focused->parentWidget()) had_focus_.emplace_back(focused);
  }
  card->setParent(this);
  setFocusPolicy(Qt::StrongFocus);
  window->installEventFilter(this);
  static_cast<Card*>(card)->content()->installEventFilter(this);
  appear_->on_step([this] { update(); });
  place();
  disable_page();
  QWidget::show();
  raise();
  setFocus();
  focusNextChild();
  appear_->enter();
}

// Covers a dialog that is deleted without close(). After close() the list is empty and nothing
// happens.
Modal::~Modal() { enable_page(); }

void Modal::end_with(const QWidget* context) {
  connect(context, &QObject::destroyed, this, [this] {
    hide();  // nothing can be pressed any more
    deleteLater();
  });
}

void Modal::close() {
  if (appear_->is_leaving()) return;
  // The dialog's buttons cannot be pressed again while it leaves, neither by mouse nor by keys.
  setAttribute(Qt::WA_TransparentForMouseEvents);
  setFocus();
  enable_page();  // now, and not when a next dialog needs it disabled
  // Emptied before the call, so that the callback cannot run twice.
  if (const auto closed = std::exchange(closed_, {})) closed();
  appear_->leave([this] {
    const bool has_focus = window()->focusWidget() == this;  // and nothing else has taken it
    hide();
    std::erase(had_focus_, nullptr);
    if (has_focus && !had_focus_.empty()) return_focus(had_focus_.front());
    deleteLater();
  });
}

// In a window of 1000 by 1000 with a look 500 wide, the card's widget is 548 wide and stands at x
// 226. Its height is at most 850 + 48 = 898, beyond which the content scrolls.
void Modal::place() {
  setGeometry(parentWidget()->rect());
  const int width = std::min(look_.width, this->width() - 2 * margin) + 2 * shadow_room;
  const int most = static_cast<int>(height() * most_height) + 2 * shadow_room;
  const int height = std::min(static_cast<Card*>(card_)->height_for(width), most);
  card_->setGeometry((this->width() - width) / 2, (this->height() - height) / 2, width, height);
}

// Direct children are enough, as theirs go with them. A widget that is already disabled is not
// listed, so enable_page() leaves it as it was; that is how a dialog over a dialog keeps the page
// disabled.
void Modal::disable_page() {
  for (QObject* child : parentWidget()->children()) {
    auto* widget = qobject_cast<QWidget*>(child);
    if (!widget || widget == this || widget->isWindow() || !widget->isEnabled()) continue;
    // Marked before it is disabled, and unmarked after it is enabled, so that it is at no moment
    // disabled by the dialog without the mark.
    widget->setProperty(behind_dialog_property, true);
    widget->setEnabled(false);
    disabled_.emplace_back(widget);
  }
}

void Modal::enable_page() {
  for (const auto& widget : std::exchange(disabled_, {})) {
    if (!widget) continue;
    widget->setEnabled(true);
    widget->setProperty(behind_dialog_property, {});
  }
}

bool Modal::event(QEvent* event) {
  // Qt sends ShortcutOverride before a key press. Accepting it keeps Escape from a shortcut
  // elsewhere and has it arrive as a key press, which then closes.
  if (event->type() == QEvent::KeyPress || event->type() == QEvent::ShortcutOverride) {
    const auto* key = static_cast<QKeyEvent*>(event);
    if (key->key() == Qt::Key_Escape && key->modifiers() == Qt::NoModifier) {
      if (event->type() == QEvent::KeyPress) close();
      event->accept();
      return true;
    }
  }
  if (event->type() == QEvent::MouseButtonPress) {
    close();
    return true;
  }
  // Sent here when the card wants another size, as the dialog has no layout of its own.
  if (event->type() == QEvent::LayoutRequest) place();
  return QWidget::event(event);
}

bool Modal::eventFilter(QObject* object, QEvent* event) {
  const bool is_window = object == parentWidget();
  if (event->type() == (is_window ? QEvent::Resize : QEvent::LayoutRequest)) place();
  return QWidget::eventFilter(object, event);
}

void Modal::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.fillRect(
      rect(), QColor(theme::colors().bg.sunken.with_alpha(veil_opacity * appear_->progress())));
}

}  // namespace components
