// The provider of the packet-tunnel extension. It never decides to connect: once the system has
// started it, it waits for the daemon to say what it shall run, a tunnel or only DNS settings.
//
//   waiting      a start of the daemon                     coming up
//                none for 30 seconds                       stopped
//   coming up    settings applied, and the engine runs     up
//                either is refused                         waiting
//   up           the engine's run ends                     waiting
//   any          a stop of the daemon or of the system     stopped, for good
//
// The system's start is completed by the first attempt that comes up or fails, else by the stop.

#pragma once

#include "async/task_set.h"
#include "tunnel_provider/daemon_channel.h"
#include "tunnel_provider/engine_bridge.h"
#include "tunnel_provider/network_settings.h"
#include "tunnel_provider/teardown.h"

namespace tunnel_provider {

// The provider and its tasks stay on the thread of Runtime::block_on, so nothing needs a lock; what
// the engine reports from its thread waits in a queue. The system outlives it.
class PacketTunnelProvider final : private DaemonRequests {
 public:
  explicit PacketTunnelProvider(System& system);

  void start_tunnel();  // once
  // Completes when all is withdrawn and the daemon has had its last answers.
  async::Task<> stop_tunnel(int reason);

 private:
  using StartAttempt = extension_channel::StartAttempt;
  using Initiator = PacketTunnelTeardown::Initiator;

  // One start that was accepted. A cycle can have several, one after the other.
  struct Attempt {
    std::uint64_t number;
    ConnectCycleId cycle;
    bool operator==(const Attempt&) const = default;
  };
  struct EngineReport {
    Attempt attempt;
    extension_channel::Report::Kind kind;
  };

  bool accepts_starts() const override { return !teardown_; }
  void on_start(extension_channel::StartPacketTunnel start, Answer<StartAttempt> answer) override;
  void on_dns_only_start(ConnectCycleId cycle, NetworkSettings settings,
                         Answer<StartAttempt> answer) override;
  void on_stop(Answer<packet_tunnel_types::TeardownReport> answer) override;
  void on_update(std::string_view registration, Answer<bool> applied) override;
  void on_flush_qlog(Answer<bool> flushed) override;
  void on_stats_cadence(packet_tunnel_types::StatsCadence cadence) override;
  void on_qlog_enabled(bool enabled) override;
  void on_dynamic_timeouts(std::string_view timeouts) override;

  async::Task<> run();
  void on_report(EngineReport report);

  std::optional<Attempt> begin_attempt(std::string_view request, ConnectCycleId cycle,
                                       const Answer<StartAttempt>& answer);
  async::Task<> bring_up_tunnel(Attempt attempt, async::Task<WriteOutcome> write);
  async::Task<> bring_up_dns(Attempt attempt, async::Task<WriteOutcome> write);
  void finish_attempt(Attempt attempt, std::optional<std::string> error = {});
  void abandon_tunnel(Attempt attempt, std::string error);
  void complete_start(std::optional<std::string> error);

  async::Task<> finish_update(Attempt attempt, VaylPacketTunnel tunnel,
                              async::Task<WriteOutcome> write, Answer<bool> applied);
  async::Task<> restore_network_settings();

  async::Task<> fail_without_registration();
  void begin_teardown(Initiator initiator, PacketTunnelTeardown::Completion completion);
  async::Task<> tear_down_and_close();

  System& system_;
  packet_tunnel_types::PacketTunnelInterface interface_;
  bool owes_start_ = false;
  async::Instant registration_deadline_ = async::never;

  std::uint64_t attempts_ = 0;
  std::optional<Attempt> active_;           // up or coming up
  std::optional<Attempt> pending_;          // coming up
  std::optional<Attempt> updating_;         // its settings
  std::optional<VaylPacketTunnel> tunnel_;  // stays after its run has ended
  async::UnboundedChannel<EngineReport> reports_ = async::unbounded_channel<EngineReport>();

  NetworkSettingsWriter writer_;
  std::optional<PacketTunnelTeardown> teardown_;
  DaemonXPCChannel channel_;
  async::TaskSet<> tasks_;
  async::TaskHandle<> running_;
};

}  // namespace tunnel_provider
