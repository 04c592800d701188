#include "screens/home_page.h"

#include <QApplication>
#include <QScrollArea>

#include "components/appear.h"
#include "components/discard.h"
#include "components/flow.h"
#include "components/keep_focus.h"
#include "components/layout.h"
#include "components/pill.h"
#include "components/surface.h"
#include "components/toast.h"
#include "screens/banner_stack.h"
#include "screens/footer.h"
#include "screens/links.h"
#include "screens/stages.h"
#include "settings_screen/pickers.h"

namespace screens {

using namespace components;
using home::ConnectionButton;

namespace {

// So that nothing moves when the state changes. In a narrow page its words may take two lines.
constexpr int least_place_height = 370;
constexpr int least_narrow_place_height = 387;
constexpr int least_wide = 500;
constexpr int label_top = 245;
constexpr int side_margin = 24;

ButtonVariant variant_of(ConnectionButton::Look look) {
  switch (look) {
    case ConnectionButton::secondary:
      return ButtonVariant::Secondary;
    case ConnectionButton::destructive:
      return ButtonVariant::SecondaryDestructive;
    case ConnectionButton::primary:
      break;
  }
  return ButtonVariant::Primary;
}

}  // namespace

HomePage::HomePage(app_state::AppState& app, std::function<void()> open_settings)
    : app_(app),
      picture_(new ConnectionPicture),
      label_((new Text({}, theme::heading30))->align(Qt::AlignCenter)),
      subtitle_((new Text({}, theme::body16))->align(Qt::AlignCenter)->limit_lines(2)),
      button_(new Button(texts::current().connect(), ButtonVariant::Primary, ButtonSize::Lg)),
      note_((new Text({}, theme::body12.in(theme::secondary_text)))->align(Qt::AlignCenter)),
      post_quantum_(new Pill(texts::current().homePage_badge_postQuantum(), PillVariant::Outline)),
      connection_(make_connection()),
      place_(new QWidget),
      loading_(make_initializing_stage()) {
  using shell::Banner;
  arrange_by_width(place_, least_wide, [place = place_](bool is_wide) {
    place->setMinimumHeight(is_wide ? least_place_height : least_narrow_place_height);
  });
  place_->setLayout(column({connection_, loading_}));
  auto* content = new QWidget;
  auto* page =
      column({new BannerStack(app.banners, {Banner::captive_portal}, open_settings), Stretch{},
              place_, Gap{12}, row({Stretch{}, post_quantum_, Stretch{}}), Gap{8}, note_, Gap{16},
              settings_screen::make_home_choices(app), Stretch{}, Gap{16}, make_footer()});
  page->setContentsMargins(side_margin, 16, side_margin, 16);
  content->setLayout(page);
  auto* scroll = new QScrollArea;
  scroll->setFrameShape(QFrame::NoFrame);
  scroll->setWidgetResizable(true);
  scroll->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  scroll->setFocusPolicy(Qt::NoFocus);
  scroll->setWidget(content);

  auto* fixed = new BannerStack(app.banners,
                                {Banner::reauth, Banner::certificate, Banner::large_hosts_file,
                                 Banner::system_extension, Banner::tunnel_mtu},
                                std::move(open_settings));
  fixed->setContentsMargins(side_margin, 16, side_margin, 0);
  setLayout(column({fixed, Piece(scroll, 1)}));

  clicks_ignored_.setSingleShot(true);
  connect(&clicks_ignored_, &QTimer::timeout, this,
          [this] { place_->setAttribute(Qt::WA_TransparentForMouseEvents, false); });

  followings_.push_back(app.tunnel.state().follow([this](auto&) { show_state(); }));
  followings_.push_back(app.trouble.state().follow_changes([this](auto&) { show_state(); }));
  followings_.push_back(app.status.state().follow_changes([this](auto&) { show_state(); }));
  followings_.push_back(app.connectivity.state().follow_changes([this](auto&) { show_state(); }));
  followings_.push_back(
      app.progress.displayed().follow([this](double percent) { picture_->set_progress(percent); }));
  followings_.push_back(app.trouble.results().follow([this](bool is_restored) {
    if (!isVisible()) return;  // the user has turned to something else
    const auto& t = texts::current();
    Toast::show(this,
                is_restored
                    ? ToastContent{t.homePage_connectionRestored_toast(), ToastVariant::Success}
                    : ToastContent{t.homePage_connectionRetryFailed_toast(), ToastVariant::Error});
  }));
}

QWidget* HomePage::make_connection() {
  on_click(button_, unless_ignored([this] {
             const auto button = home::connection_button(*app_.tunnel.state(), *app_.status.state(),
                                                         texts::current());
             if (!button) return;
             button->connects ? app_.tunnel.connect() : app_.tunnel.disconnect();
           }));
  auto* words = new QWidget;
  words->setLayout(column({label_, Gap{4}, subtitle_}));
  auto* view = new QWidget;
  view->setLayout(column({row({Stretch{}, picture_, Stretch{}}), Gap{label_top - 242}, words,
                          Gap{12}, Stretch{}, row({Stretch{}, button_, Stretch{}})}));
  return view;
}

void HomePage::show_state() {
  const KeepFocus keep(place_);
  const auto& t = texts::current();
  const auto& tunnel = *app_.tunnel.state();
  const auto& status = *app_.status.state();
  picture_->show_state(tunnel);
  label_->setText(home::status_label(tunnel, status.daemon_connection_problem, t));
  subtitle_->setText(home::status_subtitle(tunnel, status, t));
  show_button();
  const auto note = home::temporary_control_note(status, t);
  note_->setText(note ? QString(*note) : QString());
  note_->setVisible(note.has_value());
  post_quantum_->setVisible(uses_post_quantum_encryption());
  show_error(current_error());
  QWidget* first = error_panel_;
  if (!first && button_->isVisibleTo(place_)) first = button_;
  set_main_control(place_, first);
}

// One button for all states, so that it keeps the keyboard.
void HomePage::show_button() {
  const auto button =
      home::connection_button(*app_.tunnel.state(), *app_.status.state(), texts::current());
  button_->setVisible(button.has_value());
  if (!button) return;
  const bool is_another = std::exchange(connects_, button->connects) != button->connects;
  // Behind an error it changes with each attempt, while the buttons of the error stay.
  if (is_another && !error_panel_) ignore_clicks_for_a_moment();
  button_->setText(button->label);
  button_->set_colors([variant = variant_of(button->look)] { return colors_of(variant); });
}

bool HomePage::uses_post_quantum_encryption() const {
  const auto& settings = app_.status.state()->setting_data;
  return app_.connectivity.state()->post_quantum_enabled && settings && !settings->is_gatefold() &&
         repositories::uses_tunnel(settings->app_settings.operation_mode) &&
         !app_.trouble.state()->reason;
}

// The second click of a double click, or one that was meant for a button which has just gone, would
// else undo what the user wants.
void HomePage::ignore_clicks_for_a_moment() {
  if (!isVisible()) return;
  place_->setAttribute(Qt::WA_TransparentForMouseEvents);
  clicks_ignored_.start(QApplication::doubleClickInterval());
}

// Only the mouse is kept from the buttons themselves: they need the keyboard meanwhile.
std::function<void()> HomePage::unless_ignored(std::function<void()> press) const {
  return [this, press = std::move(press)] {
    if (!clicks_ignored_.isActive()) press();
  };
}

std::optional<home::ErrorMapping> HomePage::current_error() const {
  const auto& t = texts::current();
  const auto& status = *app_.status.state();
  if (status.daemon_connection_problem)
    return home::ErrorMapping::from_connection_problem(*status.daemon_connection_problem, t);
  const auto& reason = app_.trouble.state()->reason;
  if (!reason) return std::nullopt;
  return home::ErrorMapping::from_unable_reason(*reason, status, t);
}

void HomePage::show_error(const std::optional<home::ErrorMapping>& error) {
  const auto& status = *app_.status.state();
  const bool is_loading = !error && app_.trouble.state()->is_loading;
  loading_->setVisible(is_loading);
  connection_->setVisible(!error && !is_loading);
  const bool can_disconnect = status.is_connection_toggle_available();
  const std::string shown =
      error ? error->code + error->title + error->message + (can_disconnect ? "+" : "") : "";
  const bool is_trying = app_.trouble.state()->is_trying && !status.daemon_connection_problem;
  if (shown == shown_error_) {
    if (error_panel_) error_panel_->show_attempt(is_trying);
    return;
  }
  const bool was_error = !shown_error_.empty();
  const auto* focused = qobject_cast<QAbstractButton*>(window()->focusWidget());
  const bool was_in_panel = error_panel_ && error_panel_->isAncestorOf(focused);
  shown_error_ = shown;
  discard(std::exchange(error_panel_, nullptr));
  if (error) {
    ErrorActions actions{.learn_more = unless_ignored(
                             [this, url = error->help_url()] { open_link(app_.host, url); }),
                         .solve = {},
                         .disconnect = {}};
    if (!status.daemon_connection_problem) {
      if (error->is_login_action) {
        actions.solve = unless_ignored([this] { app_.orchestrator.log_in(); });
      } else {
        actions.solve = unless_ignored([this] { app_.tunnel.connect(), app_.sysex.retry(); });
      }
      if (can_disconnect) actions.disconnect = unless_ignored([this] { app_.tunnel.disconnect(); });
    }
    error_panel_ = new ErrorPanel(*error, actions);
    error_panel_->show_attempt(is_trying);
    // Keep the keyboard on the same action: a key meant for "Disconnect" must not connect.
    for (auto* button : error_panel_->findChildren<QAbstractButton*>())
      if (was_in_panel && button->text() == focused->text()) set_main_control(error_panel_, button);
    place_->layout()->addWidget(error_panel_);
    // Tab comes to the panel where it would come to the connection.
    order_after(button_, error_panel_);
  }
  if (!isVisible()) return;
  if (was_error != error.has_value())
    (new Appear(error ? error_panel_ : is_loading ? loading_ : connection_))->enter();
  ignore_clicks_for_a_moment();
}

}  // namespace screens
