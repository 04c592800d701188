/*
 * Makes the tunnels that the connection actor orders and lets the actor drive them through its own
 * interface. The host turns an order into a connection that is built but not started, and gives
 * each one the same platform, tunnel thread and DNS log sender. The connection then mostly
 * forwards to a VaylConnection and puts its outcomes into the actor's terms. The host also answers
 * questions that concern no single connection: which API addresses to route, whether there is a
 * captive portal, and whether the needed ports can be had.
 */
#include "vayl_svc/connection_host.h"

#include "api_hosts/endpoint_manager.h"
#include "async/blocking.h"
#include "connection_config/connection_platform.h"
#include "events/log.h"
#include "firewall/pf_watcher.h"
#include "proxying_dns/listen_sockets.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "vayl_connection/connection.h"
#include "vayl_proxy/vayl_forward_proxy.h"

namespace vayl_svc {
namespace {

using actor_connection::ConnectionHost;
using actor_connection::ConnectionOrder;
using actor_connection::VaylConnectionType;
using async::Task;
using tunnel_protocol::ConnectionLogState;
using vayl_connection::ConnectionStartParameters;

// Where a method does more than forward, it narrows a richer outcome: a failed check becomes
// false, and a missing DNS part becomes nullopt.
class DaemonConnection : public VaylConnectionType {
 public:
  // `connection_` is declared before `parameters_` and so is initialized first, while `parameters`
  // is still whole. With the members the other way round, the registration would be read from
  // parameters that had already been moved away.
  DaemonConnection(connection_config::ConnectionInputs inputs, ConnectionStartParameters parameters)
      : connection_(std::move(inputs), *parameters.registration),
        parameters_(std::move(parameters)) {}

  // Can be called once, because it moves `parameters_` into the connection. It has three endings:
  // a startup error, nullopt when the start was cancelled, and an empty success. Cancelling is
  // kept apart from the errors so that the caller need not take it for a failed attempt.
  Task<Start> start(async::CancellationToken cancelled) override {
    auto outcome = co_await connection_.start(std::move(parameters_), cancelled);
    if (auto* error = std::get_if<connection_errors::VaylStartupError>(&outcome))
      co_return std::unexpected(std::move(*error));
    if (std::holds_alternative<vayl_connection::Cancelled>(outcome)) co_return std::nullopt;
    co_return connection_errors::StartupResult<>();
  }
  Task<> stop() override { return connection_.stop(); }
  Task<connection_errors::VaylRuntimeError> get_next_task_map_error() override {
    return connection_.get_next_task_map_error();
  }

  // Only tells whether the check succeeded; the reason for a failure is dropped here.
  Task<bool> validate_connectivity() override {
    co_return (co_await connection_.validate_connectivity()).has_value();
  }
  bool is_outdated_by(const network_info::NetworkInfo& network) const override {
    return connection_.is_outdated_by(network);
  }
  void reapply_dns_and_fallbacks(const network_info::NetworkChanges& changes) override {
    connection_.reapply_dns_and_fallbacks(changes);
  }

  std::optional<ip::Address> tunnel_local_endpoint() const override {
    return connection_.tunnel_local_endpoint();
  }
  std::optional<ip::Address> proxy_local_endpoint() const override {
    return connection_.proxy_local_endpoint();
  }
  std::optional<std::string> tunnel_name() const override { return connection_.tunnel_name(); }
  std::optional<edge::MetalInfo> tunnel_metal_info() const override {
    return connection_.tunnel_metal_info();
  }
  std::optional<std::vector<ip::Network>> tunnel_exclude_addrs() const override {
    return connection_.tunnel_exclude_addrs();
  }

  // Tells three cases apart: nullopt when the connection has no DNS part, the resolvers when there
  // are fallbacks, and FallbacksDisabled when DNS is there but has none. Merging the first and the
  // last would hide whether DNS runs at all.
  std::optional<vayl_ipc::DefaultDnsFallbacks> default_fallbacks() const override {
    if (!connection_.has_dns()) return std::nullopt;
    if (auto resolvers = connection_.default_fallbacks()) return vayl_ipc::Fallbacks{*resolvers};
    return vayl_ipc::FallbacksDisabled{};
  }

  // Initializers run in the order written, so the stats are awaited before the other fields are
  // read. `config` refers into the connection, which must therefore live until this task is done.
  Task<connection_requests::VaylConnectionInfo> connection_info() override {
    const auto& config = connection_.config();
    co_return connection_requests::VaylConnectionInfo{
        .stats = co_await connection_.vayl_stats(),
        .metal_info = connection_.metal_info(),
        .peer_addr = connection_.peer_addr(),
        .tunnel_protocol = config.settings->vayl_tunnel_protocol,
        .data_plane = config.use_network_extension ? edge::ConnectionDataPlane::NetworkExtension
                                                   : edge::ConnectionDataPlane::Daemon};
  }

  // Without a DNS part the answer is nullopt at once, and the connection is not asked.
  Task<std::optional<vayl_ipc::DnsStats>> dns_stats() override {
    if (!connection_.has_dns()) co_return std::nullopt;
    co_return co_await connection_.dns_stats();
  }

  Task<std::optional<ConnectionLogState>> set_connection_log(ConnectionLogState state) override {
    return connection_.set_connection_log(state);
  }
  Task<std::optional<bool>> flush_connection_log() override {
    return connection_.flush_connection_log();
  }
  Task<bool> set_frequent_connection_stats(bool enabled) override {
    return connection_.set_frequent_connection_stats(enabled);
  }

 private:
  vayl_connection::VaylConnection connection_;
  ConnectionStartParameters parameters_;  // until the start
};

// Holds what outlasts a single connection. Its members are const, so a connection built late gets
// the same platform, thread and log as the first.
class DaemonHost : public ConnectionHost {
 public:
  DaemonHost(async::Spawner tunnel_thread, DnsLogSender dns_log)
      : tunnel_thread_(tunnel_thread), dns_log_(std::move(dns_log)) {}

  bool is_ready() const override { return platform_->is_ready(); }

  // Nothing runs until start() is called on the result. The order is split in two: the inputs go
  // to the connection when it is constructed, and the start parameters wait in DaemonConnection.
  // The order is passed by value, so its fixed addresses, split configuration and captive lock can
  // be moved out of it.
  std::unique_ptr<VaylConnectionType> build(ConnectionOrder order) override {
    return std::make_unique<DaemonConnection>(
        connection_config::ConnectionInputs{.settings = order.settings,
                                            .network_info = order.network,
                                            .firewall = order.firewall,
                                            .status = order.status,
                                            .platform = platform_,
                                            .tunnel_thread = tunnel_thread_,
                                            .virtual_network = order.virtual_network,
                                            .fixed_ips = std::move(order.fixed_ips),
                                            .split_config = std::move(order.split_config),
                                            .split_cache = order.split_tunnel_cache,
                                            .connection_id_cache = order.connection_id_cache},
        ConnectionStartParameters{.registration = order.registration,
                                  .captive_portal_fw_until = order.captive_portal_fw_until,
                                  .dns_log_sender = dns_log_,
                                  .captive_lock = std::move(order.captive_lock),
                                  .attempt_context = order.attempt_context});
  }

  // The organization in the settings decides: with one, the addresses are those of routable_ips(),
  // without one just the consumer addresses. They are copied into a vector because callers get no
  // view into `hosts`, which ends with this coroutine.
  Task<std::vector<ip::Address>> routable_api_ips(settings::SharedConfiguration settings) override {
    auto hosts = co_await api_hosts::EndpointManager::get().get_config();
    auto addresses = settings->organization ? hosts.routable_ips() : hosts.consumer.ips;
    co_return std::vector(addresses.begin(), addresses.end());
  }

  // This is no coroutine: the configuration is derived and the line logged at the call, and only
  // the check itself is left to the returned task. `config` is moved into it because this
  // function's locals are gone once it returns.
  Task<captive_portal::CaptivePortalConnectivityResult> check_connectivity(
      network_info::NetworkInfo network) override {
    auto config = platform_->captive_portal_config(network);
    LOG_DEBUG("Checking for connectivity").with("captive_portal_config", network.to_line());
    return captive_portal::check_connectivity(std::move(config));
  }

  // Tests just what the operation mode needs: its proxy port, if it has one, and the DNS sockets,
  // if it proxies DNS. A mode with neither gives true without a test. When the proxy port cannot
  // be had, the DNS sockets are not tried.
  bool can_listen(const settings::GlobalConfiguration& settings) override {
    if (auto port = settings.operation_mode.proxy_port(); port && !vayl_proxy::can_listen(*port))
      return false;
    return !proxies_dns(settings.operation_mode) || proxying_dns::can_listen();
  }

  // The work is handed to async::blocking so that it does not hold up the other tasks of this
  // thread. A failure goes to the log and nowhere else, so the caller carries on and cannot tell.
  Task<> ensure_firewall_enabled() override {
    auto ensured = co_await async::blocking([] { return firewall::ensure_firewall_enabled(); });
    if (!ensured) LOG_ERROR("Failed to ensure firewall is enabled: {}", ensured.error());
  }

 private:
  // Shared by is_ready(), check_connectivity() and the connections that build() makes, so they all
  // go by one view of the platform.
  const std::shared_ptr<const connection_config::ConnectionPlatform> platform_ =
      std::make_shared<connection_config::DesktopPlatform>();
  const async::Spawner tunnel_thread_;
  const DnsLogSender dns_log_;
};

}  // namespace

std::shared_ptr<actor_connection::ConnectionHost> connection_host(async::Spawner tunnel_thread,
                                                                  DnsLogSender dns_log) {
  return std::make_shared<DaemonHost>(tunnel_thread, std::move(dns_log));
}

}  // namespace vayl_svc
