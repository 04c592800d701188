/*
 * Carries requests and messages to the packet tunnel extension over one XPC channel, and turns
 * what comes back into events of the current connect cycle. request_provider_ready opens the
 * channel and sets the cycle, but nothing else is sent until provider_is_listening has set ready_.
 * Events run from next_event through receive to on_message, which drops reports that do not decode
 * or belong to another cycle. ready_ implies a channel: the paths that give up channel_ clear
 * ready_ too.
 */
#include "actor_network_extension/transport.h"

#include "events/log.h"

namespace actor_network_extension {

namespace {

using async::Task;
using extension_commands::ProviderTeardown;
using extension_commands::UnconfirmedTeardown;
namespace wire = extension_channel;

constexpr std::unexpected not_established(PacketTunnelLifecycleError::NotEstablished);

// The coroutine owns the channel, which therefore lives until the reply is in or the task is
// dropped. No reply gives ConnectionLost, a reply that does not decode gives InvalidReply; either
// way the teardown stays unconfirmed.
Task<ProviderTeardown> teardown_on(std::unique_ptr<Channel> retired) {
  PendingReply pending = retired->request(wire::StopPacketTunnel{});
  auto reply = co_await pending.receive();
  if (!reply) co_return std::unexpected(UnconfirmedTeardown::ConnectionLost);
  if (auto report = wire::decode_teardown(*reply)) co_return *report;
  co_return std::unexpected(UnconfirmedTeardown::InvalidReply);
}

// The stats travel as JSON inside the report and become this namespace's own StatsReported. Being
// no template, this overload is preferred to the generic one below.
std::optional<ProviderEvent::Kind> kind_of(wire::StatsReported report) {
  auto stats = record::from_json<vayl_stats::VaylStats>(report.stats);
  if (stats) return StatsReported{*std::move(stats)};
  LOG_WARN("Discarded a stats report the daemon could not decode").with("err", stats.error());
  return std::nullopt;
}

std::optional<ProviderEvent::Kind> kind_of(auto report) { return std::move(report); }

}  // namespace

std::string_view ProviderEvent::name() const {
  // Looked up by the variant's index, so the order must be that of Kind; the assertion notices
  // only a different count.
  static constexpr std::array names = {
      "StateChanged",        "StatsReported",           "SourceAddressChanged",
      "ConnectionIdChanged", "ConnectionStatusChanged", "ConnectionInterrupted"};
  static_assert(names.size() == std::variant_size_v<Kind>);
  return names[kind.index()];
}

XpcTransport::Sent<PendingReply> XpcTransport::request_provider_ready(const ConnectCycleId& cycle) {
  // After an interruption the channel is still there and is used again. If opening fails, cycle_
  // keeps its old value.
  if (!channel_) {
    OpenedChannel opened = open_();
    if (!opened) return std::unexpected(opened.error());
    channel_ = *std::move(opened);
  }
  cycle_ = cycle;
  return channel_->request(wire::ProviderReady{});
}

XpcTransport::Sent<PendingReply> XpcTransport::start_packet_tunnel(
    const ConnectCycleId& cycle, const extension_commands::StartPayload& payload) {
  if (payload.kind == extension_commands::StartPayload::Tunnel)
    return send_request(wire::StartPacketTunnel{cycle, payload.document});
  return send_request(wire::StartDnsOnlySession{cycle, std::string(payload.document.reveal())});
}

XpcTransport::Sent<Task<ProviderTeardown>> XpcTransport::stop_packet_tunnel() {
  // The channel is given up even if the provider was not ready; a pending connection then ends
  // here without a stop message.
  std::unique_ptr<Channel> retired = std::move(channel_);
  if (!std::exchange(ready_, false)) return not_established;
  return teardown_on(std::move(retired));
}

XpcTransport::Sent<PendingReply> XpcTransport::send_request(const wire::Request& request) {
  if (!ready_) return not_established;
  return channel_->request(request);
}

bool XpcTransport::send_message(const wire::Request& message) {
  if (ready_) channel_->send(message);
  return ready_;
}

void XpcTransport::set_stats_cadence(packet_tunnel_types::StatsCadence cadence) {
  if (!send_message(wire::SetStatsCadence{cadence}))
    LOG_DEBUG("Dropping stats cadence change; provider not ready").with("cadence", cadence);
}

void XpcTransport::set_qlog_enabled(bool enabled) {
  if (!send_message(wire::SetQlogEnabled{enabled}))
    LOG_DEBUG("Dropping qlog toggle; provider not ready").with("enabled", enabled);
}

void XpcTransport::set_dynamic_timeouts(const dynamic_timeouts::TimeoutState& timeouts) {
  if (!send_message(wire::SetDynamicTimeouts{record::to_json(timeouts)}))
    LOG_DEBUG("Dropping dynamic timeouts; provider not ready");
}

std::optional<Task<std::optional<ProviderEvent>>> XpcTransport::next_event() {
  if (!channel_) return std::nullopt;
  return receive();
}

Task<std::optional<ProviderEvent>> XpcTransport::receive() {
  xpc_connection::Event event = co_await channel_->next_event();
  if (auto* message = std::get_if<xpc_connection::Message>(&event))
    co_return on_message(message->content);
  // Whatever is not a message ends readiness, but only an invalidation drops the channel as well.
  // After a mere interruption, request_provider_ready asks again on the same one.
  ready_ = false;
  if (std::holds_alternative<xpc_connection::Invalidated>(event)) {
    LOG_WARN("Packet tunnel XPC connection invalidated");
    channel_.reset();
  }
  co_return ProviderEvent{cycle_, ConnectionInterrupted{}};
}

std::optional<ProviderEvent> XpcTransport::on_message(const xpc::Dictionary& message) const {
  auto report = wire::decode_report(message);
  if (!report) return std::nullopt;
  auto kind = std::visit([](auto& what) { return kind_of(std::move(what)); }, report->kind);
  // cycle_ changes with request_provider_ready, so a late report of an earlier cycle ends here.
  if (!kind || report->cycle != cycle_) return std::nullopt;
  return ProviderEvent{cycle_, *std::move(kind)};
}

}  // namespace actor_network_extension
