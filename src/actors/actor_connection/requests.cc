// Answers the requests of other actors.

#include "actor_connection/run_loop.h"
#include "async/join.h"
#include "events/log.h"
#include "extension_commands/retirement.h"

namespace actor_connection {

using namespace connection_requests;
using namespace std::chrono_literals;
using vayl_ipc::IpcStatus;

namespace {

// The service waits ten seconds for both steps. An extension that hangs takes seven for the first.
constexpr auto longest_shutdown = 9s;
constexpr async::Duration longest_retirement = 5s;

Task<> flush_log(VaylConnectionType* connection, bus::Reply<FlushConnectionLog> reply) {
  auto flushed = co_await connection->flush_connection_log();
  reply.send(!flushed ? IpcStatus::Timeout : *flushed ? IpcStatus::Success : IpcStatus::OtherError);
}

}  // namespace

Task<> ConnectionRunLoop::answer(daemon_status::GracefulConnectionShutdown) {
  LOG_DEBUG("connection actor shutting down gracefully");
  const async::Instant deadline = async::after(longest_shutdown);
  co_await begin_shutdown();
  auto retired = co_await extension_commands::await_packet_tunnel_retirement(
      std::min(longest_retirement, deadline - async::now()));
  if (!retired)
    LOG_WARN("Packet tunnel retirement unsettled at shutdown").with("unsettled", retired.error());
}

Task<daemon_status::DaemonStatus> ConnectionRunLoop::answer(daemon_status::GetDaemonStatus) {
  co_return current_status_;
}

Task<> ConnectionRunLoop::answer(ConnectionActorHealth) { co_return; }

Task<GetVaylConnectionInfo::Answer> ConnectionRunLoop::answer(GetVaylConnectionInfo) {
  if (auto* connection = controller_.connected()) co_return co_await connection->connection_info();
  co_return std::nullopt;
}

Task<GetVaylStats::Answer> ConnectionRunLoop::answer(GetVaylStats) {
  auto info = co_await answer(GetVaylConnectionInfo{});
  co_return info ? std::move(info->stats) : std::nullopt;
}

Task<GetVaylMetalInfo::Answer> ConnectionRunLoop::answer(GetVaylMetalInfo) {
  if (auto* connection = controller_.connected()) co_return connection->tunnel_metal_info();
  co_return std::nullopt;
}

Task<GetTunnelRoutes::Answer> ConnectionRunLoop::answer(GetTunnelRoutes) {
  if (auto* connection = controller_.connected()) co_return connection->tunnel_exclude_addrs();
  co_return std::nullopt;
}

Task<GetVaylDnsStats::Answer> ConnectionRunLoop::answer(GetVaylDnsStats) {
  if (auto* connection = controller_.connected()) co_return co_await connection->dns_stats();
  co_return std::nullopt;
}

Task<GetDefaultDnsFallbacks::Answer> ConnectionRunLoop::answer(GetDefaultDnsFallbacks) {
  if (auto* connection = controller_.connected()) co_return connection->default_fallbacks();
  co_return std::nullopt;
}

Task<IpcStatus> ConnectionRunLoop::answer(Reconnect) {
  forget_portal();
  stand_in_.hasten();
  auto outcome = co_await reconnect({DisconnectReason::ReconnectRequested});
  co_return outcome == ConnectOutcome::Failed ? IpcStatus::ReconnectFailed : IpcStatus::Success;
}

Task<IpcStatus> ConnectionRunLoop::answer(ReconnectFreshMetal) {
  invalidate_dynamic_split_tunnel_cache(CacheInvalidationReason::FreshMetalReconnect);
  discard_session_affinity(CacheInvalidationReason::FreshMetalReconnect);
  co_return co_await answer(Reconnect{});
}

Task<> ConnectionRunLoop::on_flush(bus::Reply<FlushConnectionLog> reply) {
  while (co_await async::poll_once(log_flushes_.next())) {
  }
  if (auto* connection = controller_.connected()) {
    log_flushes_.spawn("connection log flush", flush_log(connection, std::move(reply)));
  } else {
    reply.send(IpcStatus::VaylNotConnected);
  }
}

Task<IpcStatus> ConnectionRunLoop::answer(EnableFrequentConnectionStats) {
  return switch_frequent_stats(true);
}

Task<IpcStatus> ConnectionRunLoop::answer(DisableFrequentConnectionStats) {
  return switch_frequent_stats(false);
}

Task<IpcStatus> ConnectionRunLoop::switch_frequent_stats(bool on) {
  auto* connection = controller_.connected();
  if (connection && co_await connection->set_frequent_connection_stats(on))
    co_return IpcStatus::Success;
  co_return IpcStatus::VaylNotConnected;
}

}  // namespace actor_connection
