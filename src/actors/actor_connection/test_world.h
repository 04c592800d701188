// For the tests: the actor on a bus, with the real firewall engine and played connections.

#pragma once

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <deque>

#include "actor_connection/connection_actor.h"
#include "async/testing.h"
#include "bus/testing.h"
#include "extension_commands/messages.h"
#include "extension_commands/retirement.h"
#include "firewall/test_firewall.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "vayl_ipc/transient_update.h"

namespace actor_connection::test {

using namespace std::chrono_literals;
using connection_errors::VaylRuntimeError;
using connection_errors::VaylStartupError;
using network_info::NetworkInfo;
using Settings = settings::GlobalConfiguration;
using Texts = std::vector<std::string>;

// What the played host returns as the only routable API address. It belongs to a range that is
// reserved for documentation.
inline constexpr ip::Address api_address(198, 51, 100, 7);
// Time on the test's clock from the start of a connection to its success or failure. It also
// limits the wait at a portal when the order sets no deadline for the firewall.
inline constexpr auto start_takes = 1s;

inline NetworkInfo wifi(std::string ssid, std::uint8_t subnet) {
  NetworkInfo network;
  auto& interface = network.v4_ifaces.emplace_back();
  // The interface is the same in each network made here, so that two of them differ only by SSID
  // and subnet, as when a device roams.
  interface.name = interface.id = "en0";
  interface.addr = {192, 168, subnet, 2};
  interface.gateway = ip::Address(192, 168, subnet, 1);
  interface.network = *ip::Network::from_text(fmt::format("192.168.{}.0/24", subnet));
  interface.kind = machine::WiFi{std::move(ssid)};
  // The gateway is also the resolver, at the usual DNS port.
  network.dns_servers = {{*interface.gateway, 53}};
  return network;
}
inline NetworkInfo home() { return wifi("Home", 1); }
inline NetworkInfo cafe() { return wifi("Cafe", 2); }
inline NetworkInfo with_own_resolver(NetworkInfo network) {
  // Replaces only the setup DNS; interfaces and dns_servers stay as they were.
  network.setup_dns.assign(network_info::advertised_dns_targets.begin(),
                           network_info::advertised_dns_targets.end());
  return network;
}

template <class Id>
Id numbered(std::uint8_t number) {
  Id id;
  // Ids with different numbers differ in their first byte, which is enough to make them unequal.
  id.value.bytes[0] = number;
  return id;
}

inline registration::Registration team_registration(std::uint8_t number = 1) {
  registration::Registration made;
  // The number goes into the id and the public key, so registrations with different numbers differ
  // in both.
  made.config.registration_id = numbered<identifiers::GuildRegistrationId>(number);
  made.config.public_key = std::to_string(number);
  made.config.account = registration::VaylAccount::Team();
  return made;
}
inline registration::RegistrationState registered(
    registration::Registration made = team_registration()) {
  return registration::Registered{std::make_shared<const registration::Registration>(made)};
}

// "Connected", "Connecting", "Manual", "NoNetwork" ...
inline std::string in_short(const daemon_status::DaemonStatus& status) {
  using namespace daemon_status;
  // Cuts the debug text at the first space or parenthesis, and keeps all of it if there is
  // neither.
  auto name_of = [](std::string text) { return text.substr(0, text.find_first_of(" (")); };
  if (auto* down = std::get_if<Disconnected>(&status))
    return name_of(record::to_debug(down->reason));
  if (auto* unable = std::get_if<Unable>(&status)) return name_of(record::to_debug(unable->reason));
  return std::holds_alternative<Connected>(status) ? "Connected" : "Connecting";
}

// A host whose connections do what the test has set, and which keeps what they were asked.
struct PlayedHost : ConnectionHost {
  std::deque<VaylStartupError> start_failures;      // the starts after them succeed
  std::optional<VaylStartupError> extension_fails;  // always, and the daemon's own tunnel works
  std::optional<bool> tunnel_works = true;          // none: the check hangs
  bool network_works = true;
  bool has_portal = false;    // to which nobody logs in
  bool spoils_https = false;  // without a login, and without harm to the tunnel
  bool log_hangs = false;
  bool port_is_taken = false;
  async::Duration api_lookup_takes{}, stop_takes{};
  // Belongs to the host and not to one connection: a failure that is sent while nothing listens
  // waits for the next connection that asks.
  async::UnboundedChannel<VaylRuntimeError> failures = async::unbounded_channel<VaylRuntimeError>();

  // A deque, because each Connection keeps a reference to its order, and appending to a deque
  // leaves references to the earlier elements valid.
  std::deque<ConnectionOrder> orders;  // without their captive locks
  // Goes up when a start succeeds and down at the end of stop(), so a connection that is slow to
  // stop still counts.
  int running = 0;
  int rechecks = 0;
  int filter_checks = 0;
  int dns_reapplied = 0;
  std::vector<bool> qlog;
  std::vector<bool> muted_starts;  // whether the log leaves them out
  // Called first in stop(), while the connection still counts as running, so a test can look at
  // the state at that moment.
  std::function<void()> on_stop = [] {};

  struct Connection : VaylConnectionType {
    // Takes the captive lock out of the order. The order stays in `orders` for the test to
    // inspect, and would otherwise keep the lock alive long after the attempt.
    Connection(PlayedHost& host, ConnectionOrder& order)
        : host(host), order(order), lock(std::exchange(order.captive_lock, std::nullopt)) {}

    // Returns nothing if cancelled, an error if the test has planned one, and otherwise success.
    // What it records at the beginning is kept in every case.
    Task<Start> start(async::CancellationToken cancellation) override {
      host.muted_starts.push_back(events::is_muted());
      order.status.advance_stage(daemon_status::CheckingNetwork{});
      order.attempt_context.set(&connect_attempt::AttemptFacts::last_tunnel_protocol,
                                vayl_stats::TunnelConnectionProtocol::Http3);
      // Prefers the first IPv4 interface, then the first IPv6 one; without either the address is a
      // default one.
      source = order.network.read([](const NetworkInfo& network) {
        for (const auto* interfaces : {&network.v4_ifaces, &network.v6_ifaces})
          if (!interfaces->empty()) return interfaces->front().addr;
        return ip::Address();
      });
      // Kept as it was at the start, because is_outdated_by() compares later networks with it.
      lan = local_network(order.network.value());
      // Gives the connection a firewall rule of its own, so that World::rules() shows whether the
      // connection's rules or the base ones are in place. The interface is the one that
      // tunnel_name() reports.
      std::ignore = co_await firewall::FirewallTransactionBuilder()
                        .allow_interface("utun9", {{172, 16, 0, 2}})
                        .commit(order.firewall);
      if (host.has_portal) co_return co_await wait_for_login(cancellation);
      // The wait has a result only if the cancellation comes first. Running into the timeout is
      // the normal way on.
      if (co_await async::timeout(start_takes, cancellation.cancelled())) co_return std::nullopt;
      lock.reset();
      // Looks at the settings in the order, so the same host fails for the extension and succeeds
      // once the daemon stands in. It comes before the queue, which therefore loses no entry to
      // such a failure.
      if (host.extension_fails && settings::uses_network_extension(*order.settings))
        co_return std::unexpected(*host.extension_fails);
      // Each start that gets this far uses up one planned failure: with two in the queue, the
      // third such start succeeds.
      if (host.start_failures.empty()) {
        ++host.running;
        co_return connection_errors::StartupResult<>();
      }
      auto failure = host.start_failures.front();
      host.start_failures.pop_front();
      co_return std::unexpected(failure);
    }
    Task<Start> wait_for_login(async::CancellationToken cancellation) {
      order.attempt_context.set(&connect_attempt::AttemptFacts::captive_portal,
                                {{order.network.value(), async::now()}});
      async::Instant end = async::after(start_takes);
      // With a firewall deadline the attempt lasts until then and holds the captive lock; without
      // one it lasts start_takes and opens nothing.
      if (!order.captive_portal_fw_until.is_none()) {
        end = async::after(order.captive_portal_fw_until.remaining());
        // A lock handed over by an earlier attempt is used again. Otherwise one must first be
        // taken for the detection, since the change to the login phase starts from an existing
        // lock.
        if (!lock) lock = co_await firewall::CaptiveLock::allow_captive_detection(order.firewall);
        lock = co_await firewall::CaptiveLock::transition_to_captive_login(*std::move(lock));
      }
      auto cancelled = co_await async::timeout_at(end, cancellation.cancelled());
      // Released before either way out, so that no opening in the firewall outlasts the attempt
      // through this connection.
      lock.reset();
      if (cancelled) co_return std::nullopt;
      co_return std::unexpected(
          VaylStartupError{VaylStartupError::CaptivePortalConnectionAttemptTimeout});
    }
    Task<> stop() override {
      host.on_stop();
      // The count goes down only after this pause, so that build() notices a new connection that
      // does not wait for the old one to stop.
      co_await async::sleep(host.stop_takes);
      --host.running;
      co_return;
    }
    Task<VaylRuntimeError> get_next_task_map_error() override {
      co_return *co_await host.failures.receiver.receive();
    }
    Task<bool> validate_connectivity() override {
      // Without a value the check never ends, and so the line below never reads an empty optional.
      if (!host.tunnel_works) co_await async::sleep_until(async::never);
      co_return *host.tunnel_works;
    }
    bool is_outdated_by(const NetworkInfo& network) const override {
      // The routing comes from the order, so the answer depends on how the local ranges have
      // changed since the start and not on the SSID as such.
      return is_outdated(order.split_config.configured_tunnel_routing(), lan,
                         local_network(network));
    }
    split_tunnel::LanRangeConfig local_network(const NetworkInfo& network) const {
      return split_tunnel::lan_range_config(*order.settings, network);
    }
    void reapply_dns_and_fallbacks(const network_info::NetworkChanges&) override {
      ++host.dns_reapplied;
    }
    std::optional<ip::Address> tunnel_local_endpoint() const override { return source; }
    std::optional<ip::Address> proxy_local_endpoint() const override { return {}; }
    std::optional<std::string> tunnel_name() const override { return "utun9"; }
    std::optional<edge::MetalInfo> tunnel_metal_info() const override { return {}; }
    std::optional<std::vector<ip::Network>> tunnel_exclude_addrs() const override { return {}; }
    std::optional<vayl_ipc::DefaultDnsFallbacks> default_fallbacks() const override { return {}; }
    Task<connection_requests::VaylConnectionInfo> connection_info() override {
      connection_requests::VaylConnectionInfo info;
      info.stats.emplace().bytes_sent = 77;
      co_return info;
    }
    Task<std::optional<vayl_ipc::DnsStats>> dns_stats() override { co_return std::nullopt; }
    Task<std::optional<tunnel_protocol::ConnectionLogState>> set_connection_log(
        tunnel_protocol::ConnectionLogState state) override {
      // Notes each switch in order, and confirms the state that was asked for.
      host.qlog.push_back(state == tunnel_protocol::ConnectionLogState::Enabled);
      co_return state;
    }
    Task<std::optional<bool>> flush_connection_log() override {
      // Long enough for a test to see whether the actor takes other messages while a flush is
      // pending.
      if (host.log_hangs) co_await async::sleep(32s);
      co_return std::nullopt;
    }
    Task<bool> set_frequent_connection_stats(bool) override { co_return true; }

    PlayedHost& host;
    ConnectionOrder& order;
    std::optional<firewall::CaptiveLock> lock;
    ip::Address source;
    split_tunnel::LanRangeConfig lan;
  };

  bool is_ready() const override { return true; }
  std::unique_ptr<VaylConnectionType> build(ConnectionOrder order) override {
    // Reports an overlap but builds the connection all the same, so the test runs on.
    EXPECT_EQ(running, 0) << "a second connection";
    return std::make_unique<Connection>(*this, orders.emplace_back(std::move(order)));
  }
  Task<std::vector<ip::Address>> routable_api_ips(settings::SharedConfiguration) override {
    co_await async::sleep(api_lookup_takes);
    co_return std::vector{api_address};
  }
  Task<ConnectivityRecheck::Result> check_connectivity(NetworkInfo) override {
    // Counted when the check begins, so one that is abandoned halfway counts too.
    ++rechecks;
    co_await async::sleep(100ms);
    // Both cases look alike to the check; only start() tells them apart, as it is held up by
    // has_portal alone. Either one hides the value of network_works.
    if (has_portal || spoils_https) co_return {captive_portal::Detection()};
    if (network_works) co_return {};
    co_return {std::unexpected(captive_portal::DetectionError::BadNetwork)};
  }
  bool can_listen(const Settings&) override { return !port_is_taken; }
  Task<> ensure_firewall_enabled() override {
    ++filter_checks;
    co_return;
  }
};

// Begins enrolled with an organisation, at home, with the switch on. Change that before start().
struct World {
  World() {
    settings.always_on = true;
    settings.organization.emplace();
    settings.tunnel_provider = settings::TunnelProvider::Daemon;
  }

  // Registers the fakes before the bus starts, so that the actor's first messages already reach
  // them.
  Task<> start() {
    bus.fake([this](const daemon_status::StatusChanged& update) {
      status = update.status;
      // `status` takes every update, but the story only those whose short name is new. Several
      // stages of one start therefore appear as a single "Connecting".
      if (story.empty() || story.back() != in_short(status)) story.push_back(in_short(status));
    });
    bus.fake([this](extension_commands::RetirePacketTunnel) { ++retirements; });
    bus.fake([this](extension_commands::AwaitPacketTunnelRetirement command) {
      // Keeping the command leaves the request open. Otherwise it is destroyed when this fake
      // returns.
      if (retirement_hangs) unsettled.push_back(std::move(command));
    });
    bus.fake([this](extension_commands::BeginConnectCycle command) {
      using Status = extension_commands::PacketTunnelStartStatus;
      ++extension_tries;
      // Without a value nothing is reported, and whoever waits for the start must rely on a
      // timeout. The failure is sent along with Started too, where DaemonStandIn does not look at
      // it.
      if (extension_is_approved)
        command.senders.report_start_status(
            {*extension_is_approved ? Status::Started : Status::Failed, extension_failure});
    });
    bus.fake([this](snapshots::PathEvidence) { ++evidence; });
    // The actor gets copies. Later changes of the members reach it only as updates, for instance
    // through publish_settings() and move_to().
    bus.add<ConnectionActor>(
        ConnectionActorArgs{{std::make_shared<const Settings>(settings), registration, network},
                            announcement,
                            firewall.commander(),
                            host});
    bus.start();
    co_await settle();
  }
  Task<> start_connected() {
    co_await start();
    // The start has begun during settle(), so it is over by the end of this pause. Reading the
    // story also empties it, and the test continues with a blank one.
    co_await async::sleep(start_takes);
    EXPECT_EQ(take_story(), (Texts{"Connecting", "Connected"}));
  }

  // The clock jumps only when all have nothing left to do.
  static Task<> settle() { co_await async::sleep(1ms); }
  template <class Update>
  static Task<> tell(Update update) {
    // When this returns, the immediate consequences are done, but not what takes longer on the
    // clock: a start that the update causes needs another start_takes.
    co_await bus::send_update(std::move(update));
    co_await settle();
  }
  Task<> publish_settings() {
    // Makes a new object each time, so that editing `settings` afterwards cannot change what the
    // actor already holds.
    return tell(settings_manager::SettingsChanged{std::make_shared<const Settings>(settings)});
  }
  Task<> move_to(NetworkInfo next) {
    // The next network must differ from the present one, as the result is dereferenced without a
    // check.
    return tell(network_info::NetworkInfoChanged{*network_info::replace_if_changed(network, next)});
  }

  // The statuses since the last call.
  Texts take_story() { return std::exchange(story, {}); }
  std::string rules() { return firewall.filter().rules(); }
  // For how many seconds of that time the filter lets everything pass.
  Task<int> seconds_open(async::Duration time) {
    int open = 0;
    // Takes one sample a second, beginning at once: ten seconds give ten samples, at 0 to 9. An
    // opening that falls between two samples is not counted.
    for (async::Instant end = async::after(time); async::now() < end;) {
      open += rules().empty();
      co_await async::sleep(1s);
    }
    co_return open;
  }
  // Counts the connections that were built, whether or not their start succeeded.
  std::size_t attempts() const { return host->orders.size(); }

  Settings settings;
  registration::RegistrationState registration = registered();
  NetworkInfo network = home();
  std::optional<registration::VirtualNetworkAnnouncement> announcement;

  daemon_status::DaemonStatus status;
  Texts story;
  int retirements = 0;
  bool retirement_hangs = false;
  std::vector<extension_commands::AwaitPacketTunnelRetirement> unsettled;
  int evidence = 0;
  std::optional<bool> extension_is_approved = true;  // none: the app hangs
  connection_errors::PacketTunnelStartFailure extension_failure;
  int extension_tries = 0;

  firewall::TestFirewall firewall;
  std::shared_ptr<PlayedHost> host = std::make_shared<PlayedHost>();
  // Declared last and so destroyed first, while the firewall and the host that the actor works
  // with still exist.
  bus::TestBus bus;
};

}  // namespace actor_connection::test
