/*
 * Picks this stack's share of the banners that the current facts call for, and builds their
 * widgets. Each report of facts is turned into a list, cut down to the wanted kinds and compared
 * with the list on show; only a different list replaces the content. A press on a banner's button
 * goes to the keeper first, and to the settings when the keeper does not act on it.
 */
#include "screens/banner_stack.h"

#include <algorithm>

#include "components/banner.h"
#include "components/button.h"
#include "components/discard.h"
#include "components/keep_focus.h"
#include "components/layout.h"

namespace screens {

using namespace components;
using shell::Banner;

namespace {

BannerVariant variant_of(const Banner& banner) {
  switch (banner.variant) {
    case Banner::error:
      return BannerVariant::Error;
    case Banner::alert:
      return BannerVariant::Alert;
    case Banner::standard:
      break;
  }
  return BannerVariant::Default;
}

}  // namespace

BannerStack::BannerStack(shell::BannerKeeper& keeper, std::vector<Banner::Kind> kinds,
                         std::function<void()> open_settings)
    : keeper_(keeper), kinds_(std::move(kinds)), open_settings_(std::move(open_settings)) {
  setLayout(column({}));
  // `content_` is null until the first report, so that one builds the content even when its list
  // is empty and equals the initial `shown_`.
  facts_ = keeper.facts().follow([this](const shell::BannerFacts& facts) {
    auto banners = shell::banners(facts, texts::current());
    std::erase_if(banners, [this](const Banner& banner) {
      return std::ranges::find(kinds_, banner.kind) == kinds_.end();
    });
    // The keyboard stays on a banner's button when something else changes.
    if (!content_ || banners != shown_) show_banners(std::move(banners));
  });
}

void BannerStack::show_banners(std::vector<Banner> banners) {
  // Has to come before the old content is discarded, while the button with the keyboard still
  // exists.
  const KeepFocus keep(this);
  discard(content_);
  content_ = new QWidget;
  auto* stack = column({});
  stack->setSpacing(theme::spacing.space8);
  stack->setContentsMargins(0, 0, 0, theme::spacing.space8);
  for (const Banner& banner : banners) stack->addWidget(make_banner(banner));
  content_->setLayout(stack);
  layout()->addWidget(content_);
  order_in_place(this);
  if (parentWidget() || banners.empty()) setVisible(!banners.empty());  // else it opens as a window
  shown_ = std::move(banners);
}

QWidget* BannerStack::make_banner(const Banner& banner) {
  std::vector<QWidget*> actions;
  if (banner.action) {
    const bool is_small = banner.kind == Banner::reauth;
    auto* button = new Button(*banner.action, ButtonVariant::Secondary,
                              is_small ? ButtonSize::Sm : ButtonSize::Base);
    button->setEnabled(banner.is_action_enabled);
    // The kind is copied, because `banner` refers to an element of a list that may be gone by the
    // time of the press.
    on_click(button, [this, kind = banner.kind] {
      if (!keeper_.act(kind)) open_settings_();
    });
    actions.push_back(button);
  }
  return new components::Banner(variant_of(banner), banner.title, banner.message, actions);
}

}  // namespace screens
