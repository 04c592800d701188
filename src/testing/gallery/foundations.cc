/*
 * Builds the gallery's section of text styles, theme colours and icons. The texts are ready-made
 * components, while swatches and icons are small widgets that paint themselves. Both ask the theme
 * for its colours during painting, so a repaint after a change of theme shows the new ones.
 */
#include <QPainter>

#include "artwork/icon.h"
#include "components/paint.h"
#include "components/text.h"
#include "gallery/page.h"
#include "theme/current.h"

namespace gallery {

using namespace components;

namespace {

// A card in one colour of the theme.
class Swatch : public QWidget {
 public:
  // Takes a function that picks a colour out of a theme's set, not a colour, so that the choice
  // outlives a change of theme.
  explicit Swatch(theme::ColorOf color) : color_(color) { setFixedSize(56, 40); }

 private:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    const auto& colors = theme::colors();
    paint_box(
        painter, rect(),
        {.fill = color_(colors), .border = colors.border.base, .radius = theme::radius().base});
  }
  theme::ColorOf color_;
};

// All the icons in one row, painted by a single widget.
class Icons : public QWidget {
 public:
  // Room for 24 cells of 32 pixels, 768 in all; an icon past the 24th would be painted outside the
  // widget and not be seen.
  Icons() { setFixedSize(24 * 32, 32); }

 private:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    double left = 0;
    // Walks the enumeration by number, so its values must run from 0 without gaps and
    // YesCheckSolid must stay the last. Each icon is 20 pixels wide in a 32 pixel step: the third
    // starts at 64. The top of 6 centres it, as (32 - 20) / 2 = 6.
    for (int icon = 0; icon <= static_cast<int>(artwork::Icon::YesCheckSolid); ++icon, left += 32) {
      artwork::paint(painter, static_cast<artwork::Icon>(icon), {left, 6, 20, 20},
                     theme::colors().text.primary, layoutDirection());
    }
  }
};

}  // namespace

// One sentence in several styles makes them comparable; the line in Arabic, Japanese, Russian and
// French shows other scripts and right-to-left text.
QWidget* make_foundations() {
  const QString sentence = "Private and fast, wherever you work";
  return section("Type, colours and icons",
                 {new Text(sentence, theme::heading30), new Text(sentence, theme::heading24),
                  new Text(sentence, theme::bold20), new Text(sentence, theme::heading16),
                  new Text(sentence, theme::body16), new Text(sentence, theme::bold14),
                  new Text(sentence, theme::body14), new Text(sentence, theme::body14_secondary),
                  new Text(sentence, theme::body12),
                  new Text("2001:db8:40::1 via 203.0.113.20", theme::monospace13),
                  new Text("That name is taken", theme::error14),
                  new Text("اتصال آمن أينما كنت · 安全に接続 · Безопасно везде · Sûr et rapide",
                           theme::body14),
                  line({new Swatch([](auto& c) { return c.bg.base; }),
                        new Swatch([](auto& c) { return c.bg.raised; }),
                        new Swatch([](auto& c) { return c.bg.sunken; }),
                        new Swatch([](auto& c) { return c.bg.hover; }),
                        new Swatch([](auto& c) { return c.bg.muted; }),
                        new Swatch([](auto& c) { return c.bg.brand; }),
                        new Swatch([](auto& c) { return c.bg.danger; }),
                        new Swatch([](auto& c) { return c.bg.success; }),
                        new Swatch([](auto& c) { return c.bg.warning; }),
                        new Swatch([](auto& c) { return c.bg.info; })}),
                  new Icons});
}

}  // namespace gallery
