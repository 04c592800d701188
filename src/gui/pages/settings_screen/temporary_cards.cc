/*
 * Builds the cards for access to the local network and for disconnecting with a code.
 * TemporaryCard gives both the same title, pill, subtitle and button; each card fills these from
 * the settings state and starts its request from the button as a coroutine. A granted request ends
 * in a toast from that coroutine, while failures come separately through the settings' errors.
 * Both ways first check is_page_open, so that nothing pops up after the user has left.
 */
#include "settings_screen/temporary_cards.h"

#include "components/button.h"
#include "components/flow.h"
#include "components/follow.h"
#include "components/input.h"
#include "components/keep_focus.h"
#include "components/layout.h"
#include "components/modal.h"
#include "components/pill.h"
#include "components/surface.h"
#include "components/toast.h"

namespace settings_screen {

using namespace components;
using repositories::CompositeAppSettings;
using settings_keeper::SettingsError;
using settings_keeper::SettingsState;

namespace {

constexpr int least_wide = 400;  // the button stands below the words in narrower cards

// A card that says until when something is allowed, and has the button for it.
class TemporaryCard : public Surface {
 protected:
  // Makes the widgets and hands them to the private constructor, which needs the same pointers
  // twice: for the layout inside Surface and for its own members.
  TemporaryCard(const QString& title, const QString& pill, const QString& button)
      : TemporaryCard(title, new Pill(pill, PillVariant::Primary), new Text({}, theme::body14),
                      new Button(button, ButtonVariant::Secondary)) {}

  // The subtitle says until when the permission lasts, or how to get it, and may be empty.
  void show_state(bool is_active, const QString& subtitle) {
    pill_->setVisible(is_active);
    subtitle_->setText(subtitle);
    // A hidden label takes no room in the layout, so without a subtitle the title is centered
    // alone.
    subtitle_->setVisible(!subtitle.isEmpty());
  }
  Button& button() const { return *button_; }
  // Whether the user still looks at the settings. The card itself may have gone with the
  // permission.
  bool is_page_open() const { return parentWidget()->isVisible(); }

 private:
  TemporaryCard(const QString& title, Pill* pill, Text* subtitle, Button* button)
      : Surface(nullptr, make_line(title, pill, subtitle, button)),
        pill_(pill),
        subtitle_(subtitle),
        button_(button) {}

  // Static, because it runs before the base class is built and so cannot use any member.
  static QWidget* make_line(const QString& title, Pill* pill, Text* subtitle, Button* button) {
    auto* heading = row({new Text(title, theme::bold14), Gap{theme::spacing.space8}, pill});
    heading->addStretch();
    // The stretches above and below center the words beside the button, and the factor 1 gives the
    // spare width to the words.
    auto* line = row({{column({Stretch{}, heading, subtitle, Stretch{}}), 1}});
    line->setSpacing(theme::spacing.space16);
    line->addWidget(button);
    auto* view = new QWidget;
    view->setLayout(line);
    // Only the direction and the button's alignment change with the width. Side by side, the
    // button is centered vertically; below the words, it goes to the trailing edge, which also
    // suits right-to-left languages.
    arrange_by_width(view, least_wide, [line, button](bool is_wide) {
      line->setDirection(is_wide ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
      line->setAlignment(button, is_wide ? Qt::AlignVCenter : Qt::AlignTrailing);
    });
    return view;
  }

  Pill* pill_;
  Text* subtitle_;
  Button* button_;
};

// ---- The local network ----

class LanAccessCard : public TemporaryCard {
 public:
  explicit LanAccessCard(app_state::AppState& app)
      : TemporaryCard(texts::current().temporarilyAccessLocalNetworkResources(),
                      texts::current().active(), texts::current().accessResources()),
        app_(app) {
    // is_active_ is read at the press, so one button serves both ways. Turning the access on asks
    // first, turning it off does not.
    on_click(&button(), [this] { is_active_ ? begin(deactivate()) : ask(); });
    follow(this, app.settings.state(), [this](const SettingsState& state) {
      // A state without settings leaves the card as it was.
      if (state.settings) show_access(*state.settings);
    });
    follow(this, app.settings.errors(), [this](const SettingsError& error) { on_error(error); });
  }

 private:
  void show_access(const CompositeAppSettings& settings) {
    const auto& t = texts::current();
    const auto& allowed = settings.app_settings.lan_allow_minutes;
    // An organisation that has withdrawn the permission lets the access run out.
    is_active_ = settings.is_lan_access_active() && settings.can_request_lan_access();
    QString until;
    if (is_active_) {
      // An end can be named only if the access is limited in minutes and the end has been worked
      // out. In other cases the text says that it lasts until the next reconnect.
      const bool has_end = std::holds_alternative<api_wire::AllowedForMinutes>(allowed) &&
                           settings.derived->lan_allow_end;
      until =
          has_end ? t.activeUntil(*settings.derived->lan_allow_end) : t.activeUntilNextReconnect();
    }
    show_state(is_active_, until);
    button().setText(is_active_ ? t.deactivate() : t.accessResources());
    // Take access that still runs after the permission was withdrawn: is_active_ is false, so the
    // pill and subtitle are hidden, the button offers access again, and it is disabled here.
    button().setEnabled(settings.can_request_lan_access());
  }

  void ask() {
    const auto& t = texts::current();
    const auto& settings = app_.settings.state()->settings;
    // The settings can be missing at the moment of the press, and the text below depends on them.
    if (!settings) return;
    // Null when the access is not limited in minutes. The pointer reaches into the settings state,
    // so it is used only to build the text now and is not kept for the dialog's buttons.
    const auto* limited =
        std::get_if<api_wire::AllowedForMinutes>(&settings->app_settings.lan_allow_minutes);
    auto* body = new QWidget;
    body->setLayout(
        column({new Text(t.accessingLocalNetworkResourcesEG()), Gap{theme::spacing.space8},
                new Text(limited ? t.accessRequestDuration(limited->minutes)
                                 : t.eachAccessRequestLastsUntilNext())}));
    // Nothing is sent until the user confirms; only the second button starts the request.
    Modal::show(this, t.temporarilyAccessLocalNetworkResources(), body,
                {{t.cancel(), ButtonVariant::Secondary, {}, true},
                 {t.accessResources2(), ButtonVariant::SecondaryDestructive,
                  [this] { begin(activate()); }, true}});
  }

  // The stream carries the errors of all settings, so this picks out those about local network
  // access. A failed deactivation gets a toast, then leaves at the second check. A failed or
  // forbidden activation gets a dialog that can start the request again, and a new failure comes
  // back here.
  void on_error(const SettingsError& error) {
    if (!is_page_open()) return;
    const auto& t = texts::current();
    if (error.change == SettingsError::deactivate_lan_access)
      Toast::show(this, {error.message(t), ToastVariant::Error});
    if (error.change != SettingsError::activate_lan_access &&
        error.change != SettingsError::lan_access_not_allowed)
      return;
    Modal::show_message(this, t.requestAccessResourcesFailed(), t.trafficCouldNotSentLocalNetwork(),
                        {{t.cancel(), ButtonVariant::Secondary, {}, true},
                         {t.retryAccessResources(), ButtonVariant::Destructive,
                          [this] { begin(activate()); }, true}});
  }

  async::Task<> activate() {
    // The page is checked after the wait, since the user may have left in the meantime. A failure
    // ends quietly here, as on_error speaks for it.
    if (!co_await app_.settings.activate_temporary_lan_access() || !is_page_open()) co_return;
    Toast::show(this, {texts::current().accessResourcesRequestSuccessful(), ToastVariant::Success});
  }
  async::Task<> deactivate() {
    // The result is dropped on purpose: success shows in the card through the settings state, and
    // failure arrives in on_error.
    std::ignore = co_await app_.settings.deactivate_temporary_lan_access();
  }
  // Turning on and turning off share one handle, so a new change takes the place of the one before
  // it.
  void begin(async::Task<> change) {
    changing_ = async::spawn_local("local network access", std::move(change));
  }

  app_state::AppState& app_;
  bool is_active_ = false;
  async::TaskHandle<> changing_;
};

// ---- The administrator's code ----

std::optional<std::uint32_t> code_of(const QString& text) {
  // The flag is needed because toUInt gives 0 on failure, and 0 is also a number that fits.
  // "4294967295" gives a code, "4294967296" gives nothing.
  bool fits = false;
  const std::uint32_t code = text.toUInt(&fits);
  return fits ? std::optional(code) : std::nullopt;
}

// Asks for the code in a dialog, and closes that. `send` gets a code that is a number of the right
// size.
class CodeForm : public QWidget {
 public:
  explicit CodeForm(std::function<void(std::uint32_t)> send)
      : send_(std::move(send)),
        code_(new Input(texts::current().overrideCode())),
        disconnect_(
            new Button(texts::current().disconnect(), ButtonVariant::SecondaryDestructive)) {
    const auto& t = texts::current();
    auto* cancel_button = new Button(t.cancelLabel(), ButtonVariant::Secondary);
    auto* note = row({column({new Text(t.note(), theme::bold14), Stretch{}}),
                      Gap{theme::spacing.space4},
                      {new Text(t.overrideCodesMayExpireAfterTime()), 1}});
    setLayout(
        column({new Text(t.contactAdminObtainOverrideCodeTemporarily()), Gap{theme::spacing.space8},
                note, Gap{theme::spacing.space16}, code_, Gap{theme::spacing.space32},
                row({Stretch{}, cancel_button, Gap{theme::spacing.space8}, disconnect_})}));
    code_->field().setInputMethodHints(Qt::ImhDigitsOnly);
    // The digits rule keeps out what toUInt would let through, such as leading spaces. The last
    // rule is then left with numbers that are too large.
    code_->set_validator(validators::compose({validators::required(t.overrideCodeCannotEmpty()),
                                              validators::digits_only(t.overrideCodeMustNumber()),
                                              [](const QString& text) -> std::optional<QString> {
                                                if (code_of(text)) return std::nullopt;
                                                return QString(
                                                    texts::current().invalidOverrideCode());
                                              }}));
    // An empty field holds no code, so the button starts disabled, without showing an error before
    // the user has typed.
    disconnect_->setEnabled(false);
    // Validates at each change of the text, so the button is enabled just while the code passes
    // all the rules.
    code_->on_change([this](const QString&) { disconnect_->setEnabled(code_->validate()); });
    // Return reaches submit even while the button is disabled, so submit validates again.
    code_->on_submit([this](const QString&) { submit(); });
    on_click(cancel_button, [this] { Modal::containing(this).close(); });
    on_click(disconnect_, [this] { submit(); });
    // Marks the field that OverrideCard::ask focuses once the dialog is open.
    set_main_control(this, code_);
  }

 private:
  void submit() {
    // A valid text always gives a code, so the result of code_of can be dereferenced below.
    if (!code_->validate()) return;
    // The dialog closes before the code is sent, so the outcome appears over the page. The form is
    // still used after this call, so it must live until submit returns.
    Modal::containing(this).close();
    send_(*code_of(code_->text()));
  }

  std::function<void(std::uint32_t)> send_;
  Input* code_;
  Button* disconnect_;
};

class OverrideCard : public TemporaryCard {
 public:
  explicit OverrideCard(app_state::AppState& app)
      : TemporaryCard(texts::current().overrideClientConnection(), texts::current().on(),
                      texts::current().enterAdminCode()),
        app_(app) {
    on_click(&button(), [this] { ask(); });
    follow(this, app.settings.state(), [this](const SettingsState& state) {
      if (state.settings) show_override(*state.settings);
    });
    follow(this, app.settings.errors(), [this](const SettingsError& error) {
      // Other errors from the same stream belong to other cards.
      if (error.change == SettingsError::temporarily_disconnect && is_page_open())
        Toast::show(this, {error.message(texts::current()), ToastVariant::Error});
    });
  }

 private:
  void show_override(const CompositeAppSettings& settings) {
    const auto& t = texts::current();
    const bool is_active = settings.is_admin_override_active();
    const bool is_locked = settings.is_switch_locked();
    QString subtitle;
    // The end is read only while the override is active.
    if (is_active) subtitle = t.temporaryOverrideExpires(*settings.derived->override_end);
    // Comes second so that it wins: if the switch is locked, the hint about the code replaces the
    // time of expiry.
    if (is_locked) subtitle = t.enterCodeAdminTemporarilyControlConnection();
    show_state(is_active, subtitle);
    // A code is of use only while the switch is locked. An active override with an unlocked switch
    // therefore shows its expiry beside a disabled button.
    button().setEnabled(is_locked);
  }

  void ask() {
    // The form only collects the code. The card runs the request and keeps its handle, because the
    // dialog has closed by then.
    auto* form = new CodeForm([this](std::uint32_t code) {
      changing_ = async::spawn_local("override code", disconnect(code));
    });
    Modal::show(this, texts::current().overrideClientConnection(), form);
    // Comes after show, when the form is in the open dialog and can take the keyboard.
    focus_main_control(form);
  }

  async::Task<> disconnect(std::uint32_t code) {
    // As with local network access, failures are left to the error stream, and the page is checked
    // only after the wait.
    if (!co_await app_.settings.temporarily_disconnect_vayl_client(code) || !is_page_open())
      co_return;
    Toast::show(this,
                {texts::current().overrideClientConnectionSuccessful(), ToastVariant::Success});
  }

  app_state::AppState& app_;
  async::TaskHandle<> changing_;
};

}  // namespace

QWidget* make_lan_access_card(app_state::AppState& app) { return new LanAccessCard(app); }
QWidget* make_override_card(app_state::AppState& app) { return new OverrideCard(app); }

}  // namespace settings_screen
