/*
 * Builds the gallery's section of buttons, so that variants, states and sizes can be compared at a
 * glance. One helper lays out the same states for each of six variants, which makes every column
 * show one state. Two further rows hold the sizes, with and without an icon, and a button named
 * for the focus beside a spinner.
 */
#include "components/button.h"

#include "components/spinner.h"
#include "gallery/page.h"

namespace gallery {

using namespace components;
using artwork::Icon;

namespace {

// Each state needs a button of its own, as a widget can stand in one place only. The row is built
// at rest, hovered, disabled, loading, with an icon set at the end, and with an icon given to the
// constructor.
QLayout* states(const QString& label, ButtonVariant variant) {
  auto* loading = new Button(label, variant);
  loading->set_loading(true, "One moment…");
  auto* with_icon = new Button(label, variant);
  with_icon->set_icon(Icon::ArrowExternalLink2Outline, Button::Side::End);
  return line({new Button(label, variant), hovered(new Button(label, variant)),
               disabled(new Button(label, variant)), loading, with_icon,
               new Button(Icon::EditOutline, label, variant, ButtonSize::Base)});
}

}  // namespace

QWidget* make_buttons() {
  auto* focused = new Button("Has the keyboard", ButtonVariant::Secondary);
  // This just names the button; nothing here gives it the focus.
  focused->setObjectName("focus");
  return section(
      "Buttons: at rest, under the pointer, disabled, loading, with an icon",
      {states("Connect", ButtonVariant::Primary), states("Cancel", ButtonVariant::Secondary),
       states("Skip", ButtonVariant::Ghost), states("Delete", ButtonVariant::Destructive),
       states("Details", ButtonVariant::Outline),
       states("Log out", ButtonVariant::SecondaryDestructive),
       line({new Button("Smallest", ButtonVariant::Primary, ButtonSize::Xs),
             new Button("Small", ButtonVariant::Primary, ButtonSize::Sm),
             new Button("Base", ButtonVariant::Primary, ButtonSize::Base),
             new Button("Large", ButtonVariant::Primary, ButtonSize::Lg),
             new Button(Icon::More1Solid, "More", ButtonVariant::Secondary, ButtonSize::Xs),
             new Button(Icon::More1Solid, "More", ButtonVariant::Secondary, ButtonSize::Sm),
             new Button(Icon::More1Solid, "More", ButtonVariant::Secondary, ButtonSize::Base),
             new Button(Icon::More1Solid, "More", ButtonVariant::Secondary, ButtonSize::Lg)}),
       line({focused, new Spinner(16)})});
}

}  // namespace gallery
