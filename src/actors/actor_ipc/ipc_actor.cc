/*
 * Accepts the clients of the daemon's socket, runs a session for each, and tells them what
 * changes. Updates from the bus, DNS log entries and new connections meet in the loop of run().
 * What is to be told goes through broadcast(), which encodes it once, and offer(), which puts the
 * same frame into each outbox or keeps it as missed. The server gets the current status and
 * whether a sign-in is due by two watch channels, so these have to be set besides the broadcast. A
 * client stays in clients_ until its session has ended.
 */
#include "actor_ipc/ipc_actor.h"

#include "actor_ipc/interface_state.h"
#include "actor_ipc/tell_user.h"
#include "events/log.h"
#include "logger/targeted_log.h"
#include "platform/peer.h"
#include "settings/global_configuration.h"
#include "settings_manager/messages.h"
#include "vayl_ipc/answers.h"
#include "vayl_ipc/broadcast.h"

namespace actor_ipc {

using namespace std::chrono_literals;
using async::on;
using vayl_ipc::IpcResponseWrapper;
using vayl_ipc::TransientUpdate;
namespace update = vayl_ipc::update;

namespace {

// Until the connection actor says otherwise.
daemon_status::DaemonStatus first_status() {
  return daemon_status::Unable{daemon_status::RegistrationMissing{registration::DaemonStartup{}}};
}

// Some statuses tell the whole settings. Where those are too long to be sent, the status goes
// without.
IpcResponse fitting(const daemon_status::DaemonStatus& status) {
  const auto* disconnected = std::get_if<daemon_status::Disconnected>(&status);
  // The 100 bytes leave room for what the message puts around the status.
  if (!disconnected ||
      !std::holds_alternative<daemon_status::SettingsChanged>(disconnected->reason) ||
      record::to_json(status).size() < vayl_ipc::longest_message - 100)
    return status;
  return daemon_status::DaemonStatus(daemon_status::Disconnected{daemon_status::SettingsChanged{
      .current = std::make_shared<settings::GlobalConfiguration>()}});
}

}  // namespace

// Members are initialised in the order in which the class declares them. server_ has to be
// declared after the others here: it takes the daemon's contents, from which settings_ and
// dns_log_ are made, and subscribes to the two channels.
IpcActor::IpcActor(Daemon daemon)
    : Actor(bus::ActorName::Ipc),
      settings_(daemon.configuration.settings.configuration()),
      dns_log_(daemon.dns_log),
      status_(IpcResponse(first_status())),
      is_sign_in_due_(false),
      server_(std::make_shared<Server>(std::move(daemon), status_.subscribe(),
                                       is_sign_in_due_.subscribe())) {
  inbox.handle(this, &IpcActor::on_status_changed);
  inbox.handle(this, &IpcActor::on_registration_changed);
  inbox.handle(this, &IpcActor::on_power_status_changed);
  inbox.handle(this, &IpcActor::on_network_changed);
  inbox.handle([this](const settings_manager::SettingsChanged&) {
    follow_dns_log();
    broadcast(TransientUpdate(update::SettingsUpdated{}));
  });
  inbox.handle([this](vayl_ipc::BroadcastTransientUpdate command) {
    broadcast_update(std::move(command.update));
  });
  inbox.handle([this](TellUser command) {
    // A user who has never connected has no entry, and the message is dropped. find() avoids
    // making one.
    if (const auto user = users_.find(command.user); user != users_.end())
      broadcast(std::move(command.update), user->second.get());
  });
  listen();
}

void IpcActor::listen() {
  auto listener = ipc_socket::ipc_listener();
  if (listener) {
    listener_ = *std::move(listener);
    socket_file_ = ipc_socket::socket_file();
    return;
  }
  LOG_ERROR("IPC: failed to listen").with("err", listener.error());
  try_again_at_ = async::after(1s);
}

// People clear /tmp, and anybody may put something else in the socket's place then. No client finds
// the daemon, however well that runs.
void IpcActor::replace_lost_socket() {
  const auto found = ipc_socket::socket_file();
  // Without a listener, the retry in run() is already due. Otherwise both a missing file and
  // another file in its place call for a new socket.
  if (!listener_ || (found && found == socket_file_)) return;
  LOG_WARN("IPC: the socket was removed; making another");
  listen();
}

Task<> IpcActor::run() {
  // Programs may have had interfaces off when the last daemon crashed.
  co_await switch_on_again();

  // Clients are accepted only in the loop below. By then the bus runs, and can carry their
  // requests.
  if (auto status = co_await bus::ask(daemon_status::GetDaemonStatus{}, 10s))
    status_.send(fitting(*status));

  follow_dns_log();
  while (inbox.is_open()) {
    // Each round chooses anew what to wait for. Where listener_ is empty, try_again_at_ is set,
    // because listen() sets it on failure; so accept() is called on a listener that exists. The
    // time also holds back accept() after a connection has failed.
    co_await async::select_fair(
        inbox.next(),
        on(try_again_at_ ? std::nullopt : std::optional(listener_->accept()),
           [this](auto accepted) { on_connection(std::move(accepted)); }),
        on(async::sleep_until(try_again_at_.value_or(async::never)),
           [this] {
             try_again_at_.reset();
             // After a refused connection the listener is still there, and the end of the pause is
             // enough. If replacing a lost socket failed, the old listener remains and the next
             // check tries again.
             if (!listener_) listen();
           }),
        on(socket_checks_.tick(), [this](async::Instant) { replace_lost_socket(); }),
        on(dns_entries_ ? std::optional(dns_entries_->receive()) : std::nullopt,
           [this](auto entry) {
             if (entry) on_dns_log(*entry);
           }),
        on(sessions_.next(), [this](auto ended) { clients_.erase(ended.id); }));
  }
}

void IpcActor::on_connection(platform::Result<async::UnixStream> accepted) {
  if (!accepted) {
    // Out of descriptors, most likely. The connection stays in the queue, so trying again at once
    // would fail again at once.
    LOG_ERROR("IPC: connection refused").with("err", error::IoError(accepted.error()));
    try_again_at_ = async::after(100ms);
    return;
  }
  auto peer = platform::peer_credentials(accepted->descriptor().get());
  const std::uint32_t id = peer ? peer->user : ipc_socket::ClientInfo().user_id;
  // One object per user ID, shared by that user's connections, so the limits on clients, queued
  // bytes and log lines hold for them together.
  auto& user = users_[id];
  if (!user) user = std::make_shared<User>(id == 0);
  // The client keeps the admission, so the place is taken for as long as the client exists.
  auto admission = user->admit_client();
  if (!admission) {
    if (user->may_log())
      LOG_WARN("Too many IPC clients of one user; closing the connection").with("user", id);
    return;
  }
  auto [sender, outbox] = async::channel<Outgoing>(Session::outbox_size);
  auto client = std::make_shared<Client>(uuid::Uuid::random(), user, std::move(*admission),
                                         std::move(sender));
  auto session = sessions_.spawn(
      "IPC session", Session::serve(server_, client, std::move(*accepted), std::move(outbox)));
  // Keyed by the session's id, by which the loop erases it. The loop can't learn of the session's
  // end before this line, even if it ends at once.
  clients_.emplace(session, std::move(client));
}

void IpcActor::on_status_changed(const daemon_status::StatusChanged& update) {
  IpcResponse status = fitting(update.status);
  status_.send(status);
  broadcast(std::move(status));
}

void IpcActor::on_registration_changed(const registration::RegistrationChanged& update) {
  if (!update.state.get_registration()) is_sign_in_due_.send(false);
  broadcast(TransientUpdate(update::ConfigurationUpdated{}));
  broadcast(TransientUpdate(update::UninstallProtectionStatusChanged{}));
}

void IpcActor::on_power_status_changed(const network_info::PowerStatusChanged& update) {
  bool was_suspended = std::exchange(is_suspended_, update.status == machine::PowerStatus::Suspend);
  // Goes on just for the step from asleep to awake. Clients that listen while awake were told
  // nothing during sleep, so they get the latest status now; those that take all broadcasts have
  // had it.
  if (!was_suspended || is_suspended_) return;
  auto frame = encode({std::nullopt, status_.value()});
  if (!frame) return;
  auto shared = std::make_shared<const std::string>(*std::move(frame));
  for (const auto& [session, client] : clients_) {
    if (client->broadcasts == Client::Broadcasts::while_awake)
      offer(*client, MissedBroadcasts::kind_of(status_.value()), shared);
  }
}

// The app names the trusted network that keeps the device disconnected, and asks for it when it is
// told a status. From one such network to the next the status stays the same.
void IpcActor::on_network_changed(const network_info::NetworkInfoChanged&) {
  const auto* status = status_.value().get_if<daemon_status::DaemonStatus>();
  const auto* disconnected = status ? std::get_if<daemon_status::Disconnected>(status) : nullptr;
  if (disconnected &&
      std::holds_alternative<daemon_status::DisabledForNetwork>(disconnected->reason))
    broadcast(status_.value());
}

void IpcActor::follow_dns_log() {
  logger::log_private_topics_until(settings_.value()->dns_log_until.end_time());
  if (!settings_.value()->dns_log_until.enabled()) {
    dns_entries_.reset();
  } else if (!dns_entries_) {
    // A subscription that exists is kept, along with the entries that wait in it.
    dns_entries_ = dns_log_.subscribe();
  }
}

void IpcActor::on_dns_log(const dns_log::DnsLogEntry& entry) {
  follow_dns_log();  // the time may be up
  if (!dns_entries_) return;
  LOG_INFO_TO("dns_log", "{}", entry.to_text());
  broadcast(vayl_ipc::DnsLog{entry.to_json()});
}

void IpcActor::broadcast_update(TransientUpdate told) {
  if (std::holds_alternative<update::GuildReauth>(told)) {
    is_sign_in_due_.send(true);
    // Clients that take all broadcasts count as told. For the others the flag is cleared, even if
    // this broadcast reaches them.
    for (const auto& [session, client] : clients_)
      client->knows_of_sign_in = client->broadcasts == Client::Broadcasts::all;
  }
  // Without a host it is the end of an attempt that has failed.
  const auto* completion = std::get_if<update::GuildReauthComplete>(&told);
  if (completion && completion->callback_url_host) is_sign_in_due_.send(false);
  broadcast(std::move(told));
}

void IpcActor::broadcast(IpcResponse response, const User* listener) {
  using enum Client::Broadcasts;
  const auto kind = MissedBroadcasts::kind_of(response);
  // Nobody else may learn which names the users of a Mac ask for.
  const bool is_for_root = response.kind() == vayl_ipc::ResponseKind::DNSLog;
  IpcResponseWrapper message{std::nullopt, std::move(response)};
  log_ipc_response(std::nullopt, message);
  auto frame = encode(message);
  if (!frame) return;
  auto shared = std::make_shared<const std::string>(*std::move(frame));
  for (const auto& [session, client] : clients_) {
    if (is_for_root && !client->user->is_root()) continue;
    if (listener && client->user.get() != listener) continue;
    // Read once, so that both comparisons below see the same wish even if it changes meanwhile.
    auto wish = client->broadcasts.load();
    if (wish == all || (wish == while_awake && !is_suspended_)) offer(*client, kind, shared);
  }
}

void IpcActor::offer(Client& client, MissedBroadcasts::Kind kind,
                     const MissedBroadcasts::Frame& frame) {
  // The new frame replaces an older one of its kind that the client has missed. Left there, the
  // old one could reach the client after the new one.
  client.missed.forget(kind);
  auto room = client.user->room_for(frame->size());
  // A user whose queued frames leave no room is treated like a full outbox. Neither case waits, so
  // a slow client doesn't hold up the loop. The room travels with the frame.
  auto outcome =
      room ? client.outbox.try_send(Outgoing{frame, std::move(room)}) : async::TrySend::full;
  if (outcome == async::TrySend::full) {
    client.missed.keep(kind, frame);
    if (client.user->may_log())
      LOG_WARN("IPC client broadcast queue full; dropping").with("id", client.connection_id);
  } else if (outcome == async::TrySend::closed) {
    // Nothing is kept for this client; the loop erases it when its session ends.
    LOG_DEBUG("IPC client writer closed").with("id", client.connection_id);
  }
}

}  // namespace actor_ipc
