// For tests: a real tunnel with the real firewall on the Mac of a test bed, without a daemon.

#pragma once

#include <gmock/gmock.h>

#include "bed/scenario.h"
#include "connection_config/connection_platform.h"
#include "daemon_tunnel/daemon_tunnel.h"
#include "firewall/engine.h"
#include "network_info/collect.h"
#include "product/service_addresses.h"
#include "settings/global_configuration.h"
#include "test_enrolment/enrol.h"
#include "tunnel_data_plane/preparations.h"

namespace daemon_tunnel {

// Holds a tunnel and what it needs around it: a two-thread runtime for the tasks, a one-thread
// runtime for the tunnel, the firewall engine and a registration. A test adjusts `configuration`
// after SetUp(), calls use(), and can then connect repeatedly. Connecting dereferences the
// firewall and the registration, so use() has to come first; it also overwrites the protocol and
// the MASQUE settings in `configuration`.
class TunnelScenario : public bed::Scenario {
 protected:
  void SetUp() override {
    // Without a bed both runtimes stay empty, so run() and start() must not be called then.
    if (!bed) return;
    // The threads of both runtimes inherit the Mac's network and resolver.
    mac.inside([&] {
      daemon_.emplace(async::Runtime::Options{.threads = 2});
      tunnel_thread_.emplace(async::Runtime::Options{.threads = 1});
    });
    configuration.operation_mode = settings::OperationMode::TunnelOnly;
    configuration.enable_pmtud = true;  // as the built-in defaults have it
    configuration.split_config = {};
    for (auto local : {"192.168.1.0/24", "2001:db8:1::/64", "fe80::/10", "ff00::/8"})
      configuration.split_config.ips.push_back({.address = *ip::Network::from_text(local)});
  }

  void TearDown() override {
    // The tunnel has to stop before the base class takes its part down, and stop() needs daemon_
    // to run on.
    disconnect();
    Scenario::TearDown();
  }

  // As the bed names them: "wireguard", "h3" or "h2"; or "race". Enrols, and starts the firewall
  // on `filter`, or on the Mac's own.
  void use(std::string protocol, std::unique_ptr<packet_filter::Control> filter = nullptr) {
    using enum settings::MasqueHttpVersion;
    using enum settings::VaylTunnelProtocol;
    // A name other than "wireguard" means MASQUE, and one other than "h2" or "h3", such as "race",
    // gets H3WithH2Fallback.
    configuration.vayl_tunnel_protocol = protocol == "wireguard" ? Wireguard : Masque;
    configuration.masque_settings = {protocol == "h2"   ? H2Only
                                     : protocol == "h3" ? H3Only
                                                        : H3WithH2Fallback};
    registration_ = std::make_shared<registration::Registration>(
        test_enrolment::enrol(mac, configuration.vayl_tunnel_protocol));
    mac.inside([&] {
      auto engine = firewall::FirewallEngine::create(filter ? std::move(filter)
                                                            : packet_filter::open().value());
      // The engine's task has to be running before the transaction below, since run() waits for
      // the result of the commit.
      firewall_ = engine.commander;
      firewall_engine = daemon_->spawner().spawn("firewall", std::move(engine.task));
    });
    run(firewall::FirewallTransactionBuilder()
            .start({}, firewall::CatchAllPolicy::Deny)
            .commit(*firewall_))
        .value();
  }

  // The error, or nothing. An earlier tunnel is stopped first.
  std::string connect() {
    auto connected = run(begin_connect());
    return connected ? "" : connected.error().to_debug();
  }

  // Not a coroutine: the steps before connect() run on the calling thread as soon as this is
  // called, which is why disconnect() may block here. The returned task is left to run() or
  // start().
  async::Task<connection_errors::StartupResult<tunnel_data_plane::TunnelConnectionInfo>>
  begin_connect() {
    disconnect();
    network_info::NetworkInfo network;
    // Collected inside the Mac, or it would describe the network of the process that runs the
    // test.
    mac.inside([&] { network = network_info::collect().value(); });
    auto status = async::unbounded_channel<daemon_status::ConnectionStatus>();
    // Replaces the receiver of an earlier attempt, so `statuses` belongs to the latest one.
    statuses = std::move(status.receiver);
    connection_config::ConnectionInputs inputs{
        .settings = std::make_shared<settings::GlobalConfiguration>(configuration),
        .network_info = async::watch(network).receiver,
        .firewall = *firewall_,
        .status = daemon_status::ConnectingStatusUpdater(status.sender),
        .platform = std::make_shared<connection_config::DesktopPlatform>(),
        .tunnel_thread = tunnel_thread_->spawner(),
        .fixed_ips = {.anycast_includes = {product::connectivity_check_address}},
        .split_config = split_tunnel::active_split_config(configuration, {}, {}, network),
        .connection_id_cache = cache};
    auto config = std::make_shared<connection_config::ConnectionConfig>(inputs, *registration_);
    // Read at this point, so a test sets its conditions before it connects.
    config->tunnel_settings.inner_reconnect_conditions = reconnect_conditions;
    tunnel = std::make_unique<DaemonTunnel>(config, *registration_);
    return tunnel->connect(
        {.registration = registration_,
         .routing = config->split_config.configured_tunnel_routing(),
         .mtu = tunnel_data_plane::device_mtu(configuration, configuration.vayl_tunnel_protocol),
         .attempt_context = context});
  }

  void disconnect() {
    // The stop is waited for before the object is destroyed. With no tunnel this does nothing, so
    // connecting for the first time and tearing down after a disconnect both work.
    if (tunnel) run(tunnel->stop());
    tunnel.reset();
  }

  // Until it has handled what nobody has waited for.
  void wait_for_firewall() {
    run(firewall::FirewallTransactionBuilder().commit(*firewall_)).value();
  }

  // As the daemon would, and waits for it.
  template <class T>
  T run(async::Task<T> task) {
    // The task itself runs on daemon_; the temporary runtime merely blocks the calling thread
    // until the handle has a result or bed::patience is over.
    return async::Runtime({.threads = 1}).block_on(result_of(start(std::move(task))));
  }
  template <class T>
  async::TaskHandle<T> start(async::Task<T> task) {
    // Returns at once, for tests that act while the task is still running.
    return daemon_->spawner().spawn("test", std::move(task));
  }

  // `bytes` is the ICMP payload: 56 makes an IPv4 packet of 56 + 8 + 20 = 84 bytes, which matters
  // when a test probes the MTU.
  bool pings(std::string host, std::string bytes = "56") {
    return mac.run({"ping", "-n", "-c1", "-i0.2", "-w60", "-s" + bytes, host}).status == 0;
  }

  // In both families.
  void expect_traffic(std::size_t bytes = 300'000) {
    for (std::string family : {"-4", "-6"}) {
      // A failed ASSERT leaves this function but not the test that called it, and skips the other
      // family.
      ASSERT_THAT(mac.fetch("https://site.example", {family}).value_or(""),
                  testing::HasSubstr("here: tunnel"))
          << family;
      EXPECT_TRUE(mac.downloads(bytes, {family})) << family;
    }
  }

  // Why the tunnel has ended, or nothing while it runs.
  std::string failure() {
    // Dereferences the tunnel, so it is for the time between connecting and disconnect().
    auto alive = run(tunnel->component_task_map().try_get_error());
    return alive ? "" : alive.error().to_debug();
  }

  vayl_stats::VaylStats stats() {
    std::optional<vayl_stats::VaylStats> answer;  // the tunnel waits only briefly for its loop
    // An empty answer makes wait_until ask again; the last answer is kept for the return.
    bed::wait_until("statistics", [&] { return (answer = run(tunnel->vayl_stats())).has_value(); });
    return *answer;
  }

 private:
  template <class T>
  static async::Task<T> result_of(async::TaskHandle<T> task) {
    // The first value() unwraps the timeout, the second the result of the spawned task.
    co_return (co_await async::timeout(bed::patience, task.wait())).value().value();
  }

  // Declared before the tunnel and the task handles, hence destroyed after them: the runtimes
  // outlive what runs on them.
  std::optional<async::Runtime> daemon_, tunnel_thread_;
  std::optional<firewall::FirewallCommander> firewall_;

 protected:
  std::shared_ptr<const registration::Registration> registration_;
  settings::GlobalConfiguration configuration;
  edge_dialer::InnerReconnectConditions reconnect_conditions;
  edge_dialer::ConnectionIdCache cache;
  connect_attempt::ConnectionAttemptContext context;
  async::TaskHandle<> firewall_engine;
  std::optional<async::Receiver<daemon_status::ConnectionStatus>> statuses;
  std::unique_ptr<DaemonTunnel> tunnel;
};

// Each test with each protocol. After "h3_ipv6" the edge answers only over that family.
class EachProtocol : public TunnelScenario, public testing::WithParamInterface<std::string> {
 protected:
  // The block comes after use(), so enrolment still has both families. "h3_ipv6" blocks the IPv4
  // address, "h3_ipv4" the IPv6 one, and plain "h3" neither.
  void SetUp() override {
    TunnelScenario::SetUp();
    if (!bed) return;
    use(protocol());
    if (GetParam() != protocol())
      bed({"block", over_ipv6() ? "192.0.2.40" : "2001:db8:40::1", "reject"});
  }

  // Without an underscore find() gives npos and substr() returns the whole name.
  std::string protocol() const { return GetParam().substr(0, GetParam().find('_')); }
  bool over_ipv6() const { return GetParam().ends_with("_ipv6"); }
};

// The parameter itself becomes the test's name, so it may contain just letters, digits and
// underscores.
#define FOR_PROTOCOLS(suite, ...)                                 \
  INSTANTIATE_TEST_SUITE_P(, suite, testing::Values(__VA_ARGS__), \
                           [](const auto& info) { return info.param; })
// Relies on the joining of adjacent string literals, so the argument must be a literal: "h3" gives
// "h3_ipv4", "h3_ipv6".
#define OVER_EITHER_FAMILY(protocol) protocol "_ipv4", protocol "_ipv6"

}  // namespace daemon_tunnel
