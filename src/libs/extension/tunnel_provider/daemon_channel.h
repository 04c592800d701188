#pragma once

#include <functional>
#include <list>

#include "extension_channel/messages.h"
#include "packet_tunnel_types/network_settings.h"
#include "xpc_connection/connection.h"

namespace tunnel_provider {

using packet_tunnel_types::ConnectCycleId;

// The daemon's requests to the provider. Each answer is called exactly once; the answer to a start
// is called before the handler returns.
class DaemonRequests {
 public:
  template <class T>
  using Answer = std::function<void(T)>;

  virtual bool accepts_starts() const = 0;
  virtual void on_start(extension_channel::StartPacketTunnel start,
                        Answer<extension_channel::StartAttempt> answer) = 0;
  virtual void on_dns_only_start(ConnectCycleId cycle,
                                 packet_tunnel_types::ProviderNetworkSettings settings,
                                 Answer<extension_channel::StartAttempt> answer) = 0;
  virtual void on_stop(Answer<packet_tunnel_types::TeardownReport> answer) = 0;
  virtual void on_update(std::string_view registration, Answer<bool> applied) = 0;
  virtual void on_flush_qlog(Answer<bool> flushed) = 0;
  virtual void on_stats_cadence(packet_tunnel_types::StatsCadence cadence) = 0;
  virtual void on_qlog_enabled(bool enabled) = 0;
  virtual void on_dynamic_timeouts(std::string_view timeouts) = 0;

 protected:
  ~DaemonRequests() = default;
};

// The extension's end of the channel; it decides nothing. Any number of signed daemons may be
// connected. Reports go to the one whose start has last succeeded, which first hears the last state
// again; without one they are lost. On the provider's thread.
class DaemonXPCChannel {
 public:
  explicit DaemonXPCChannel(DaemonRequests& requests) : requests_(requests) {}

  void start();  // a failure is only logged
  void stop_listening() { listening_ = {}; }
  // Closes all connections after everything that was sent on them has been delivered.
  async::Task<> invalidate();

  void send(const extension_channel::Report& report);
  void forget_last_state() { last_state_.reset(); }

 private:
  using Reply = std::optional<xpc_connection::Reply>;
  struct Peer {
    xpc_connection::Connection connection;
    async::TaskHandle<> serving = {};
  };
  struct Dispatch;

  async::Task<> listen(xpc_connection::Listener listener);
  async::Task<> serve(Peer* peer);
  void report_to(Peer& peer);

  DaemonRequests& requests_;
  std::optional<extension_channel::Report> last_state_;
  Peer* daemon_ = nullptr;
  std::list<Peer> peers_;
  async::TaskHandle<> listening_;
};

}  // namespace tunnel_provider
