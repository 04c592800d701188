/*
 * Assembles a notice from two parts handed to Surface: a header with icon, title and message, and
 * below it an optional row of actions. The variant picks a look, whose text colour and box are
 * functions, so that they can be worked out again under another theme.
 */
#include "components/banner.h"

#include "components/flow.h"
#include "components/layout.h"
#include "components/scrolling_text.h"
#include "theme/current.h"

namespace components {
namespace {

// Passed to ScrollingText as the limit for the message, so that a long one does not stretch the
// banner.
constexpr int most_message_height = 148;

struct BannerLook {
  theme::ColorOf text;
  artwork::Icon icon;
  // Reads colours and radius from the theme when called, not when the look is chosen.
  std::function<Box()> box;
};

Box tinted(theme::Color fill, double opacity, theme::Color edge) {
  // The edge has half opacity in each variant; only the fill's opacity is chosen by the caller.
  return {.fill = fill.with_alpha(opacity),
          .border = edge.with_alpha(0.5),
          .radius = theme::radius().md};
}

// Default and Error share their icon and differ by colour alone.
BannerLook look_of(BannerVariant variant) {
  using artwork::Icon;
  switch (variant) {
    case BannerVariant::Default:
      return {[](auto& colors) { return colors.text.info; }, Icon::WarningSolid,
              [] { return tinted(theme::colors().bg.info_subtle, 0.3, theme::colors().bg.info); }};
    case BannerVariant::Alert:
      return {[](auto& colors) { return colors.text.warning; }, Icon::AttentionSolid,
              [] {
                return tinted(theme::colors().bg.warning_subtle, 0.15, theme::colors().bg.warning);
              }};
    case BannerVariant::Error:
      return {
          [](auto& colors) { return colors.text.danger; }, Icon::WarningSolid,
          [] { return tinted(theme::colors().bg.danger_subtle, 0.15, theme::colors().bg.danger); }};
  }
  return {};
}

QWidget* end_row(const std::vector<QWidget*>& actions) {
  // Without actions there is no second part, and so no gap under the message either.
  if (actions.empty()) return nullptr;
  auto* line = new WrapRow(theme::spacing.space4, theme::spacing.space4, WrapRow::Lines::trailing);
  for (QWidget* action : actions) line->addWidget(action);
  auto* widget = new QWidget;
  // The gap belongs to this widget, so it comes and goes with the buttons.
  widget->setLayout(column({Gap{theme::spacing.space12}, line}));
  return widget;
}

QWidget* banner_header(const BannerLook& look, const QString& title, const QString& message,
                       std::optional<artwork::Icon> icon) {
  // An icon given by the caller replaces only the shape; the colour still follows the variant.
  return make_header(
      {.icon = icon.value_or(look.icon),
       .icon_color = look.text,
       .icon_side = artwork::icon_sm,
       .icon_gap = theme::spacing.space8,
       .title = title,
       .title_style = theme::bold14.in(look.text),
       .subtitle_gap = theme::spacing.space4,
       .subtitle_view = new ScrollingText(new Paragraph(message, {}, theme::body14.in(look.text)),
                                          most_message_height),
       .below = 0});
}

}  // namespace

Banner::Banner(BannerVariant variant, const QString& title, const QString& message,
               const std::vector<QWidget*>& actions, std::optional<artwork::Icon> icon)
    : Surface(banner_header(look_of(variant), title, message, icon), end_row(actions)) {
  const int all = theme::spacing.space16;
  set_padding({all, all, all, all});
  // The look is worked out a second time, since the first one was needed for the header before the
  // base class existed.
  set_look(look_of(variant).box);
}

}  // namespace components
