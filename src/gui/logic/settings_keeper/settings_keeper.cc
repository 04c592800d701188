/*
 * Merges the settings, the configurations and the registration into one state for the rows, and
 * sends the changes that users make. Every change passes through send(), which reports a failure
 * or a long silence in errors_; most are started by begin(), which keeps one running task for each
 * kind of change. The state is not altered by an answer but by the repositories, whose news makes
 * show() build it again. The operation mode is the exception: wanted_mode_ covers the daemon's
 * value until the daemon has answered and its settings have been fetched again.
 */
#include "settings_keeper/settings_keeper.h"

#include "events/log.h"

namespace settings_keeper {

using async::Task;
using repositories::ProductType;
using vayl_ipc::IpcResult;
using vayl_ipc::LocalNetworkAccessRequest;
using vayl_ipc::OperationMode;

namespace {

// How long a request may stay silent before the user hears of it. Neither value ends the request.
constexpr auto patience_with_daemon = std::chrono::seconds(5);
constexpr auto patience_with_service = std::chrono::seconds(60);

// For the log only, in fixed English; users read SettingsError::message() instead.
std::string_view failure_of(SettingsError::Change change) {
  switch (change) {
    case SettingsError::operation_mode:
      return "Unable to update operation mode.";
    case SettingsError::virtual_network:
      return "Unable to update virtual network.";
    case SettingsError::configuration:
      return "Unable to update configuration.";
    case SettingsError::lan_access_not_allowed:
    case SettingsError::activate_lan_access:
      return "Unable to activate LAN access.";
    case SettingsError::deactivate_lan_access:
      return "Unable to deactivate LAN access.";
    case SettingsError::temporarily_disconnect:
      return "Unable to set admin override code.";
    case SettingsError::disable_for_ethernet:
      return "Unable to set disable for ethernet.";
    case SettingsError::disable_for_wifi:
      return "Unable to set disable for wifi.";
    case SettingsError::families_mode:
      return "Unable to set families mode.";
    case SettingsError::proxy_port:
      break;
  }
  return "Unable to set proxy port.";
}

}  // namespace

// This may be a mode that the daemon has not confirmed yet, since show() puts the wanted one into
// the settings.
std::optional<OperationMode> SettingsState::operation_mode() const {
  if (!settings) return std::nullopt;
  return settings->app_settings.operation_mode;
}

// Points into this state, so it must not be kept once the state is replaced. Null when no network
// is in use or its id is not in the list.
const registration::RegistrationVirtualNetwork* SettingsState::selected_virtual_network() const {
  for (const auto& network : virtual_networks)
    if (network.id == virtual_network_in_use) return &network;
  return nullptr;
}

SettingsKeeper::SettingsKeeper(const ipc_manager::DaemonCalls& calls,
                               repositories::Repositories& repositories)
    : calls_(calls), repositories_(repositories) {
  settings_ = repositories.settings.latest().follow_changes([this](auto&) {
    // The order matters: the check for the proxy mode reads state_, which show() has to fill
    // first.
    show();
    leave_proxy_mode_without_masque();
  });
  configurations_ =
      repositories.mdm_configurations.latest().follow_changes([this](auto&) { show(); });
  registration_ = repositories.registration.latest().follow_changes([this](auto&) { show(); });
  repositories.settings.keep_fresh();
  repositories.mdm_configurations.keep_fresh();
  // The callbacks above serve later changes; these two calls do the same for what is known
  // already.
  show();
  leave_proxy_mode_without_masque();
}

void SettingsKeeper::show() {
  SettingsState state{.settings = *repositories_.settings.latest(),
                      .mdm_configurations = *repositories_.mdm_configurations.latest()};
  // Either level may be empty. Then the state has no virtual networks and none in use.
  if (const auto& known = *repositories_.registration.latest(); known && *known) {
    state.virtual_networks = (*known)->virtual_networks;
    state.virtual_network_in_use = (*known)->virtual_network_in_use;
  }
  // Without this, news from any of the three repositories would make a row jump back to the old
  // mode while the change is still on its way.
  if (state.settings && wanted_mode_) state.settings->app_settings.operation_mode = *wanted_mode_;
  state_.set(std::move(state));
}

// The local proxy exists with MASQUE only. Each news from the daemon leads to one attempt: a daemon
// that refuses is not asked again and again.
void SettingsKeeper::leave_proxy_mode_without_masque() {
  // This looks at the shown mode, not at the daemon's. Once Vayl is wanted, further news finds no
  // proxy mode here and starts no second attempt.
  const auto* consumer = consumer_settings();
  if (consumer && consumer->operation_mode == OperationMode::VaylProxy &&
      consumer->vayl_tunnel_protocol != settings::VaylTunnelProtocol::Masque)
    update_operation_mode(OperationMode::Vayl);
}

// Null while the settings are unknown and for an organisation. The pointer leads into state_, so
// it must not be used after show() or across a co_await.
const api_wire::AppSettings* SettingsKeeper::consumer_settings() const {
  const auto& settings = state_->settings;
  return settings && !settings->is_gatefold() ? &settings->app_settings : nullptr;
}

// ---- Changes ----

void SettingsKeeper::update_operation_mode(OperationMode mode) {
  // Compares with the shown mode, so choosing a mode that is already on its way does nothing.
  // While the settings are unknown there is nothing to equal, and the request goes out.
  if (mode == state_->operation_mode()) return;
  wanted_mode_ = mode;
  show();
  // Bound to neither kind of product, unlike most changes here. The task for afterwards is only
  // made at this point; apply() runs it after the answer.
  begin(
      SettingsError::operation_mode, [this, mode] { return calls_.set_operation_mode(mode); },
      show_confirmed_mode());
}

// From here on the daemon's own word counts, also when it has refused the mode.
Task<> SettingsKeeper::show_confirmed_mode() {
  repositories_.settings.mark_dirty();
  std::ignore = co_await repositories_.settings.get();
  // Cleared only after the fetch, whether or not that worked. Cleared earlier, the old mode would
  // show for a moment, and a proxy mode about to be left could set off another attempt. No
  // repository reports this reset, hence the show().
  wanted_mode_.reset();
  show();
}

void SettingsKeeper::update_virtual_network(std::string id) {
  const auto* selected = state_->selected_virtual_network();
  const auto& change = changes_[SettingsError::virtual_network];
  const bool is_changing = change && !change.ended();  // which takes as long as the service does
  // The state keeps the old network while a change is running. With "a" in use and a change to "b"
  // under way, choosing "a" must still be sent, or there would be no way back.
  if (selected && selected->id == id && !is_changing) return;
  begin(SettingsError::virtual_network,
        for_organizations([this, id = std::move(id)] { return calls_.set_virtual_network(id); }),
        refresh_registration());
}

// The daemon tells the new virtual network only when the tunnel has been made anew.
Task<> SettingsKeeper::refresh_registration() {
  // Waits for nothing: the new registration reaches the state through the callback set up in the
  // constructor.
  repositories_.registration.mark_dirty();
  co_return;
}

void SettingsKeeper::update_configuration(std::string name) {
  const auto& known = state_->mdm_configurations;
  // With no configurations to choose from there is nothing to switch, and the call is dropped
  // without an error.
  if (!known || known->available.empty() || known->active == name) return;
  begin(SettingsError::configuration,
        [this, name = std::move(name)] { return calls_.set_mdm_configuration({name}); });
}

void SettingsKeeper::update_families_mode(settings::Families families) {
  const auto* current = consumer_settings();
  // Leaves quietly for an organisation or unknown settings, as the two functions below do. The new
  // value is not shown ahead of time; it arrives with the daemon's settings.
  if (!current || current->families == families) return;
  begin(SettingsError::families_mode,
        for_consumers([this, families] { return calls_.set_families_mode(families); }));
}

void SettingsKeeper::update_disable_for_ethernet(bool disable) {
  const auto* current = consumer_settings();
  if (!current || current->disable_for_ethernet == disable) return;
  begin(SettingsError::disable_for_ethernet,
        for_consumers([this, disable] { return calls_.set_disable_ethernet(disable); }));
}

void SettingsKeeper::update_disable_for_wifi(bool disable) {
  const auto* current = consumer_settings();
  if (!current || current->disable_for_wifi == disable) return;
  begin(SettingsError::disable_for_wifi,
        for_consumers([this, disable] { return calls_.set_disable_wifi(disable); }));
}

Task<bool> SettingsKeeper::update_proxy_port(std::uint16_t port) {
  const auto* current = consumer_settings();
  // True without any request when the port is already set, and also when there are no consumer
  // settings.
  if (!current || current->proxy_port == port) co_return true;
  co_return co_await send(SettingsError::proxy_port,
                          for_consumers([this, port] { return calls_.set_vayl_proxy_port(port); }));
}

// ---- Temporary rights ----

Task<bool> SettingsKeeper::activate_temporary_lan_access() {
  const auto& settings = state_->settings;
  // These refusals are silent: only a missing permission is told as an error, below.
  if (!settings || !settings->is_gatefold() || settings->is_lan_access_active()) co_return false;
  if (!settings->can_request_lan_access()) {
    // Carries no cause and has an empty message, so whoever follows the errors must recognise it
    // by its kind.
    errors_.tell({SettingsError::lan_access_not_allowed, {}});
    co_return false;
  }
  co_return co_await send(SettingsError::activate_lan_access, for_organizations([this] {
                            return calls_.set_lan_access(LocalNetworkAccessRequest::Allow);
                          }));
}

Task<bool> SettingsKeeper::deactivate_temporary_lan_access() {
  // Sent without a look at the state, unlike the activation.
  return send(SettingsError::deactivate_lan_access, for_organizations([this] {
                return calls_.set_lan_access(LocalNetworkAccessRequest::StopCurrentAccess);
              }));
}

Task<bool> SettingsKeeper::temporarily_disconnect_vayl_client(std::uint32_t override_code) {
  // The code only lifts the lock: a Mac whose user has connected before stays connected.
  auto disconnect = [](const ipc_manager::DaemonCalls* calls, std::uint32_t code) static -> Result {
    // A refused code ends the matter here and the client stays connected. The error is passed on
    // whole, because override_message() finds in its details whether the code was wrong or tried
    // too often.
    auto accepted = co_await calls->set_override_code({code});
    if (!accepted) co_return std::unexpected(std::move(accepted.error()));
    co_return co_await calls->set_always_on(false);
  };
  // The coroutine takes what it needs as parameters, which are copied into its frame. Captures
  // would live in the lambda object and could be gone when it resumes.
  return send(SettingsError::temporarily_disconnect,
              for_organizations([=, this] { return disconnect(&calls_, override_code); }));
}

// ---- Sending ----

SettingsKeeper::Request SettingsKeeper::for_consumers(Request request) {
  // Only wraps the request. The product is looked at when the request is sent, not when the user
  // makes the change.
  return [this, send = std::move(request)] {
    return repositories_.only_for(ProductType::consumer, "setting", send);
  };
}
SettingsKeeper::Request SettingsKeeper::for_organizations(Request request) {
  return [this, send = std::move(request)] {
    return repositories_.only_for(ProductType::gatefold, "setting", send);
  };
}

void SettingsKeeper::begin(SettingsError::Change change, Request request,
                           std::optional<Task<>> afterwards) {
  // Storing the new handle lets go of the old one, which is how an unsent change is replaced: two
  // modes chosen in a row lead to one request. Other kinds have their own handle and carry on.
  changes_[change] = async::spawn_local("changing a setting",
                                        apply(change, std::move(request), std::move(afterwards)));
}

Task<> SettingsKeeper::apply(SettingsError::Change change, Request request,
                             std::optional<Task<>> afterwards) {
  // The result can be ignored, since send() has already reported a failure. What follows runs in
  // both cases, as a refused mode has to be taken back too.
  std::ignore = co_await send(change, std::move(request));
  if (afterwards) co_await *std::move(afterwards);
}

Task<bool> SettingsKeeper::send(SettingsError::Change change, Request request) {
  // Runs beside the request and ends with this function, so an answer in time keeps it from
  // speaking.
  auto noticing = async::spawn_local("a late answer", notice_silence(change));
  IpcResult<> done = co_await request();
  if (done) co_return true;
  LOG_ERROR("{}", failure_of(change)).with("err", done.error());
  // A user hears of one failure per request. A refusal after 2 seconds is told as it is; one after
  // 7 seconds is only logged, because the silence was told at 5. The returned value is the real
  // outcome either way.
  if (!noticing.ended()) errors_.tell({change, std::move(done.error())});
  co_return false;
}

// A request that changes something has no time limit of its own, since nobody would know what has
// become of it.
Task<> SettingsKeeper::notice_silence(SettingsError::Change change) {
  // These two wait for a service beyond the daemon and get 60 seconds instead of 5.
  const bool needs_service =
      change == SettingsError::virtual_network || change == SettingsError::configuration;
  co_await async::sleep(needs_service ? patience_with_service : patience_with_daemon);
  LOG_WARN("The daemon has not answered yet").with("change", failure_of(change));
  // The request goes on after this and may still succeed, in which case the state changes although
  // an error was shown.
  errors_.tell({change, vayl_ipc::Timeout()});
}

texts::Text localized_name(OperationMode mode, bool is_gatefold,
                           const texts::QuorvaneLocalizations& t) {
  // For an organisation several modes share a name: both DNS modes are one, and so are the three
  // that carry traffic and DNS. The name therefore cannot serve to tell modes apart.
  switch (mode) {
    case OperationMode::DnsOverHttps:
      return is_gatefold ? t.dnsOnly() : t.operationMode_dnsOnlyDoh();
    case OperationMode::DnsOverTls:
      return is_gatefold ? t.dnsOnly() : t.dnsOnlyTls();
    case OperationMode::Vayl:
      return is_gatefold ? t.trafficDns() : t.trafficDnsUdp();
    case OperationMode::VaylWithDnsOverHttps:
      return is_gatefold ? t.trafficDns() : t.trafficDnsHttps();
    case OperationMode::VaylWithDnsOverTls:
      return is_gatefold ? t.trafficDns() : t.trafficDnsTls();
    case OperationMode::VaylProxy:
      return t.operationMode_localProxy();
    case OperationMode::PostureOnly:
      return t.operationMode_postureOnly();
    case OperationMode::TunnelOnly:
      break;
  }
  return t.operationMode_trafficOnly();
}

}  // namespace settings_keeper
