/*
 * Adapts Qt's Fusion style to the theme, chiefly for menus and scroll bars, and installs it for
 * the application. Menus are windows with room for a shadow around the visible box, so metrics,
 * mask and painting all reckon with the same room. Scroll bars get their geometry from one
 * function, which serves both painting and Qt's questions about their parts. What is not handled
 * here goes on to Fusion.
 */
#include "components/style.h"

#include <QApplication>
#include <QMenu>
#include <QPainter>
#include <QPainterPath>
#include <QProxyStyle>
#include <QStyleFactory>
#include <QStyleOption>
#include <QTextCharFormat>

#include "artwork/icon.h"
#include "components/accessibility.h"
#include "components/double_click.h"
#include "components/draw_text.h"
#include "components/focus_ring.h"
#include "components/paint.h"
#include "components/toolkit_texts.h"
#include "components/window_shape.h"
#include "theme/current.h"

namespace components {
namespace {

// How Qt's own widgets look. Colours come from the palette and the tokens.
class Style : public QProxyStyle {
 public:
  Style() : QProxyStyle(QStyleFactory::create("Fusion")) {}

  int pixelMetric(PixelMetric metric, const QStyleOption* option,
                  const QWidget* widget) const override {
    switch (metric) {
      case PM_MenuHMargin:
      case PM_MenuVMargin:
        // The room for the shadow and one pixel of border, so that the items lie inside the
        // painted box.
        return menu_shadow_room + 1;
      case PM_MenuPanelWidth:
        // The margins above already count the border.
        return 0;
      case PM_ScrollBarExtent:
        return 10;
      case PM_ScrollBarSliderMin:
        return 32;
      default:
        return QProxyStyle::pixelMetric(metric, option, widget);
    }
  }

  int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                QStyleHintReturn* more) const override {
    if (hint == SH_ScrollBar_ContextMenu) return 0;  // a Mac has none
    if (hint == SH_TextControl_FocusIndicatorTextCharFormat) {
      if (auto* format = qstyleoption_cast<QStyleHintReturnVariant*>(more)) {
        QTextCharFormat ring;
        ring.setProperty(QTextFormat::OutlinePen, QPen(QColor(focus_ring_color()), 2));
        // Qt reads the format from here, and the 1 returned below tells it that there is one.
        format->variant = ring;
      }
      return 1;
    }
    if (hint == SH_Menu_Mask) {
      if (auto* mask = qstyleoption_cast<QStyleHintReturnMask*>(more))
        mask->region = mask_to(box_of_menu(option->rect), theme::radius().md, option->rect.size());
      return 1;
    }
    return QProxyStyle::styleHint(hint, option, widget, more);
  }

  void drawComplexControl(ComplexControl control, const QStyleOptionComplex* option,
                          QPainter* painter, const QWidget* widget) const override {
    if (control == CC_ScrollBar)
      return draw_scroll_bar(*static_cast<const QStyleOptionSlider*>(option), *painter, widget);
    QProxyStyle::drawComplexControl(control, option, painter, widget);
  }

  void polish(QWidget* widget) override {
    QProxyStyle::polish(widget);
    if (!qobject_cast<QMenu*>(widget)) return;
    // The window is larger than the visible box, so what lies around the box must be able to show
    // through. Frame and system shadow are turned off because draw_menu paints its own.
    widget->setAttribute(Qt::WA_TranslucentBackground);
    widget->setWindowFlags(widget->windowFlags() | Qt::FramelessWindowHint |
                           Qt::NoDropShadowWindowHint);
  }

  void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override {
    // Needs the widget for its size, so it must not be null here.
    if (element == PE_PanelMenu) return draw_menu(*painter, *widget);
    // The border is already painted together with the panel.
    if (element == PE_FrameMenu) return;
    QProxyStyle::drawPrimitive(element, option, painter, widget);
  }

  void drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                   const QWidget* widget) const override {
    // Leaves what draw_menu painted there to be seen.
    if (element == CE_MenuEmptyArea) return;
    const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
    const auto* menu = qobject_cast<const QMenu*>(widget);
    // The casts give null for other options and widgets, and those items are drawn by Fusion.
    if (element == CE_MenuItem && item && menu) return draw_menu_item(*painter, *item, *menu);
    QProxyStyle::drawControl(element, option, painter, widget);
  }

  // Adds up the same parts that draw_menu_item places, so a change to one usually needs the same
  // change in the other.
  QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& size,
                         const QWidget* widget) const override {
    const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
    if (type != CT_MenuItem || !item)
      return QProxyStyle::sizeFromContents(type, option, size, widget);
    if (item->menuItemType == QStyleOptionMenuItem::Separator) return {1, 1};
    // Qt puts the shortcut after a tab and marks the access key with an ampersand: "&Copy\tCtrl+C"
    // gives "Copy" and "Ctrl+C".
    const auto words = QString(item->text).remove('&').split('\t');
    const QFontMetrics metrics(theme::body14.font());
    int width = 2 * menu_item_padding + metrics.horizontalAdvance(words[0]);
    if (!item->icon.isNull()) width += artwork::icon_sm + menu_icon_gap;
    if (words.size() > 1) width += theme::spacing.space24 + metrics.horizontalAdvance(words[1]);
    // An item that can be checked keeps room for the mark even while unchecked, so its width does
    // not change with its state.
    if (item->checkType != QStyleOptionMenuItem::NotCheckable)
      width += artwork::icon_sm + menu_icon_gap;
    return {width, theme::body14.line_height + 2 * theme::spacing.space6};
  }

  QRect subControlRect(ComplexControl control, const QStyleOptionComplex* option, SubControl part,
                       const QWidget* widget) const override {
    if (control != CC_ScrollBar) return QProxyStyle::subControlRect(control, option, part, widget);
    return scroll_bar_part(*static_cast<const QStyleOptionSlider*>(option), part, widget);
  }

 private:
  static constexpr int menu_item_padding = theme::spacing.space8;
  static constexpr int menu_icon_gap = theme::spacing.space8;

  static QRectF box_of_menu(const QRect& menu) {
    constexpr int room = menu_shadow_room;
    return menu.adjusted(room, room, -room, -room);
  }

  static void draw_menu(QPainter& painter, const QWidget& menu) {
    const auto& colors = theme::colors();
    const QRectF box = box_of_menu(menu.rect());
    paint_ground(painter, menu, colors.border.base);
    const double radius = theme::radius().md;
    paint_shadow(painter, box, radius, theme::popup_shadow);
    paint_box(painter, box,
              {.fill = colors.bg.base, .border = colors.border.base, .radius = radius});
  }

  // Works out icon, mark and words from left to right and mirrors each with visualRect for
  // languages written the other way.
  void draw_menu_item(QPainter& painter, const QStyleOptionMenuItem& item,
                      const QMenu& menu) const {
    const auto& colors = theme::colors();
    if (item.menuItemType == QStyleOptionMenuItem::Separator) {
      return paint_line(painter, item.rect, colors.border.base);
    }
    painter.save();
    const bool enabled = item.state & State_Enabled;
    if (enabled && item.state & State_Selected) {
      // The first and the last item follow the corners of the menu.
      const int inset = menu_shadow_room + 1;
      QPainterPath inside;
      inside.addRoundedRect(menu.rect().adjusted(inset, inset, -inset, -inset),
                            theme::radius().md - 1, theme::radius().md - 1);
      QPainterPath whole;
      whole.addRect(item.rect);
      painter.setRenderHint(QPainter::Antialiasing);
      // Items in the middle keep their full rectangle; only those at the rounded corners lose a
      // part of it.
      painter.fillPath(whole.intersected(inside), QColor(colors.bg.hover));
    }
    // The option does not carry the action, so it is looked up by place. It may be null, hence the
    // checks below.
    const QAction* action = menu.actionAt(item.rect.center());
    const bool destructive = action && action->property(destructive_property).toBool();
    theme::Color color = destructive ? colors.text.danger : colors.text.primary;
    // Being disabled outweighs being destructive. Informative items keep a stronger colour, as
    // they are there to be read.
    if (!enabled) {
      const bool is_informative = action && action->property(informative_property).toBool();
      color = is_informative ? colors.text.secondary : colors.text.disabled;
    }

    QRect box = item.rect.adjusted(menu_item_padding, 0, -menu_item_padding, 0);
    if (!item.icon.isNull()) {
      // The centre of a QRect is rounded down: for a height of 32 from 0 it is 15. With the 1
      // added, an icon of 16 starts at 8 and has 8 above and below.
      const QRect icon(box.left(), box.center().y() + 1 - artwork::icon_sm / 2, artwork::icon_sm,
                       artwork::icon_sm);
      item.icon.paint(&painter, visualRect(item.direction, item.rect, icon), Qt::AlignCenter,
                      enabled ? QIcon::Normal : QIcon::Disabled);
      // right() is the last column inside the icon, so the next free one is 1 further.
      box.setLeft(icon.right() + 1 + menu_icon_gap);
    }
    if (item.checked) {
      const QRect mark(box.right() + 1 - artwork::icon_sm,
                       box.center().y() + 1 - artwork::icon_sm / 2, artwork::icon_sm,
                       artwork::icon_sm);
      artwork::paint(painter, artwork::Icon::OkCheckOutline,
                     visualRect(item.direction, item.rect, mark), color);
    }
    const auto words = QString(item.text).remove('&').split('\t');
    // Mirrored only now, because the places of icon and mark were taken from the unmirrored box.
    box = visualRect(item.direction, item.rect, box);
    draw_line(painter, box, words[0], theme::body14, color, item.direction);
    if (words.size() > 1) {
      draw_line(painter, box, words[1], theme::body14, colors.text.secondary, item.direction,
                Qt::AlignRight);
    }
    painter.restore();
  }

  // A thumb without arrows, which lies over the whole length.
  QRect scroll_bar_part(const QStyleOptionSlider& bar, SubControl part,
                        const QWidget* widget) const {
    const bool across = bar.orientation == Qt::Horizontal;
    const int length = across ? bar.rect.width() : bar.rect.height();
    const int breadth = across ? bar.rect.height() : bar.rect.width();
    // Wider than int, as the difference of two ints and the product below may not fit into one.
    const qint64 range = static_cast<qint64>(bar.maximum) - bar.minimum;
    // With nothing to scroll the thumb fills the whole length.
    int thumb = length;
    if (range > 0) {
      thumb = static_cast<int>(qint64{bar.pageStep} * length / (range + bar.pageStep));
      // A widget can ask for a least length of its own through this property.
      const QVariant wanted = widget ? widget->property(least_thumb_property) : QVariant();
      const int least =
          wanted.isValid() ? wanted.toInt() : pixelMetric(PM_ScrollBarSliderMin, &bar, widget);
      // On a bar shorter than the least length the limit drops to the bar's length; std::clamp
      // requires that its lower bound is not above the upper.
      thumb = std::clamp(thumb, std::min(least, length), length);
    }
    const int start = sliderPositionFromValue(bar.minimum, bar.maximum, bar.sliderPosition,
                                              length - thumb, bar.upsideDown);
    int from = 0;
    int to = length;
    switch (part) {
      case SC_ScrollBarSlider:
        from = start;
        to = start + thumb;
        break;
      case SC_ScrollBarSubPage:
        to = start;
        break;
      case SC_ScrollBarAddPage:
        from = start + thumb;
        break;
      case SC_ScrollBarGroove:
        break;
      default:
        // The arrow buttons, among others, get an empty rectangle, so they take neither room nor
        // clicks.
        return {};
    }
    const QRect along =
        across ? QRect(from, 0, to - from, breadth) : QRect(0, from, breadth, to - from);
    // The offsets so far count from 0, so they are moved to where the bar lies in its widget.
    return visualRect(bar.direction, bar.rect, along.translated(bar.rect.topLeft()));
  }

  void draw_scroll_bar(const QStyleOptionSlider& bar, QPainter& painter,
                       const QWidget* widget) const {
    // Taken from the function that also answers subControlRect, so the thumb is grabbed where it
    // is seen. No groove is painted.
    const QRectF thumb = scroll_bar_part(bar, SC_ScrollBarSlider, widget);
    const bool active = bar.state & State_MouseOver || bar.state & State_Sunken;
    const auto& colors = theme::colors();
    // In high contrast the thumb is opaque and looks the same with and without the pointer over
    // it.
    const theme::Color color = colors.high_contrast
                                   ? colors.text.primary
                                   : colors.text.primary.with_alpha(active ? 0.45 : 0.25);
    // Two pixels off each side leave a thumb 6 wide on a bar of 10.
    paint_box(painter, thumb.adjusted(2, 2, -2, -2),
              {.fill = color, .radius = theme::radius().full});
  }
};

}  // namespace

// Needs an existing application and is meant to run once: each call installs a further translator
// and a new style. Qt takes ownership of the style.
void install_look(QApplication& application) {
  QCoreApplication::setAttribute(Qt::AA_DontShowShortcutsInContextMenus);
  QCoreApplication::installTranslator(new ToolkitTexts(&application));
  theme::load_fonts();
  QApplication::setStyle(new Style);
  install_focus_ring(application);
  install_double_click_guard(application);
  install_accessibility();
}

}  // namespace components
