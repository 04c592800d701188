#include "actor_ipc/ipc_actor.h"

#include "events/log.h"
#include "fs/async.h"
#include "paths/paths.h"
#include "settings/global_configuration.h"
#include "settings_manager/messages.h"
#include "vayl_ipc/answers.h"
#include "vayl_ipc/transient_update.h"

namespace actor_ipc {

using namespace std::chrono_literals;
using async::on;
using vayl_ipc::IpcResponseWrapper;
using vayl_ipc::TransientUpdate;
using vayl_net::ExecContext;
namespace update = vayl_ipc::update;

namespace {

// Until the connection actor says otherwise.
daemon_status::DaemonStatus first_status() {
  return daemon_status::Unable{daemon_status::RegistrationMissing{registration::DaemonStartup{}}};
}

vayl_net::ClientInfo identify(async::UnixStream& stream) {
  auto info = vayl_net::client_info(stream);
  if (!info) {
    LOG_ERROR("Failed to get IPC client info").with("error", error::IoError(info.error()));
    return {.process_name = "<Unknown>"};
  }
  LOG_INFO("IPC: new connection")
      .with("exec_context", info->exec_context)
      .with("process_name", info->process_name)
      .with("pid", info->process_id);
  return *info;
}

// The part of its archive that the daemon collected for a run of the diagnostics collector.
Task<> cleanup_diag_zip(std::uint32_t process) {
  std::string path = paths::diagnostics_bundle_path(process);
  auto removed = co_await fs::async_::remove_file_nofollow(path);
  if (removed) {
    LOG_INFO("Cleaned up logs zip file from daemon").with("zip_path", path);
  } else if (removed.error().kind() == error::IoKind::not_found) {
    LOG_DEBUG("No diagnostics zip to clean up").with("zip_path", path);
  } else {
    LOG_ERROR("Failed to clean up logs zip file")
        .with("zip_path", path)
        .with("err", removed.error());
  }
}

}  // namespace

IpcActor::IpcActor(std::shared_ptr<async::UnixListener> listener, Daemon daemon)
    : Actor(bus::ActorName::Ipc),
      listener_(std::move(listener)),
      settings_(daemon.configuration.settings.configuration()),
      dns_log_(daemon.dns_log),
      status_(IpcResponse(first_status())),
      server_(std::make_shared<Server>(std::move(daemon), status_.subscribe())) {
  inbox.handle(this, &IpcActor::on_status_changed);
  inbox.handle(this, &IpcActor::on_registration_changed);
  inbox.handle(this, &IpcActor::on_power_status_changed);
  inbox.handle([this](const settings_manager::SettingsChanged&) {
    follow_dns_log();
    broadcast(TransientUpdate(update::SettingsUpdated{}));
  });
  inbox.handle(
      [this](vayl_ipc::BroadcastTransientUpdate command) { broadcast(std::move(command.update)); });
}

Task<> IpcActor::run() {
  // Also keeps clients waiting until the bus runs.
  if (auto status = co_await bus::ask(daemon_status::GetDaemonStatus{}, 10s))
    status_.send(std::move(*status));

  follow_dns_log();
  while (inbox.is_open()) {
    co_await async::select_fair(
        inbox.next(),
        on(accept_again_at_ ? std::nullopt : std::optional(listener_->accept()),
           [this](auto accepted) { on_connection(std::move(accepted)); }),
        on(async::sleep_until(accept_again_at_.value_or(async::never)),
           [this] { accept_again_at_.reset(); }),
        on(dns_entries_ ? std::optional(dns_entries_->receive()) : std::nullopt,
           [this](auto entry) {
             if (entry) on_dns_log(*entry);
           }),
        on(sessions_.next(), [this](auto ended) { on_session_ended(ended.id); }));
  }
}

void IpcActor::on_connection(platform::Result<async::UnixStream> accepted) {
  if (!accepted) {
    // Out of descriptors, most likely. The connection stays in the queue, so trying again at once
    // would fail again at once.
    LOG_ERROR("IPC: connection refused").with("err", error::IoError(accepted.error()));
    accept_again_at_ = async::after(100ms);
    return;
  }
  auto info = identify(*accepted);
  if (info.exec_context == ExecContext::Regular) {
    if (regular_clients_ == most_regular_clients) {
      LOG_WARN("Too many IPC clients; closing the connection").with("pid", info.process_id);
      return;
    }
    ++regular_clients_;
  }
  auto [sender, outbox] = async::channel<IpcResponseWrapper>(Session::outbox_size);
  auto client = std::make_shared<Client>(uuid::Uuid::random(), std::move(info), std::move(sender));
  auto session = sessions_.spawn(
      "IPC session", Session::serve(server_, client, std::move(*accepted), std::move(outbox)));
  clients_.emplace(session, std::move(client));
}

void IpcActor::on_session_ended(std::uint64_t session) {
  auto client = std::move(clients_.extract(session).mapped());
  if (client->info.exec_context == ExecContext::Regular) --regular_clients_;
  if (client->info.process_name.contains("vayl-diag"))
    async::spawn("diagnostics clean-up", cleanup_diag_zip(client->info.process_id)).detach();
}

void IpcActor::on_status_changed(const daemon_status::StatusChanged& update) {
  IpcResponse status(update.status);
  status_.send(status);
  broadcast(std::move(status));
}

void IpcActor::on_registration_changed(const registration::RegistrationChanged&) {
  broadcast(TransientUpdate(update::ConfigurationUpdated{}));
  broadcast(TransientUpdate(update::UninstallProtectionStatusChanged{}));
}

void IpcActor::on_power_status_changed(const network_info::PowerStatusChanged& update) {
  bool was_suspended = std::exchange(is_suspended_, update.status == machine::PowerStatus::Suspend);
  if (!was_suspended || is_suspended_) return;
  IpcResponseWrapper message{std::nullopt, status_.value()};
  for (const auto& [session, client] : clients_) {
    if (client->broadcasts == Client::Broadcasts::while_awake) offer(*client, message);
  }
}

void IpcActor::follow_dns_log() {
  if (!settings_.value()->dns_log_until.enabled()) {
    dns_entries_.reset();
  } else if (!dns_entries_) {
    dns_entries_ = dns_log_.subscribe();
  }
}

void IpcActor::on_dns_log(const dns_log::DnsLogEntry& entry) {
  follow_dns_log();  // the time may be up
  if (dns_entries_) broadcast(vayl_ipc::DnsLog{entry.to_json()});
}

void IpcActor::broadcast(IpcResponse response) {
  using enum Client::Broadcasts;
  IpcResponseWrapper message{std::nullopt, std::move(response)};
  log_ipc_response(std::nullopt, message);
  for (const auto& [session, client] : clients_) {
    auto wish = client->broadcasts.load();
    if (wish == all || (wish == while_awake && !is_suspended_)) offer(*client, message);
  }
}

void IpcActor::offer(const Client& client, const IpcResponseWrapper& message) {
  auto outcome = client.outbox.try_send(message);
  if (outcome == async::TrySend::full) {
    LOG_WARN("IPC client broadcast queue full; dropping").with("id", client.connection_id);
  } else if (outcome == async::TrySend::closed) {
    LOG_DEBUG("IPC client writer closed").with("id", client.connection_id);
  }
}

}  // namespace actor_ipc
