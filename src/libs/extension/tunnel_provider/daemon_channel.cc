/*
 * Serves the daemon's XPC connections on behalf of the provider. One task accepts connections and
 * starts another for each peer, which decodes messages and passes them through Dispatch to
 * DaemonRequests; answers go back over the reply that came with the message. Reports take a
 * separate way, through send() to the single peer in daemon_, which is chosen when a start is
 * answered. The last state change is kept, so that a newly chosen peer can be told of it.
 */
#include "tunnel_provider/daemon_channel.h"

#include "async/time.h"
#include "extension_channel/service.h"
#include "product/signatures.h"
#include "tunnel_provider/log.h"

namespace tunnel_provider {

namespace {

using namespace std::chrono_literals;
using namespace extension_channel;
using async::Task;

constexpr Log log{"XPC"};
constexpr auto longest_close = 2s;  // for a daemon that does not read

}  // namespace

// Hands one request on, with the way back for its answer.
struct DaemonXPCChannel::Dispatch {
  void operator()(ProviderReady) {
    // No reply is sent in this case, so the daemon is not told that the provider is ready.
    if (!requests.accepts_starts())
      return log.notice("Withholding ProviderReady; session stopped, awaiting relaunch");
    if (can_reply("ProviderReady")) reply->send({});
  }

  void operator()(StartPacketTunnel start) {
    // Made in its own statement because the next one moves from start, and the cycle has to be
    // read before that.
    auto answer = start_answer("StartPacketTunnel", start.cycle);
    requests.on_start(std::move(start), std::move(answer));
  }

  void operator()(const StartDnsOnlySession& start) {
    auto settings =
        record::from_json<packet_tunnel_types::ProviderNetworkSettings>(start.network_settings);
    if (!settings) {
      return log.error("StartDnsOnlySession network settings did not decode: {}",
                       settings.error().to_text());
    }
    requests.on_dns_only_start(start.cycle, *std::move(settings),
                               start_answer("StartDnsOnlySession", start.cycle));
  }

  void operator()(StopPacketTunnel) {
    log.notice("Received stop request from daemon");
    if (!reply) log.error("StopPacketTunnel has no reply connection; stopping unacknowledged");
    // The callback has its own copy of the reply, since this Dispatch is a temporary that is gone
    // when the visit ends, and the report may come later.
    requests.on_stop([reply = reply](packet_tunnel_types::TeardownReport report) {
      if (reply) reply->send(encode_reply(report));
    });
  }

  void operator()(const UpdateNetworkSettings& update) {
    if (!can_reply("UpdateNetworkSettings")) return;
    // An empty payload is answered with false at once and does not reach the provider.
    if (update.registration.reveal().empty()) {
      log.error("UpdateNetworkSettings message missing registration payload");
      return answer_with(Verdict::applied)(false);
    }
    requests.on_update(update.registration.reveal(), answer_with(Verdict::applied));
  }

  void operator()(FlushQlog) {
    if (can_reply("FlushQlog")) requests.on_flush_qlog(answer_with(Verdict::flushed));
  }

  void operator()(SetStatsCadence set) { requests.on_stats_cadence(set.cadence); }
  void operator()(SetQlogEnabled set) { requests.on_qlog_enabled(set.enabled); }
  void operator()(const SetDynamicTimeouts& set) { requests.on_dynamic_timeouts(set.timeouts); }

  // Has to be asked before answer_with(), which dereferences the reply without a check.
  bool can_reply(std::string_view request) const {
    if (!reply) log.error("{} message has no reply connection", request);
    return reply.has_value();
  }

  DaemonRequests::Answer<bool> answer_with(Verdict verdict) const {
    return [reply = *reply, verdict](bool value) { reply.send(encode_reply(verdict, value)); };
  }

  DaemonRequests::Answer<StartAttempt> start_answer(std::string_view request,
                                                    ConnectCycleId cycle) const {
    if (!reply) log.error("{} has no reply connection; starting unacknowledged", request);
    // The copied Dispatch still refers to the peer, which is sound because a start is answered
    // before its handler returns.
    return [*this, cycle](StartAttempt attempt) {
      using enum packet_tunnel_types::StartAttemptOutcome;
      // A repeated start for the cycle already being served also makes its sender the receiver of
      // reports. If cycle 7 is active, a second start for 7 does so, but a start for 8 is answered
      // with 7 and changes nothing. The last state is sent before the answer.
      if (attempt.outcome == Started || attempt == StartAttempt{AttemptActive, cycle})
        channel.report_to(peer);
      if (reply) reply->send(encode_reply(attempt));
    };
  }

  DaemonXPCChannel& channel;
  DaemonRequests& requests;
  Peer& peer;
  Reply reply;
};

// Each failure returns before listening_ is set, so a later call can try again.
void DaemonXPCChannel::start() {
  if (listening_) return log.error("XPC listener already running; ignoring duplicate start");
  auto name = mach_service_name();
  if (!name)
    return log.error("NEMachServiceName missing from Info.plist; not listening for the daemon");
  auto requirement = platform::parse_requirement(product::daemon_requirement);
  if (!requirement) {
    return log.error("Failed to set XPC peer code-signing requirement (status {})",
                     requirement.error().value());
  }
  auto listener = xpc_connection::Listener::start(*name, *requirement);
  if (!listener) return log.error("XPC listener error: {}", listener.error().message());
  listening_ = async::spawn_local("XPC listener", listen(*std::move(listener)));
  log.notice("XPC listener started on {}", *name);
}

Task<> DaemonXPCChannel::listen(xpc_connection::Listener listener) {
  while (true) {
    auto connection = co_await listener.accept();
    if (!connection) {
      log.error("XPC listener error: {}", connection.error().message());
      // Without the pause, a lasting failure would make this loop spin.
      co_await async::sleep(1s);
      continue;
    }
    log.notice("Daemon connected via XPC");
    // Ended peers are cleared here and not by serve(), whose own task handle lies in the Peer. One
    // that has ended therefore stays in the list until the next connection.
    peers_.remove_if([](const Peer& peer) { return peer.serving.ended(); });
    // The list keeps its elements in place, which serve() and daemon_ rely on, as both hold
    // pointers to them. The task starts only once the peer has its final address.
    peers_.push_back({*std::move(connection)});
    peers_.back().serving = async::spawn_local("XPC peer", serve(&peers_.back()));
  }
}

Task<> DaemonXPCChannel::serve(Peer* peer) {
  while (auto event = co_await peer->connection.next_event()) {
    auto* message = std::get_if<xpc_connection::Message>(&*event);
    // An event other than a message ends the service of this peer, whereas a message that does not
    // decode is logged and the loop goes on.
    if (!message) break;
    if (auto request = decode_request(message->content)) {
      std::visit(Dispatch{*this, requests_, *peer, std::move(message->reply)}, *std::move(request));
    } else {
      log.error("{}", request.error());
    }
  }
  log.notice("Daemon disconnected from XPC");
  // Another peer may have taken over the reports meanwhile, and must then keep them.
  if (daemon_ == peer) daemon_ = nullptr;
}

Task<> DaemonXPCChannel::invalidate() {
  stop_listening();
  daemon_ = nullptr;
  // Moving the list keeps its elements where they are, so the tasks still running have valid
  // pointers until this coroutine is done waiting for them.
  std::list<Peer> closing = std::exchange(peers_, {});
  for (Peer& peer : closing) peer.connection.close();
  // One deadline covers all peers: three that do not read cost 2 seconds together, not 6. Closing
  // them all first lets them finish side by side.
  async::Instant deadline = async::after(longest_close);
  for (Peer& peer : closing)
    std::ignore = co_await async::timeout_at(deadline, peer.serving.wait());
}

void DaemonXPCChannel::report_to(Peer& peer) {
  // A peer that already receives the reports is not sent the last state twice.
  if (daemon_ == &peer) return;
  daemon_ = &peer;
  // Passes a copy, because send() assigns its argument to last_state_.
  if (last_state_) send(Report(*last_state_));
}

void DaemonXPCChannel::send(const Report& report) {
  const auto* change = std::get_if<StateChanged>(&report.kind);
  // Stored before the check for a daemon, so a state reached while none is chosen is still passed
  // on later. Other kinds of report are dropped in that case.
  if (change) last_state_ = report;
  if (!daemon_) return;
  daemon_->connection.send(encode_report(report));
  if (change) {
    log.notice("Sent state change {} to daemon", std::to_underlying(state_of(change->state)));
  } else if (std::holds_alternative<SourceAddressChanged>(report.kind)) {
    log.notice("Sent source address change to daemon");
  } else if (std::holds_alternative<ConnectionIdChanged>(report.kind)) {
    log.notice("Sent connection identifier change to daemon");
  }
}

}  // namespace tunnel_provider
