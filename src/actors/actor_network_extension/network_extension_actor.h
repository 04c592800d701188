#pragma once

#include <atomic>
#include <memory>
#include <optional>

#include "actor_network_extension/failures.h"
#include "actor_network_extension/headless_start.h"
#include "actor_network_extension/heartbeat.h"
#include "actor_network_extension/pending_start.h"
#include "actor_network_extension/retirement.h"
#include "bus/actor.h"

namespace actor_network_extension {

// The actor's environment, and the state that survives a restart of the actor.
struct Surroundings {
  PacketTunnelLifecycle lifecycle = run_installed;
  OpenChannel open_channel = open_xpc_channel;
  RetirementRecord record = {};
  bool has_run = false;
  // Whether the extension has last left a question unanswered.
  std::shared_ptr<std::atomic<bool>> extension_hangs = std::make_shared<std::atomic<bool>>(false);
  Failures failures = {};
};

// Steers the packet-tunnel extension (extension_commands/messages.h). It serves one connect cycle
// at a time: has the app start the VPN configuration, offers the start to the extension, and passes
// on what that reports. When no connection needs the extension, it retires it.
//
// The loop waits for nothing but the database; the app and the extension's answers have tasks of
// their own. If the actor ends, the cycle is told that the provider is gone, and the next actor
// retires the tunnel.
class NetworkExtensionActor : public bus::Actor {
 public:
  explicit NetworkExtensionActor(std::shared_ptr<Surroundings> surroundings);
  ~NetworkExtensionActor() override;

 private:
  using RequestResult = extension_commands::NetworkExtensionRequestResult;

  async::Task<> run() override;

  async::Task<> on_begin_connect_cycle(extension_commands::BeginConnectCycle command);
  void on_start_tunnel(extension_commands::StartTunnel command);
  void on_stop_tunnel(extension_commands::StopTunnel command);
  void stop_provider(async::OneshotSender<extension_commands::ProviderTeardown> reply);
  void on_set_cadence(extension_commands::SetCadence command);
  void on_set_qlog(extension_commands::SetQlog command);
  async::Task<> on_retire(extension_commands::RetirePacketTunnel);
  // Sends immediately. The returned task owns everything that it uses.
  async::Task<RequestResult> handle_request(const ConnectCycleId& cycle,
                                            const extension_channel::Request& request,
                                            extension_channel::Verdict verdict);

  void handle_answer(std::optional<xpc::Dictionary> reply);
  void handle_provider_ready_overdue();
  void handle_heartbeat_due();
  void handle_provider_event(std::optional<ProviderEvent> event);
  void report(extension_channel::StateChanged event);
  void report(StatsReported event);
  void report(extension_channel::SourceAddressChanged event);
  void report(extension_channel::ConnectionIdChanged event);
  void report(extension_channel::ConnectionStatusChanged event);
  void report(ConnectionInterrupted);

  bool is_active(const ConnectCycleId& cycle) const;
  const ConnectCycleId& active_id() const { return active_->connect_cycle_id(); }
  void restart_headless_start(StopFirst stop = StopFirst::no);
  void give_up_start();
  void send_dynamic_timeouts() { transport_.set_dynamic_timeouts(timeouts_.latest()); }

  const std::shared_ptr<Surroundings> surroundings_;
  XpcTransport transport_;
  async::WatchReceiver<dynamic_timeouts::TimeoutState> timeouts_ = dynamic_timeouts::subscribe();
  Retirement retirement_;

  // The connect cycle that is being served. The next four members belong to it.
  std::optional<extension_commands::NeConnectSenders> active_;
  std::optional<PendingStart> pending_start_;
  std::optional<HeadlessStart> headless_start_;
  std::optional<Heartbeat> heartbeat_;  // while the extension serves the cycle
  vayl_stats::VaylStats last_stats_;
};

}  // namespace actor_network_extension
