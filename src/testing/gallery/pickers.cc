/*
 * Builds the pages for pickers, in their states and with an open list, and for texts to copy and
 * tooltips. picker() makes the simple ones from a shared list of modes, and OpenPage opens the
 * list of the one it is given when it is shown.
 */
#include "components/button.h"
#include "components/combobox.h"
#include "components/copy_text.h"
#include "components/tooltip.h"
#include "gallery/page.h"

namespace gallery {

using namespace components;

namespace {

const QStringList modes = {"Secure tunnel", "Tunnel without DNS", "DNS only", "Local proxy",
                           "Posture only"};

Combobox* picker(const QString& label, std::optional<int> value) {
  auto* box = new Combobox(label, "Choose a mode");
  box->set_options(modes);
  // An empty optional stands for no choice.
  box->set_value(value);
  return box;
}

// A picker whose list is open, as soon as it can be seen.
class OpenPage : public QWidget {
 public:
  OpenPage(Combobox* plain_or_grouped, int height) : picker_(plain_or_grouped) {
    setLayout(column({picker_, Stretch{}}));
    // Leaves room below the picker for its list, which is cut off in a PNG where it reaches beyond
    // the window.
    setMinimumHeight(height);
  }

 protected:
  void showEvent(QShowEvent*) override {
    // Queued, so that the list opens from the event loop after this show event has been dealt
    // with. With the page as context, the call is dropped if the page is deleted first.
    QMetaObject::invokeMethod(this, [this] { picker_->open(); }, Qt::QueuedConnection);
  }

 private:
  Combobox* picker_;
};

}  // namespace

QWidget* make_pickers() {
  auto* with_tooltip = new Button("Under the pointer", ButtonVariant::Secondary);
  set_tooltip(with_tooltip, "A bubble with a few words about the button, which wrap",
              {.side = TooltipSide::Right});
  // The gallery looks for this name and sends the widget an enter event before it takes the
  // picture.
  with_tooltip->setObjectName("hover");
  return section(
      "Pickers, texts to copy and tooltips",
      {row({picker("Mode", 0), Gap{24}, picker("Nothing chosen", {}), Stretch{}}),
       row({disabled(picker("Disabled", 1)), Gap{24}, hovered(picker("Under the pointer", 2)),
            Stretch{}}),
       line({new CopyableText("Version 2.4.1 (20261226)")}),
       line({new ClipboardText("ERR_TUNNEL_HANDSHAKE_4021")}), line({with_tooltip}), Gap{40}});
}

QWidget* make_open_list() { return new OpenPage(picker("Mode", 1), 220); }

QWidget* make_open_groups() {
  auto* box = new Combobox("Virtual network", "Choose a network");
  box->set_groups(
      {{"Recommended", {"Production"}},
       {"Others", {"Staging", "A network with quite a long name that does not fit", "Lab"}}});
  box->make_searchable("Search networks", "No network has that name");
  box->set_value(1);
  return new OpenPage(box, 300);
}

}  // namespace gallery
