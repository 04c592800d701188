/*
 * Opens the connection to the daemon and carries requests over it. Connecting makes two unbounded
 * channels: the connection's callbacks send statuses and updates into them, and forwarding tasks
 * pass these on to the app. Requests hold the client's lock for reading, so they may overlap,
 * while a change of the broadcast mode holds it for writing and runs alone. Requests that need a
 * check or JSON text around them do that here and use send() for the rest.
 */
#include "app_bridge/ipc_client.h"

#include "app_bridge/app.h"
#include "app_bridge/functions.h"
#include "async/blocking.h"
#include "logger/file_log.h"
#include "uuid/identifier.h"

namespace app_bridge {

using vayl_ipc::IpcResult;

// The read lock is held until the response is there or the exchange fails. The timeout covers the
// exchange alone, not the wait for the lock.
async::Task<IpcResult<vayl_ipc::IpcResponse>> exchange(Client client, vayl_ipc::IpcRequest request,
                                                       std::optional<async::Duration> timeout) {
  auto use = co_await client->use.read();
  co_return co_await client->connection.exchange(std::move(request), timeout);
}

namespace {

using vayl_ipc::SuppressBroadcastMode;
using vayl_ipc::request::SetSuppressBroadcast;

// Reading is enough to keep suppress_broadcast() out, but it does not wait for requests under way.
// If the lock does not come within 60 seconds, the connection is left as it is.
async::Task<> shut_down(Client client) {
  auto use = co_await async::timeout(std::chrono::seconds(60), client->use.read());
  if (!use) {
    LOG_WARN("IPC client shutdown timed out acquiring lock");
    co_return;
  }
  // Several shutdowns may hold the read lock together, so this makes them take turns at the
  // connection.
  std::lock_guard lock(client->closing);
  client->connection.shutdown();
}

}  // namespace

namespace functions {

async::Task<TextResult<Client>> new_ipc_client_with_callbacks(
    std::optional<std::string> log_file, Callback<daemon_status::DaemonStatus> status_callback,
    Callback<vayl_ipc::TransientUpdate> update_callback) {
  LOG_DEBUG("new_ipc_client_with_callbacks: creating AsyncIpcClient");
  auto [status_sender, statuses] = async::unbounded_channel<daemon_status::DaemonStatus>();
  auto [update_sender, updates] = async::unbounded_channel<vayl_ipc::TransientUpdate>();
  start("daemon statuses",
        forward_to_gui("daemon status", std::move(statuses), std::move(status_callback)));
  start("transient updates",
        forward_to_gui("transient update", std::move(updates), std::move(update_callback)));

  // The file is opened off the async threads, as that may block. Without a path, or if it fails,
  // connecting goes on and just the log line is missing.
  if (log_file && co_await async::blocking([path = *log_file] {
        return logger::log_to_file(path, events::Level::debug);
      }))
    LOG_INFO("Initialized IPC logger").with("log_file", *log_file);
  auto connection = co_await vayl_ipc::AsyncIpcClient::connect();
  if (!connection) co_return std::unexpected(connection.error().to_text());

  // The channel has no bound, so a slow app does not hold up the connection; its values queue in
  // memory instead.
  connection->set_status_callback([sender = std::move(status_sender)](const auto& status) {
    if (!sender.send(status))
      LOG_ERROR("Failed to send daemon status update").with("err", "channel closed");
  });
  connection->set_updates_callback([sender = std::move(update_sender)](const auto& update) {
    if (!sender.send(update))
      LOG_ERROR("Failed to send transient update").with("err", "channel closed");
  });
  LOG_DEBUG("new_ipc_client_with_callbacks: AsyncIpcClient created");

  auto client = std::make_shared<AsyncIpcClient>(*std::move(connection));
  SuppressBroadcastMode mode = vayl_ipc::OnDemand{.suppress = false};
  // Sent without taking the lock, since nobody else has the client yet. A failure is just logged,
  // and the app still gets its client.
  if (auto told = co_await client->connection.send(SetSuppressBroadcast{{mode}}); !told) {
    LOG_WARN("Failed to set suppress broadcast mode")
        .with("err", told.error().to_text())
        .with("mode", mode);
  }
  co_return Client::of(std::move(client));
}

async::Task<void> shutdown(Client client) {
  // The work goes to a task of its own, so the caller does not wait out the lock's 60 seconds.
  start("IPC client shutdown", shut_down(std::move(client)));
  co_return;
}

async::Task<void> suppress_broadcast(Client client, SuppressBroadcastMode mode) {
  LOG_INFO("Setting IPC suppress broadcast mode").with("mode", mode);
  // Waits for the requests under way and holds back new ones until the mode is sent.
  auto alone = co_await client->use.write();
  auto told = co_await client->connection.send(SetSuppressBroadcast{{std::move(mode)}});
  if (!told) LOG_WARN("Failed to set suppress broadcast mode").with("err", told.error().to_text());
}

// ---- Requests whose arguments or answers need a closer look ----

async::Task<IpcResult<>> report_sso_token(Client client, std::string id,
                                          vayl_ipc::SsoTokenOutcome outcome) {
  // The text is parsed first: a malformed id gives a ParsingError and no request goes out.
  auto uuid = uuid::Uuid::from_text(id);
  if (!uuid) co_return std::unexpected(vayl_ipc::ParsingError{std::string(to_text(uuid.error()))});
  co_return co_await send(std::move(client),
                          vayl_ipc::request::ReportSsoToken{{*uuid, std::move(outcome)}});
}

async::Task<IpcResult<std::string>> get_speed_test_results_json(Client client) {
  auto state =
      co_await send(std::move(client),
                    vayl_ipc::request::GetSpeedTestResults{vayl_ipc::SpeedTestOutputFormat::Json});
  if (!state) co_return std::unexpected(std::move(state.error()));
  co_return record::to_json(*state);
}

async::Task<IpcResult<std::string>> start_speed_test_json(Client client) {
  vayl_ipc::SpeedTestOrder order{
      {dex_commands::DefaultInterface(), dex_commands::TunnelInterface()},
      vayl_ipc::SpeedTestOutputFormat::Json};
  auto state =
      co_await send(std::move(client), vayl_ipc::request::StartSpeedTest{std::move(order)});
  if (!state) co_return std::unexpected(std::move(state.error()));
  co_return record::to_json(*state);
}

}  // namespace functions
}  // namespace app_bridge
