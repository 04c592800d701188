/*
 * Builds the gallery pages for toggles, surfaces and banners out of sample texts. Each function
 * nests its widgets in one section, whose lines and rows set related states next to each other.
 * Toggles pass through live(), so they can be switched in the window, and the helpers that disable
 * or hover them hand the same pointer on.
 */
#include "components/banner.h"
#include "components/button.h"
#include "components/layout.h"
#include "components/pill.h"
#include "components/surface_rows.h"
#include "components/text.h"
#include "components/toggles.h"
#include "gallery/page.h"

namespace gallery {

using namespace components;
using artwork::Icon;

namespace {

// Gives a toggle its first state and a handler that agrees to whatever is asked for: a click on
// one that is off calls it with true, and it sets just that. The widget's own type is returned, so
// the result can go straight into disabled(), hovered() or a row.
template <typename Toggle>
Toggle* live(Toggle* toggle, bool on) {
  // Set before the handler exists, so the first state never passes through it.
  toggle->setChecked(on);
  on_toggle(toggle, [toggle](bool wanted) { toggle->setChecked(wanted); });
  return toggle;
}

Button* small(const QString& label, ButtonVariant variant) {
  return new Button(label, variant, ButtonSize::Sm);
}

}  // namespace

QWidget* make_toggles() {
  auto* focused = live(new Checkbox("Has the keyboard"), false);
  // write_pages() finds the box by this name and gives it the keyboard focus, so that its ring is
  // in the picture. It uses only one widget of that name on a page.
  focused->setObjectName("focus");
  const QString why = "Adds the logs of the last hour, which help us to find the cause.";
  // The phrases given to the Paragraph for its links occur word for word in its text; a change to
  // one belongs in the other as well.
  return section(
      "Switches, check boxes, links and pills",
      {line({live(new Switch("Off"), false), live(new Switch("On"), true),
             disabled(live(new Switch("Off"), false)), disabled(live(new Switch("On"), true))}),
       line({live(new Checkbox("Share diagnostics", why), true),
             live(new Checkbox("Share diagnostics", why), false)}),
       line({disabled(live(new Checkbox("Chosen by your organisation"), true)),
             disabled(live(new Checkbox("Not available"), false)),
             hovered(live(new Checkbox("Hovered"), false)), focused}),
       line({new Link("Privacy policy"),
             new Link("Help centre", theme::body14.in(link_color), Link::ExternalIcon::Yes),
             new Link("Small print", theme::body12.in(theme::secondary_text))}),
       new Paragraph(
           "By continuing you accept the Terms of use and the Privacy policy. You can change your "
           "mind at any "
           "time in the settings, where everything that we store is listed in plain words as well.",
           {{"Terms of use", {}}, {"Privacy policy", {}}}, theme::body14_secondary),
       line({new Pill("Primary", PillVariant::Primary),
             new Pill("Secondary", PillVariant::Secondary), new Pill("Down", PillVariant::Error),
             new Pill("Healthy", PillVariant::Success), new Pill("Degraded", PillVariant::Warning),
             new Pill("Info", PillVariant::Info), new Pill("Outline", PillVariant::Outline),
             new Pill("Beta", PillVariant::Beta)})});
}

QWidget* make_surfaces() {
  auto* team = new Surface(
      make_header({.icon = Icon::InfoSolid,
                   .title = "Signed in to acme",
                   .subtitle = "Your organisation manages this device.",
                   .trailing = new Button("Log out", ButtonVariant::SecondaryDestructive)}));
  team->layout()->setContentsMargins(20, 20, 20, 8);
  // The switches repeat the title of their row as their own label, so the two strings change
  // together. The rows go from a single widget beside the title to a text with buttons below it.
  return section(
      "Surfaces and their rows",
      {team,
       new SurfaceList(
           {simple_row("Connect automatically", live(new Switch("Connect automatically"), true)),
            simple_row("Protocol", new Text("MASQUE (HTTPS via UDP)")),
            subtitle_row(
                "Local network",
                new Text("Reach printers and other devices near you.", theme::body14_secondary),
                {live(new Switch("Local network"), false)}),
            actions_right_row("Excluded sites",
                              new Text("3 entries bypass the tunnel", theme::body14_secondary),
                              {new Button("Manage", ButtonVariant::Secondary)}),
            actions_below_row(
                "Keys",
                new Text("The keys of this device were made on 12 March and are renewed "
                         "whenever you ask for it.",
                         theme::body14_secondary),
                {new Button("Cancel", ButtonVariant::Ghost),
                 new Button("Reset keys", ButtonVariant::Secondary)})})});
}

QWidget* make_banners() {
  const QString portal =
      "This network wants you to log in before it lets you online. Your traffic stays protected "
      "until then.";
  QString long_text;
  // The sentence has 100 characters and each round adds a space, so the error banner gets 1212
  // characters, against 100 in the alert above it. This shows what a banner does with far too much
  // text.
  for (int i = 0; i < 12; ++i) long_text += portal + " ";
  return section("Banners",
                 {new Banner(BannerVariant::Default, "An update is ready",
                             "Version 2.4 installs when you restart the app.",
                             {small("Later", ButtonVariant::Ghost),
                              small("Restart", ButtonVariant::Secondary)}),
                  new Banner(BannerVariant::Alert, "Log in to the network", portal,
                             {small("Open login page", ButtonVariant::Secondary)}),
                  new Banner(BannerVariant::Error, "The tunnel cannot be reached", long_text)});
}

}  // namespace gallery
