/*
 * Builds the app's window on a test daemon and a test desktop whose answers are set here. The
 * constructor fills in the registration, the settings and the calls for the chosen owner, and only
 * then makes the app state and the view that use them. After that, tell() passes a status to the
 * app, and settle() turns the event loop until animations and layouts are done. A caller that
 * wants to measure or draw the window settles it after its last change.
 */
#include "app_pictures/device.h"

#include <QApplication>
#include <QDeadlineTimer>
#include <algorithm>

#include "app_pictures/measurements.h"
#include "components/flow.h"
#include "components/layout.h"
#include "screens/main_view.h"

namespace app_pictures {

using ipc_manager::answer;
using vayl_ipc::DomainWithDescription;
using vayl_ipc::HostWithDescription;
using vayl_ipc::IpNetWithDescription;
using vayl_ipc::OperationMode;

namespace {

constexpr int longest_animation_ms = 600;
// On a busy machine that time can pass before the app has had any.
constexpr int least_turns = 200;

// These lists are at namespace scope, so the answering lambdas can use them without a capture.
// They mix entries with and without a description, IPv4 and IPv6, and short and long words.
const std::vector<IpNetWithDescription> networks = {
    {ip::Network::from_text("10.0.0.0/8").value(), "Private networks"},
    {ip::Network::from_text("172.16.0.0/12").value(), std::nullopt},
    {ip::Network::from_text("192.168.0.0/16").value(), std::nullopt},
    {ip::Network::from_text("2001:db8:40::/48").value(), "The laboratory in the old building"}};
const std::vector<HostWithDescription> hosts = {{"printer.office.example", "Second floor"},
                                                {"a-host-with-a-very-long-name.branch.example"}};
const std::vector<DomainWithDescription> domains = {{"intranet"}, {"home.arpa", "This house"}};

// Name and id are the same, so "Production" denotes one network whichever of the two
// `virtual_network_in_use` holds.
registration::RegistrationVirtualNetwork network(const std::string& name) {
  return {.id = name, .name = name, .comment = {}, .is_default = false};
}

}  // namespace

void settle() {
  // Widgets that appear or leave have a graphics effect until then, however slow the machine is.
  const auto appears = [](const QWidget* widget) { return widget->graphicsEffect() != nullptr; };
  // The loop goes on while one of three things holds: the 600 ms are not over, fewer than 200
  // turns were made, or a widget still has a graphics effect. A fast machine is held by the time
  // and a slow one by the turns. No widget may keep an effect for good, as the loop would then not
  // end.
  const QDeadlineTimer deadline(longest_animation_ms);
  for (int turn = 0; turn < least_turns || !deadline.hasExpired() ||
                     std::ranges::any_of(QApplication::allWidgets(), appears);
       ++turn)
    QApplication::processEvents(QEventLoop::AllEvents, 10);
  // Comes after the loop, since the events handled there can still ask for new layouts.
  components::finish_layouts();
}

Device::Device(Owner owner) {
  // The ids are fixed, so a page that shows them looks the same in each run.
  daemon_.registration->id = identifiers::RegistrationId(
      identifiers::ConsumerRegistrationId::from_text("6f1c0a52-9d3e-4b7a-8c15-2e90d47b63fa")
          .value());
  daemon_.registration->device_id.value =
      uuid::Uuid::from_text("0b8e2f6d-51c7-4a39-b2d4-7f60e1c98a35").value();
  daemon_.settings.allow_updates = true;
  // These two are the answers for a device without an organization. They have to be set before
  // belong_to_organization(), which replaces the first.
  daemon_.calls.get_mdm_configurations = [] { return answer<vayl_ipc::MdmConfigurations>({}); };
  daemon_.calls.get_current_organization = [] { return answer<std::string>(""); };
  if (owner == Owner::consumer) belong_to_consumer();
  if (owner == Owner::organization) belong_to_organization();
  if (owner == Owner::nobody) {
    // The capture copies the registration while it is still there, as the member becomes an error
    // just below. When the app asks for a consumer registration, the copy is put back, and the
    // onboarding can go on as on a registered device.
    daemon_.calls.create_consumer_registration = [this, registration = daemon_.registration] {
      daemon_.registration = registration;
      return ipc_manager::done();
    };
    daemon_.registration =
        std::unexpected(vayl_ipc::IpcError::of(vayl_ipc::IpcStatus::MissingRegistration));
    desktop_.wants_permission = true;
  }

  auto& calls = daemon_.calls;
  // From here on the answers are the same for all owners.
  add_measurements(calls);
  calls.get_fallback_domains = [] { return answer<std::vector<DomainWithDescription>>(domains); };
  calls.get_network_info_ffi = [] {
    return answer<network_info::NetworkInfoReply>(
        {{.info = {},
          .tunnel_interface_v4 = ip::Address::from_text("172.16.0.2").value(),
          .tunnel_interface_v6 =
              ip::Address::from_text("2001:db8:110:8a36:e1c4:9f05:7b21:d3aa").value()}});
  };
  calls.get_vayl_stats = [] {
    // Fixed figures of a tunnel that is up. The loss is a fraction, so 0.004 means 4 packets in
    // 1000.
    vayl_stats::VaylStats stats{.vayl_is_on = true,
                                .time_since_handshake = 240,
                                .bytes_sent = 1'200'000,
                                .bytes_received = 48'000'000,
                                .estimated_latency_ms = 23,
                                .estimated_loss = 0.004F};
    stats.protocol = vayl_stats::TunnelConnectionProtocol::Http3;
    stats.edge_info = {.colo = "AMS", .metal = {}};
    stats.tls_info.emplace().post_quantum_enabled = true;
    return answer<vayl_stats::VaylStats>(stats);
  };

  // Made last, so that whatever the app asks for from its first moment gets the owner's answers.
  // The app state refers to `daemon_` and `desktop_`, which are declared before it and therefore
  // destroyed after it.
  app_ = std::make_unique<app_state::AppState>(daemon_, desktop_.host);
  window_ = std::make_unique<QWidget>();
  window_->setLayout(components::column({new screens::MainView(*app_)}));
}

// The pages go first, so that what they still tell the daemon reaches it.
Device::~Device() {
  // settle() then runs while `app_` and `daemon_` still exist, which gives the calls that the
  // pages left behind time to finish.
  window_.reset();
  settle();
}

// Turns the event loop itself, so that the app can connect in the meantime. There is no time
// limit: the app has to connect for this to return.
void Device::tell(daemon_status::DaemonStatus status) {
  while (daemon_.connections == 0) QApplication::processEvents(QEventLoop::AllEvents, 10);
  daemon_.tell(std::move(status));
}

// Covers the settings that a user makes alone: proxy mode with its port, Wi-Fi networks that pause
// the tunnel, and a split tunnel that excludes.
void Device::belong_to_consumer() {
  auto& settings = daemon_.settings;
  settings.operation_mode = OperationMode::VaylProxy;
  settings.vayl_tunnel_protocol = settings::VaylTunnelProtocol::Masque;
  settings.proxy_port = 40000;
  settings.disable_for_wifi = true;
  for (const char* name : {"cafe", "Grandmother's house"})
    settings.disable_for_networks.push_back(settings::TrustedSSID::of(name).value());
  daemon_.calls.get_excluded_ips = [] {
    return answer<std::vector<IpNetWithDescription>>(networks);
  };
  daemon_.calls.get_excluded_hosts = [] { return answer<std::vector<HostWithDescription>>(hosts); };
}

// Changes the registration in place, so there has to be one. The constructor calls this only for
// an organization, whose registration is not replaced by an error.
void Device::belong_to_organization() {
  auto& registered = *daemon_.registration;
  registered.account =
      registration::VaylAccount::Team{.id = {}, .managed = {}, .organization = "acme"};
  for (const char* name : {"Production", "Laboratory"})
    registered.virtual_networks.push_back(network(name));
  registered.virtual_network_in_use = "Production";

  auto& settings = daemon_.settings;
  settings.operation_mode = OperationMode::VaylWithDnsOverHttps;
  settings.switch_locked = true;
  settings.lan_allow_minutes = api_wire::AllowedForMinutes{30};
  settings.gateway_id = "1f0a9c52d7";
  settings.profile_id = "default-profile";

  auto& calls = daemon_.calls;
  // Takes the place of the constructor's empty answer. None of the two configurations is active.
  calls.get_mdm_configurations = [] {
    return answer<vayl_ipc::MdmConfigurations>(
        {{.active = std::nullopt, .available = {"Office", "Field work"}}});
  };
  // The entries that the consumer excludes are included here, so the two owners cover both kinds
  // of split tunnel.
  calls.get_included_hosts = [] { return answer<std::vector<HostWithDescription>>(hosts); };
  calls.get_included_routes = [] { return answer<std::vector<IpNetWithDescription>>(networks); };
  calls.get_global_acceleration_status = [] {
    vayl_ipc::GlobalAccelerationStatus status;
    // The decision is optional and absent in a new status; emplace() makes one, whose two flags
    // are then set.
    auto& decision = status.global_acceleration.emplace();
    decision.autoswitch = decision.allow_manual_override = true;
    return answer<vayl_ipc::GlobalAccelerationStatus>(status);
  };
}

}  // namespace app_pictures
