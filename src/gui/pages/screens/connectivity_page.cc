/*
 * Builds the page that tells how DNS, the tunnel and the API reach the service. The sections are
 * all made once, and from then on followers of the app's states rewrite their rows and decide
 * which rows and sections can be seen. Each section fills in its own values, while the page hides
 * the sections that do not apply to the operation mode or the acceleration status. The one action
 * is the reset of the encryption keys, which runs as a task and reports its result in a toast.
 */
#include "screens/connectivity_page.h"

#include "components/button.h"
#include "components/copy_text.h"
#include "components/follow.h"
#include "components/keep_focus.h"
#include "components/page.h"
#include "components/pill.h"
#include "components/surface.h"
#include "components/surface_rows.h"
#include "components/toast.h"
#include "components/tooltip.h"
#include "events/log.h"
#include "home/status_texts.h"

namespace screens {

using namespace components;
using vayl_ipc::EndpointSelection;
using vayl_ipc::OperationMode;

namespace {

QString or_missing(const std::optional<std::string>& text) {
  return text ? QString::fromStdString(*text) : QString(texts::current().notAvailable());
}

QString name_of(EndpointSelection selection) {
  const auto& t = texts::current();
  return selection == EndpointSelection::GlobalAcceleration ? t.globalAccelerationLabel()
                                                            : t.quorvaneAnycast();
}

// Whether the daemon answers the names that this device asks for. The subscription of an
// organisation covers DNS over HTTPS only.
bool has_dns(const repositories::CompositeAppSettings& settings) {
  switch (settings.app_settings.operation_mode) {
    case OperationMode::DnsOverHttps:
    case OperationMode::VaylWithDnsOverHttps:
      return true;
    case OperationMode::DnsOverTls:
    case OperationMode::VaylWithDnsOverTls:
    case OperationMode::Vayl:
      return !settings.is_gatefold();
    // A mode that is not named above hides the DNS section.
    default:
      return false;
  }
}

PillColors good(const theme::ColorTokens& colors) {
  return {colors.bg.success_subtle, colors.legible(colors.text.success, colors.bg.success_subtle),
          colors.bg.success_subtle};
}
PillColors bad(const theme::ColorTokens& colors) {
  return {colors.bg.danger_subtle, colors.legible(colors.text.danger, colors.bg.danger_subtle),
          colors.bg.danger_subtle};
}

struct Row {
  explicit Row(const QString& title)
      : text(new Text({}, theme::bold14)), view(simple_row(title, text)) {}
  // Declared before `view`, because members are initialised in this order and the row is built
  // around the text. A copy of the struct points to the same two widgets, which is what lets the
  // followers capture it by value.
  Text* text;
  QWidget* view;
};
struct CopyableRow {
  explicit CopyableRow(const QString& title)
      : text(new CopyableText({}, theme::bold14)), view(simple_row(title, text)) {}

  // Const, since it changes the widgets and not the pointers: the followers call it on captured
  // copies, which are const in their lambdas. A missing and an empty value both clear the text and
  // hide the row.
  void show(const std::optional<std::string>& value) const {
    text->set_text(QString::fromStdString(value.value_or("")));
    view->setVisible(value && !value->empty());
  }
  CopyableText* text;
  QWidget* view;
};

// Two things can disable this button: its own reset and a package update. `is_updating_` remembers
// the latter, so that the end of one does not lift the other.
class ResetButton : public Button {
 public:
  explicit ResetButton(app_state::AppState& app)
      : Button(texts::current().resetKeys(), ButtonVariant::Secondary), app_(app) {
    on_click(this, [this] { resetting_ = async::spawn_local("resetting the keys", reset()); });
    follow(this, app.banners.facts(), [this](const shell::BannerFacts& facts) {
      is_updating_ = facts.package_update_in_progress;
      // While a reset runs, only the flag is noted; `reset` applies it when it is done.
      if (!is_loading()) setEnabled(!is_updating_);
    });
  }

 private:
  async::Task<> reset() {
    const auto& t = texts::current();
    set_loading(true, t.settingsPage_connectivity_resetting());
    const auto done = co_await app_.connectivity.rotate_keys();
    set_loading(false);
    // The update may have begun or ended during the wait, so the flag is read again here rather
    // than before it.
    setEnabled(!is_updating_);
    if (!done) LOG_ERROR("Failed to reset the encryption keys").with("err", done.error());
    Toast::show(this, done
                          ? ToastContent{t.encryptionKeysResetSuccessfully(), ToastVariant::Success}
                          : ToastContent{t.failedResetEncryptionKeys(), ToastVariant::Error});
  }

  app_state::AppState& app_;
  bool is_updating_ = false;
  async::TaskHandle<> resetting_;
};

QWidget* make_dns_section(app_state::AppState& app) {
  const auto& t = texts::current();
  const Row protocol(t.dnsProtocol());
  const CopyableRow subdomain(t.subdomain());
  auto* list = new SurfaceList({protocol.view, subdomain.view});
  // The rows are captured as copies of their pointers and the app by reference, which is why the
  // app has to outlive the page.
  const auto show = [=, &app] {
    const auto& settings = app.settings.state()->settings;
    // Without settings the rows keep what they have; the page hides the whole section meanwhile.
    if (!settings) return;
    const auto& status = *app.status.state();
    // Checked first, because with a daemon problem neither the protocol nor "off" could be vouched
    // for.
    if (status.daemon_connection_problem) {
      protocol.text->setText(texts::current().notAvailable());
    } else {
      protocol.text->setText(
          status.is_connected(*app.tunnel.state())
              ? QString::fromStdString(settings->app_settings.dns_mode_display_name())
              : QString(texts::current().off()));
    }
    // Only an organisation has this row; for others the empty value hides it.
    subdomain.show(settings->is_gatefold() ? settings->app_settings.gateway_id : std::nullopt);
    // Comes after `show`, as it repeats the text just set.
    set_tooltip(subdomain.text, subdomain.text->text(), {.wide = true});
  };
  // `show` reads the settings, the tunnel and the status together, so a change in any of the three
  // has to run it.
  follow(list, app.settings.state(), [=](const auto&) { show(); });
  follow(list, app.tunnel.state(), [=](const auto&) { show(); });
  follow(list, app.status.state(), [=](const auto&) { show(); });
  return make_section(t.dnsConnection(), list);
}

QWidget* make_tunnel_section(app_state::AppState& app) {
  const auto& t = texts::current();
  auto* status = new Pill({}, PillVariant::Primary);
  const Row protocol(t.vaylTunnelProtocol()), data_center(t.quorvaneDataCenter());
  const CopyableRow v4(t.ipv4Tunnel()), v6(t.ipv6Tunnel());
  const Row endpoints(t.tunnelEndpoints());
  auto* list = new SurfaceList({simple_row(t.connectionStatus(), status), protocol.view,
                                data_center.view, v4.view, v6.view, endpoints.view});
  const auto show_status = [=, &app] {
    const auto& state = *app.tunnel.state();
    const auto& problem = app.status.state()->daemon_connection_problem;
    // A problem with the daemon outweighs the tunnel's state: even a tunnel that counts as
    // connected then gets the bad colours. Connecting and loading count as good, so that the pill
    // does not turn red on the way to a connection.
    const bool is_good =
        !problem && (state.is_connected() || state.is<daemon_status::Connecting>() ||
                     state.is<home::TunnelConnectionStateLoading>());
    status->setText(home::status_label(state, problem, texts::current()));
    status->set_colors(is_good ? good : bad);
  };
  follow(list, app.tunnel.state(), [=](const auto&) { show_status(); });
  follow(list, app.status.state(), [=](const auto&) { show_status(); });
  follow(list, app.connectivity.state(), [=](const connectivity::ConnectivityState& state) {
    // The rows below may be hidden or shown by this update, one with the keyboard among them.
    const KeepFocus keep(list);
    protocol.text->setText(or_missing(state.tunnel_protocol_display_name));
    data_center.text->setText(or_missing(state.colo));
    data_center.view->setVisible(state.colo.has_value());
    v4.show(state.interface_v4);
    v6.show(state.interface_v6);
  });
  follow(list, app.global_acceleration.state(), [=](const auto& state) {
    // Needs both a status and acceleration within it; otherwise the row is hidden and its old text
    // stays unseen.
    const bool is_known = state.status && state.status->global_acceleration;
    endpoints.view->setVisible(is_known);
    if (is_known) endpoints.text->setText(name_of(state.status->selected_vayl_endpoints));
  });
  auto* keys = new Surface(nullptr, simple_row(t.encryptionKeys(), new ResetButton(app)));
  auto* cards = new QWidget;
  cards->setLayout(column({list, Gap{theme::spacing.space16}, keys}));
  return make_section(t.tunnelConnection(), cards);
}

QWidget* make_api_section(app_state::AppState& app) {
  const auto& t = texts::current();
  const Row endpoints(t.apiEndpoints());
  auto* card = new Surface(nullptr, endpoints.view);
  follow(card, app.global_acceleration.state(), [=](const auto& state) {
    // Without a status the old text stays, but the page hides the section in that case.
    if (state.status) endpoints.text->setText(name_of(state.status->selected_api_endpoints));
  });
  return make_section(t.apiConnection(), card);
}

}  // namespace

QWidget* make_connectivity_page(app_state::AppState& app) {
  const auto& t = texts::current();
  auto* waiting = new Text(t.waitingForService(), theme::body14_secondary);
  auto* dns = make_dns_section(app);
  auto* tunnel = make_tunnel_section(app);
  auto* api = make_api_section(app);
  auto* page = make_page(t.connectivityLabel(), {waiting, dns, tunnel, api});
  follow(page, app.settings.state(), [=](const settings_keeper::SettingsState& state) {
    const auto& settings = state.settings;
    // The waiting text and the settings exclude each other: until settings arrive, the DNS and
    // tunnel sections stay hidden too.
    waiting->setVisible(!settings);
    dns->setVisible(settings && has_dns(*settings));
    tunnel->setVisible(settings &&
                       repositories::uses_tunnel(settings->app_settings.operation_mode));
  });
  follow(page, app.global_acceleration.state(), [=](const auto& state) {
    // Depends on the acceleration status alone, not on the settings or the operation mode.
    api->setVisible(state.status && state.status->global_acceleration);
  });
  return page;
}

}  // namespace screens
