/*
 * Leaves Qt's own widgets to Fusion, except for scroll bars, which become a bare rounded thumb.
 * scroll_bar_part computes the geometry for painting and, through subControlRect, for Qt's mouse
 * handling, so the thumb is grabbed where it is seen. install_look sets the style for the whole
 * application, together with the fonts, the focus ring and the names of links.
 */
#include "components/style.h"

#include <QApplication>
#include <QPainter>
#include <QProxyStyle>
#include <QStyleFactory>
#include <QStyleOption>

#include "components/focus_ring.h"
#include "components/link.h"
#include "components/paint.h"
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
      case PM_FocusFrameHMargin:
      case PM_FocusFrameVMargin:
        return 4;
      case PM_ScrollBarExtent:
        return 10;
      // The least length of a thumb, which scroll_bar_part keeps to.
      case PM_ScrollBarSliderMin:
        return 32;
      default:
        return QProxyStyle::pixelMetric(metric, option, widget);
    }
  }

  void drawComplexControl(ComplexControl control, const QStyleOptionComplex* option,
                          QPainter* painter, const QWidget* widget) const override {
    if (control == CC_ScrollBar)
      return draw_scroll_bar(*static_cast<const QStyleOptionSlider*>(option), *painter);
    QProxyStyle::drawComplexControl(control, option, painter, widget);
  }

  QRect subControlRect(ComplexControl control, const QStyleOptionComplex* option, SubControl part,
                       const QWidget* widget) const override {
    if (control != CC_ScrollBar) return QProxyStyle::subControlRect(control, option, part, widget);
    return scroll_bar_part(*static_cast<const QStyleOptionSlider*>(option), part, widget);
  }

 private:
  // A thumb without arrows, which lies over the whole length.
  QRect scroll_bar_part(const QStyleOptionSlider& bar, SubControl part,
                        const QWidget* widget) const {
    const bool across = bar.orientation == Qt::Horizontal;
    const int length = across ? bar.rect.width() : bar.rect.height();
    const int breadth = across ? bar.rect.height() : bar.rect.width();
    // In 64 bits, since the difference of two ints may not fit an int.
    const qint64 range = static_cast<qint64>(bar.maximum) - bar.minimum;
    int thumb = length;
    if (range > 0) {
      // The thumb takes the page's share of the whole: for values 0 to 900, a page of 100 and a
      // length of 200 it is 100 * 200 / 1000 = 20, which the clamp raises to 32.
      thumb = static_cast<int>(qint64{bar.pageStep} * length / (range + bar.pageStep));
      // std::clamp needs a lower bound that is not above the upper one, so in a bar shorter than
      // 32 the thumb fills it.
      thumb = std::clamp(thumb, std::min(pixelMetric(PM_ScrollBarSliderMin, &bar, widget), length),
                         length);
    }
    // The thumb travels over the length that it leaves free, 168 in that example: value 450 starts
    // it at 84, and 900 at 168, where it touches the end.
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
        // Arrows and other parts get no room.
        return {};
    }
    const QRect along =
        across ? QRect(from, 0, to - from, breadth) : QRect(0, from, breadth, to - from);
    // Mirrors the part where the layout runs from right to left.
    return visualRect(bar.direction, bar.rect, along.translated(bar.rect.topLeft()));
  }

  void draw_scroll_bar(const QStyleOptionSlider& bar, QPainter& painter) const {
    const QRectF thumb = scroll_bar_part(bar, SC_ScrollBarSlider, nullptr);
    const bool active = bar.state & State_MouseOver || bar.state & State_Sunken;
    const auto& colors = theme::colors();
    // In high contrast the thumb is opaque, hovered or not.
    const theme::Color color = colors.high_contrast
                                   ? colors.text.primary
                                   : colors.text.primary.with_alpha(active ? 0.45 : 0.25);
    // Leaves 2 on each side, so a bar 10 wide shows a thumb 6 wide.
    paint_box(painter, thumb.adjusted(2, 2, -2, -2),
              {.fill = color, .radius = theme::radius().full});
  }
};

}  // namespace

void install_look(QApplication& application) {
  theme::load_fonts();
  // The application takes ownership of the style.
  QApplication::setStyle(new Style);
  install_focus_ring(application);
  name_links_to_screen_readers();
}

}  // namespace components
