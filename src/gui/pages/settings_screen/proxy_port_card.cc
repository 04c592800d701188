/*
 * Shows the port of the local proxy in a field that is read-only until the user presses the modify
 * button, and sends a changed port to the settings. show_editing switches between reading and
 * editing, and is_editing_ decides whether a new settings state may replace the text. A save runs
 * as a coroutine that holds both buttons, awaits the update, and then either goes back to reading
 * or leaves the text for another try.
 */
#include "settings_screen/proxy_port_card.h"

#include "components/button.h"
#include "components/follow.h"
#include "components/input.h"
#include "components/layout.h"
#include "components/surface.h"
#include "components/toast.h"

namespace settings_screen {

using namespace components;

namespace {

// Zero when the text is no port.
std::uint16_t port_of(const QString& text) { return text.toUShort(); }

// The digits rule is needed beside the range rule, because toUShort skips leading spaces: " 80"
// would otherwise pass as 80.
Validator port_rules() {
  const auto& t = texts::current();
  return validators::compose({validators::required(t.enterPortNumber()),
                              validators::digits_only(t.settingsPage_proxy_portNotNumber()),
                              [](const QString& text) -> std::optional<QString> {
                                // toUShort also gives 0 for a number that does not fit 16 bits, so
                                // "0" and "65536" get the same message, while "65535" passes.
                                if (port_of(text) != 0) return std::nullopt;
                                return QString(
                                    texts::current().settingsPage_proxy_portOutOfRange());
                              }});
}

class ProxyPortCard : public Surface {
 public:
  explicit ProxyPortCard(app_state::AppState& app) : ProxyPortCard(app, new QWidget) {}

 protected:
  // A user who goes to another page gives up what was not saved. One who only closes the window
  // does not.
  void hideEvent(QHideEvent*) override {
    // A closed window is itself invisible by the time its children are hidden, which tells it from
    // a change of page. A running save is left alone here; change() ends the editing when it finds
    // the card hidden.
    if (is_editing_ && !save_->is_loading() && window()->isVisible()) show_editing(false);
  }

 private:
  // The base class is built before the members, so Surface gets a still empty content widget. The
  // body gives it a layout once the field and buttons exist.
  ProxyPortCard(app_state::AppState& app, QWidget* content)
      : Surface(make_header({.title = texts::current().proxyListenerPort()}), content),
        app_(app),
        port_(new Input({}, texts::current().portRangeHint(), InputSize::Sm)),
        edit_(new Button(artwork::Icon::EditOutline, texts::current().modify(),
                         ButtonVariant::Ghost, ButtonSize::Base)),
        save_(new Button(texts::current().save())),
        cancel_(new Button(texts::current().cancel(), ButtonVariant::Ghost)),
        buttons_(new QWidget) {
    buttons_->setLayout(row({Stretch{}, cancel_, Gap{theme::spacing.space8}, save_}));
    buttons_->layout()->setContentsMargins(0, theme::spacing.space12, 0, 0);
    auto* line = row({{port_, 1}});
    line->setSpacing(theme::spacing.space8);
    line->addWidget(edit_, 0, Qt::AlignTop);
    content->setLayout(column({line, buttons_}));

    port_->field().setAccessibleName(texts::current().proxyListenerPort());
    port_->field().setInputMethodHints(Qt::ImhDigitsOnly);
    on_click(edit_, [this] {
      show_editing(true);
      port_->field().setFocus();
      port_->field().selectAll();
    });
    on_click(cancel_, [this] { stop_editing(); });
    on_click(save_, [this] { save(); });
    port_->on_submit([this](const QString&) { save(); });
    show_editing(false);
    // New settings do not overwrite what the user is typing. Leaving the editing mode calls
    // show_port, which catches up with them.
    follow(this, app.settings.state(), [this](const auto&) {
      if (!is_editing_) show_port();
    });
  }

  void show_port() {
    const auto& settings = app_.settings.state()->settings;
    // 0 stands for "no port to show": no settings yet, or settings of an organization. The field
    // is then empty.
    const int port = settings && !settings->is_gatefold() ? settings->app_settings.proxy_port : 0;
    port_->set_text(port == 0 ? QString() : QString::number(port));
  }

  // Everything that depends on the mode is set here. Leaving the editing mode writes the stored
  // port back into the field, which is how cancelled text gets dropped.
  void show_editing(bool is_editing) {
    is_editing_ = is_editing;
    port_->set_validator(is_editing ? port_rules() : Validator());
    port_->set_error({});
    port_->field().setReadOnly(!is_editing);
    // ClickFocus takes the read-only field out of the Tab order, while a click still lets the user
    // select and copy the port.
    port_->field().setFocusPolicy(is_editing ? Qt::StrongFocus : Qt::ClickFocus);
    buttons_->setVisible(is_editing);
    edit_->setVisible(!is_editing);
    if (!is_editing) show_port();
  }
  // The buttons for saving and cancelling are hidden now, so the keyboard goes to the modify
  // button that takes their place.
  void stop_editing() {
    show_editing(false);
    edit_->setFocus();
  }

  void save() {
    // The submit handler of the field stays connected in both modes and during a save, so both are
    // checked here. Once the text is valid, port_of cannot give 0.
    if (!is_editing_ || save_->is_loading() || !port_->validate()) return;
    saving_ = async::spawn_local("proxy port", change(port_of(port_->text())));
  }

  async::Task<> change(std::uint16_t port) {
    const auto& t = texts::current();
    save_->set_loading(true, t.save());
    // Cancelling must wait too, or the editing could end while its port is still on the way.
    cancel_->setEnabled(false);
    const bool is_done = co_await app_.settings.update_proxy_port(port);
    cancel_->setEnabled(true);
    save_->set_loading(false);
    // The user may have left during the save. The editing then ends without a toast and without
    // taking the keyboard, whether or not the port was saved.
    if (!isVisible()) co_return show_editing(false);
    // After a failure the card keeps the typed text and the editing mode, so the user can try
    // again.
    if (is_done) stop_editing();
    Toast::show(this, is_done
                          ? ToastContent{t.settingsPage_proxy_portUpdated(), ToastVariant::Success}
                          : ToastContent{t.unableUpdateProxySettings(), ToastVariant::Error});
  }

  app_state::AppState& app_;
  Input* port_;
  Button* edit_;
  Button* save_;
  Button* cancel_;
  QWidget* buttons_;
  bool is_editing_ = false;
  async::TaskHandle<> saving_;
};

}  // namespace

QWidget* make_proxy_port_card(app_state::AppState& app) { return new ProxyPortCard(app); }

}  // namespace settings_screen
