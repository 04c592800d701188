/*
 * Builds the gallery pages on which a message, a form or toasts lie over ordinary content. Each
 * page is a Stage that gets a function and a height; when it is first shown, it calls the function
 * with itself as the page to cover. The functions pass that page on to Modal or Toast.
 */
#include "components/input.h"
#include "components/modal.h"
#include "components/surface_rows.h"
#include "components/text.h"
#include "components/toast.h"
#include "gallery/page.h"

namespace gallery {

using namespace components;

namespace {

// A page with something over it, which opens once the page is on the screen.
class Stage : public QWidget {
 public:
  explicit Stage(void (*open)(QWidget*), int height) : open_(open) {
    auto* layout = column(
        {section("A page below",
                 {new Text("Private and fast, wherever you work", theme::heading24),
                  line({new Button("Connect"), new Button("Settings", ButtonVariant::Secondary)}),
                  new Input("Team name", "your-team")}),
         Stretch{}});
    setLayout(layout);
    // The height is given by hand because the gallery fixes the window's size before the page is
    // shown, when there is nothing over it to measure yet.
    setMinimumHeight(height);
  }

 protected:
  void showEvent(QShowEvent*) override {
    // The pointer is cleared before the call, so a page that is hidden and shown again, even
    // during the call, does not open a second one.
    if (open_) std::exchange(open_, nullptr)(this);
  }

 private:
  void (*open_)(QWidget*);
};

void open_message(QWidget* page) {
  Modal::show_message(
      page, "Log out of acme?",
      "This device leaves your organisation, and its private sites can no longer be reached. You "
      "can "
      "sign in again at any time.",
      {{"Cancel", ButtonVariant::Secondary, {}}, {"Log out", ButtonVariant::Destructive, {}}});
}

void open_form(QWidget* page) {
  auto* form = new QWidget;
  form->setLayout(column(
      {new Text("Tell us where it went wrong; we read every report.", theme::body14_secondary),
       Gap{16}, new Input("E-mail address", "you@example.com"), Gap{16},
       new InputArea("What happened?")}));
  Modal::show(page, "Send feedback", form,
              {{"Cancel", ButtonVariant::Secondary, {}}, {"Send", ButtonVariant::Primary, {}}});
}

void open_toasts(QWidget* page) {
  // All five are asked for in one go, without a return to the event loop between them.
  Toast::show(page, {"Copied to the clipboard"});
  Toast::show(page, {"Settings saved", ToastVariant::Success});
  Toast::show(page,
              {"The network wants a login", ToastVariant::Alert, "Open its page to go online."});
  Toast::show(page, {"Update failed", ToastVariant::Error,
                     "The server did not answer. The app tries again within an hour."});
  Toast::show(page, {"A new version is ready", ToastVariant::Informational});
}

}  // namespace

QWidget* make_message() { return new Stage(open_message, 420); }
QWidget* make_form() { return new Stage(open_form, 700); }
QWidget* make_toasts() { return new Stage(open_toasts, 460); }

}  // namespace gallery
