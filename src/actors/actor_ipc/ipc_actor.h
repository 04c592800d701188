#pragma once

#include <map>
#include <memory>

#include "actor_ipc/session.h"
#include "bus/actor.h"
#include "daemon_status/messages.h"
#include "network_info/messages.h"
#include "registration/messages.h"

namespace actor_ipc {

// The daemon's end of the socket. It accepts clients, gives each a Session, and tells them all what
// happens in the daemon. Requests do not pass through its loop, and it never waits for a client.
class IpcActor : public bus::Actor {
 public:
  explicit IpcActor(Daemon daemon);

 private:
  Task<> run() override;

  void listen();
  void replace_lost_socket();
  void on_connection(platform::Result<async::UnixStream> accepted);

  void on_status_changed(const daemon_status::StatusChanged& update);
  void on_registration_changed(const registration::RegistrationChanged& update);
  void on_power_status_changed(const network_info::PowerStatusChanged& update);
  void on_network_changed(const network_info::NetworkInfoChanged& update);
  void follow_dns_log();
  void on_dns_log(const dns_log::DnsLogEntry& entry);

  void broadcast_update(vayl_ipc::TransientUpdate update);
  // To the clients of one user, or of all.
  void broadcast(IpcResponse response, const User* listener = nullptr);
  static void offer(Client& client, MissedBroadcasts::Kind kind,
                    const MissedBroadcasts::Frame& frame);

  // Without a socket there are no clients, but the rest of the daemon goes on.
  std::optional<async::UnixListener> listener_;
  std::optional<async::Instant> try_again_at_;         // after a failure to listen or accept
  std::optional<ipc_socket::SocketFile> socket_file_;  // the listener's
  async::Interval socket_checks_{std::chrono::seconds(10), async::MissedTicks::delay};
  settings::ConfigurationReceiver settings_;
  async::BroadcastSender<dns_log::DnsLogEntry> dns_log_;
  std::optional<async::BroadcastReceiver<dns_log::DnsLogEntry>> dns_entries_;  // while wanted
  async::WatchSender<IpcResponse> status_;
  async::WatchSender<bool> is_sign_in_due_;
  bool is_suspended_ = false;
  std::shared_ptr<Server> server_;
  std::map<std::uint64_t, std::shared_ptr<Client>> clients_;  // by the id of the session's task
  // By their ids. They are kept: whoever leaves and comes back finds the limits as they were.
  std::map<std::uint32_t, std::shared_ptr<User>> users_;
  async::TaskSet<> sessions_;
};

}  // namespace actor_ipc
