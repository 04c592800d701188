/*
 * Checks the contrast of the colour tokens, the blending of two variants, and that a change of
 * look ends on its target. The tests of colours compute with tokens alone, while those of
 * ThemeChange set the look of the whole app and read it back.
 */
#include "theme/current.h"

#include <QApplication>
#include <QPalette>

#include "gui_testing/fixture.h"

namespace theme {
namespace {

using gui_testing::GuiTest;

// Gives six variants: for each brightness one of Vayl and two of Moru. Vayl isn't asked for high
// contrast, as it would return the same variant again.
std::vector<const ThemeVariant*> all_variants() {
  std::vector<const ThemeVariant*> variants;
  for (const auto brightness : {Brightness::Light, Brightness::Dark}) {
    variants.push_back(&variant_of(Theme::Vayl, brightness));
    for (const bool high_contrast : {false, true}) {
      variants.push_back(&variant_of(Theme::Moru, brightness, high_contrast));
    }
  }
  return variants;
}

TEST(Colors, LabelsCanBeReadOnEverySolidColor) {
  for (const ThemeVariant* variant : all_variants()) {
    const ColorTokens& colors = variant->colors;
    for (const Color solid : {colors.bg.brand, colors.bg.brand_strong, colors.bg.danger}) {
      EXPECT_GE(contrast(colors.on_solid(solid), solid), colors.least_contrast())
          << std::hex << solid.argb;
    }
    // The processor's chart.
    EXPECT_GE(contrast(colors.legible(colors.bg.badge.purple, colors.bg.base), colors.bg.base),
              colors.least_contrast());
  }
}

TEST(Colors, ContrastIsThatOfTheStandard) {
  // Black on white gives (1 + 0.05) / (0 + 0.05) = 21, the largest ratio there is.
  EXPECT_NEAR(contrast({0xFF000000}, {0xFFFFFFFF}), 21, 0.01);
  EXPECT_NEAR(contrast({0xFF777777}, {0xFFFFFFFF}), 4.48, 0.01);
}

TEST(Colors, HighContrastChangesAtOnce) {
  const ColorTokens& light = variant_of(Theme::Moru, Brightness::Light).colors;
  const ColorTokens& dark = variant_of(Theme::Moru, Brightness::Dark).colors;
  const ColorTokens& contrast_dark = variant_of(Theme::Moru, Brightness::Dark, true).colors;
  EXPECT_EQ(blend(light, dark, 0.5).bg.base, (Color{0xFF878787}));
  // With high contrast on one side nothing is mixed: 0.4 still gives the old colour and 0.6
  // already the new one.
  EXPECT_EQ(blend(light, contrast_dark, 0.4).bg.base, light.bg.base);
  EXPECT_EQ(blend(light, contrast_dark, 0.6).bg.base, contrast_dark.bg.base);
}

class ThemeChange : public GuiTest {};

TEST_F(ThemeChange, EndsOnTheNewColors) {
  const ThemeVariant& dark = variant_of(Theme::Vayl, Brightness::Dark);
  change_to(dark);
  // The palette is set after the variant is stored, so once it matches, colors() has the target
  // too.
  EXPECT_TRUE(wait_until([&] { return window->palette() == palette_of(dark.colors); }));
  EXPECT_EQ(colors().brightness, Brightness::Dark);
  EXPECT_EQ(colors().text.primary, dark.colors.text.primary);
}

TEST_F(ThemeChange, ASecondChangeReplacesTheFirst) {
  change_to(variant_of(Theme::Moru, Brightness::Dark));
  const ThemeVariant& light = variant_of(Theme::Moru, Brightness::Light);
  apply(light);
  // A first animation that was still alive would have ended on the dark colours by now.
  QTest::qWait(250);  // longer than a change takes
  EXPECT_EQ(colors().bg.base, light.colors.bg.base);
}

TEST_F(ThemeChange, IsOverBeforeAWindowAppears) {
  apply(variant_of(Theme::Moru, Brightness::Light));
  window->hide();
  QWidget icon(nullptr, Qt::Window | Qt::BypassWindowManagerHint);  // in the menu bar
  icon.show();
  QApplication::processEvents();
  const ThemeVariant& dark = variant_of(Theme::Moru, Brightness::Dark);
  // The icon is the one window shown and doesn't count, so the new colours must be there without
  // any waiting.
  change_to(dark);
  EXPECT_EQ(colors().bg.base, dark.colors.bg.base);
}

}  // namespace
}  // namespace theme
