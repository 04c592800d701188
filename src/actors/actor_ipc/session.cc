#include "actor_ipc/session.h"

#include "actor_ipc/interface_state.h"
#include "actor_ipc/topics.h"
#include "async/join.h"
#include "async/select.h"
#include "events/log.h"
#include "fs/async.h"
#include "paths/paths.h"
#include "settings_manager/restart_limit.h"
#include "user_jobs/messages.h"
#include "vayl_ipc/transient_update.h"

namespace actor_ipc {

using vayl_ipc::IpcRequestWrapper;
using vayl_ipc::IpcResponseWrapper;
using vayl_ipc::RequestKind;

namespace {

// Enough for any token of a sign-in: hostile clients can keep longer requests waiting.
constexpr std::size_t longest_small_request = 16 << 10;

// Missed broadcasts are sent when the outbox is empty, and so never after something newer.
Task<std::optional<Outgoing>> next_message(async::Receiver<Outgoing>* outbox,
                                           MissedBroadcasts* missed) {
  for (;;) {
    if (auto message = outbox->try_receive()) co_return message;
    if (auto frame = missed->take()) co_return Outgoing{std::move(frame), std::nullopt};
    std::optional<std::optional<Outgoing>> received;
    co_await async::select(
        async::on(outbox->receive(), [&](auto next) { received = std::move(next); }),
        async::on(missed->added(), [] {}));
    if (received) co_return *std::move(received);
  }
}

// Never ends: a client that can no longer be written to may have left requests to be read.
Task<> write_messages(ipc_socket::FramedWrite writer, async::Receiver<Outgoing> outbox,
                      std::shared_ptr<Client> client) {
  while (auto message = co_await next_message(&outbox, &client->missed)) {
    if (auto written = co_await writer.write_framed(*message->frame); !written) {
      LOG_WARN("IPC writer failed").with("err", written.error());
      break;
    }
  }
  outbox.close();
  co_await async::sleep_until(async::never);
}

// Requests that change settings are missing here: the settings' task counts those changes that
// restart the connection (dispatch()).
bool interrupts_connection(RequestKind kind) {
  using enum RequestKind;
  return kind == Reconnect || kind == ReconnectExtraLogging || kind == RotateKeys ||
         kind == RenewApiCertificate || kind == SetVirtualNetwork || kind == SetMDMConfiguration ||
         kind == ResetSettings;
}

// RunDevicePosture is missing here: checks that have just run are not repeated for it. So is
// ReportSsoToken, which only answers a request that the daemon has made.
bool asks_service(RequestKind kind) {
  using enum RequestKind;
  return kind == RefreshRegistration || kind == UploadStats || kind == GetDevices ||
         kind == ListTargets || kind == MeshDns || kind == DebugRequestSsoToken;
}

bool enrols(RequestKind kind) {
  using enum RequestKind;
  return kind == NewRegistration || kind == GuildRegistration || kind == VaylConnectorRegistration;
}

bool is_admitted(RequestKind kind, User& user) {
  if (interrupts_connection(kind)) return user.may_interrupt();
  if (enrols(kind)) return user.may_enrol();
  return !asks_service(kind) || user.may_ask_service();
}

Client::Broadcasts wish_of(const vayl_ipc::SuppressBroadcastMode& mode) {
  using enum Client::Broadcasts;
  const auto* on_demand = std::get_if<vayl_ipc::OnDemand>(&mode);
  if (!on_demand) return while_awake;
  return on_demand->suppress ? none : all;
}

ipc_socket::ClientInfo identify(async::UnixStream& stream) {
  auto info = ipc_socket::client_info(stream);
  if (!info) {
    LOG_ERROR("Failed to get IPC client info").with("error", error::IoError(info.error()));
    return {};
  }
  LOG_INFO("IPC: new connection")
      .with("exec_context", info->exec_context)
      .with("process_name", info->process_name)
      .with("pid", info->process_id);
  return *info;
}

// Answers once `earlier` has completed. Whoever waits for `done` goes on also when the answer
// fails.
Task<> answer_after(std::optional<async::OneshotReceiver<std::monostate>> earlier, Task<> answering,
                    async::OneshotSender<std::monostate> done) {
  if (earlier) co_await earlier->receive();
  co_await std::move(answering);
  done.send({});
}

// Deletes the archive of root's files that the daemon has collected for this client.
Task<> cleanup_diag_zip(std::uint32_t process) {
  std::string path = paths::privileged_archive_path(process);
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

Server::Server(Daemon daemon, async::WatchReceiver<IpcResponse> last_status,
               async::WatchReceiver<bool> sign_in_due)
    : dispatcher(std::move(daemon)),
      status(std::move(last_status)),
      is_sign_in_due(std::move(sign_in_due)) {
  add_connection_requests(dispatcher);
  add_debugging_requests(dispatcher);
  add_diagnostics_requests(dispatcher);
  add_list_requests(dispatcher);
  add_network_requests(dispatcher);
  add_override_requests(dispatcher);
  add_registration_requests(dispatcher);
  add_settings_requests(dispatcher);
  add_tunnel_requests(dispatcher);
  add_user_job_requests(dispatcher);
}

Task<> Session::serve(std::shared_ptr<Server> server, std::shared_ptr<Client> client,
                      async::UnixStream stream, async::Receiver<Outgoing> outbox) {
  co_await async::sleep_until(client->user->next_turn());
  Session session(std::move(server), client, identify(stream));
  {
    auto [reader, writer] = ipc_socket::split_framed_duplex(std::move(stream));
    // On one task, so that a reply which is ready at once is written without waking another thread.
    auto result = co_await async::select(
        async::on(session.read_requests(std::move(reader)), [](std::string why) { return why; }),
        async::on(write_messages(std::move(writer), std::move(outbox), client),
                  [] { return std::string(); }));
    LOG_DEBUG("IPC reader task finished")
        .with("client_id", client->connection_id)
        .with("result", result);
  }
  while (!session.answers_.empty()) co_await session.answers_.next();
  for (const std::string& interface : session.switched_off_) co_await switch_on_again(interface);
  if (session.has_job_) co_await bus::send(user_jobs::ClientGone{session.info_.process_id});
  if (session.has_archive_)
    async::spawn("diagnostics clean-up", cleanup_diag_zip(session.info_.process_id)).detach();
}

Task<std::string> Session::read_requests(ipc_socket::FramedRead reader) {
  for (std::size_t left_behind = 0;;) {
    auto request = co_await read_request(&reader);
    if (!request) co_return request.error();
    // The outbox closes when nobody reads any more. There may still be requests for an hour.
    if (client_->outbox.is_closed() && ++left_behind > most_requests_left_behind)
      co_return "the client has gone";
    co_await handle_request(std::move(*request));
  }
}

auto Session::read_request(ipc_socket::FramedRead* reader)
    -> Task<std::expected<Incoming, std::string>> {
  auto broken = [](const error::IoError& error) {
    return std::unexpected("IoError(" + error.to_text() + ")");
  };
  auto length = co_await reader->next_length(vayl_ipc::longest_message);
  if (!length) co_return broken(length.error());
  if (*length == 0) co_return std::unexpected("Eof");
  co_await async::sleep_until(client_->user->next_turn(*length));

  std::optional<async::Semaphore::Permit> large_buffer;
  auto deadline = async::never;
  if (*length > longest_small_request) {
    large_buffer = co_await client_->user->large_buffers.acquire();
    deadline = async::after(large_request_time);
  }
  std::string frame(*length, '\0');
  auto read = co_await async::timeout_at(deadline, reader->read_framed(frame));
  if (!read) co_return broken(error::IoKind::timed_out);
  if (!*read) co_return broken(read->error());

  auto wrapper = IpcRequestWrapper::decode(frame);
  if (!wrapper) co_return std::unexpected("DecodeFailure(" + wrapper.error().to_text() + ")");
  co_return Incoming{std::move(*wrapper), client_->user->room_for(*length)};
}

// Where this waits for a place in the outbox, nothing more is read from the client.
Task<> Session::handle_request(Incoming request) {
  auto& wrapper = request.wrapper;
  has_archive_ |= wrapper.request.kind() == RequestKind::DumpPrivilegedInformation;
  has_job_ |= wrapper.request.kind() == RequestKind::StartDiagnosticsCollection ||
              wrapper.request.kind() == RequestKind::StartSpeedTest ||
              wrapper.request.kind() == RequestKind::GetSpeedTestResults;
  if (wrapper.request.kind() == RequestKind::GetDaemonStatus) {
    co_await reply_with_status(wrapper.id);
  } else if (auto choice = wrapper.request.as<request::SetSuppressBroadcast>()) {
    client_->broadcasts = wish_of(choice->value.mode);
    co_await reply(std::move(wrapper), IpcStatus::Success);
    if (client_->broadcasts != Client::Broadcasts::none) co_await tell_of_sign_in();
  } else if (!is_admitted(wrapper.request.kind(), *client_->user)) {
    co_await reply(std::move(wrapper), IpcStatus::RateLimited);
  } else if (auto in_flight = in_flight_.try_acquire(); in_flight && request.room) {
    while (co_await async::poll_once(answers_.next())) {
    }
    const bool is_switch = wrapper.request.kind() == RequestKind::SetAlwaysOn;
    auto answering = answer(std::move(request), std::move(*in_flight));
    if (is_switch) {
      // Requests are answered side by side, but a client that connects and disconnects in quick
      // succession must end up disconnected.
      auto [done, carried_out] = async::oneshot<std::monostate>();
      answering = answer_after(std::exchange(last_switch_, std::move(carried_out)),
                               std::move(answering), std::move(done));
    }
    answers_.spawn("IPC request", std::move(answering));
  } else {
    LOG_WARN("IPC client exceeded in-flight request quota; rejecting request")
        .with("id", client_->connection_id);
    co_await reply(std::move(wrapper), IpcStatus::RateLimited);
  }
}

void Session::note_interface(const vayl_ipc::IpcRequest& request) {
  const auto change = request.as<request::SetInterfaceState>();
  if (!change || info_.exec_context == ipc_socket::ExecContext::Privileged) return;
  const auto& [name, state] = change->value;
  std::lock_guard lock(mutex_);
  if (state == vayl_ipc::InterfaceState::Down) {
    switched_off_.insert(name);
  } else {
    switched_off_.erase(name);
  }
}

Task<> Session::reply_with_status(uuid::Uuid id) {
  auto slot = co_await client_->outbox.reserve();
  if (!slot) co_return;
  IpcResponseWrapper message{id, {}};
  // Queued while the status cannot change, so that it never follows the broadcast of a newer one.
  server_->status.read([&](const IpcResponse& status) {
    message.response = status;
    std::move(*slot).send(pack(message));
  });
  log_ipc_response(RequestKind::GetDaemonStatus, message);
}

// The app sends SetSuppressBroadcast when it begins to listen, also after the computer has slept.
// The user may have been asked to sign in again before that.
Task<> Session::tell_of_sign_in() {
  if (!server_->is_sign_in_due.value() || client_->knows_of_sign_in.exchange(true)) co_return;
  const vayl_ipc::TransientUpdate due = vayl_ipc::update::GuildReauth{};
  std::ignore = co_await client_->outbox.send(pack({std::nullopt, due}));
}

Task<> Session::answer(Incoming request, [[maybe_unused]] async::Semaphore::Permit in_flight) {
  auto& wrapper = request.wrapper;
  // On a task of its own, whose failure is reported like any other and ends nothing else.
  auto handler =
      async::spawn(std::string(to_text(wrapper.request.kind())), dispatch(wrapper.request));
  auto response = co_await handler.wait();
  if (response && response->is_success()) note_interface(wrapper.request);
  co_await reply(std::move(wrapper), response.value_or(IpcStatus::CriticalError));
}

Task<IpcResponse> Session::dispatch(vayl_ipc::IpcRequest request) const {
  auto limit = std::make_shared<settings_manager::RestartLimit>(
      [user = client_->user] { return user->may_interrupt(); });
  auto scope = settings_manager::restart_limit.set(limit);
  auto response = co_await server_->dispatcher.handle_ipc_request(std::move(request), info_);
  if (limit->has_refused()) co_return IpcStatus::RateLimited;
  co_return response;
}

Task<> Session::reply(IpcRequestWrapper wrapper, IpcResponse response) const {
  IpcResponseWrapper message{wrapper.id, std::move(response)};
  log_ipc_response(std::exchange(wrapper.request, {}).kind(), message);
  // While it waits for its place, only what is counted is kept.
  auto packed = pack(std::exchange(message, {}));
  if (!co_await client_->outbox.send(std::move(packed)))
    LOG_DEBUG("IPC client disconnected before response send");
}

// A client that leaves too much unread gets no more than a status.
Outgoing Session::pack(const IpcResponseWrapper& message) const {
  auto frame = encode(message);
  auto room = frame ? client_->user->room_for(frame->size()) : std::nullopt;
  if (!room) {
    IpcStatus reason = frame ? IpcStatus::RateLimited : frame.error();
    frame = IpcResponseWrapper{message.id, std::move(reason)}.encode().value();
  }
  return {std::make_shared<const std::string>(*std::move(frame)), std::move(room)};
}

std::expected<std::string, IpcStatus::Code> encode(const IpcResponseWrapper& message) {
  auto frame = message.encode();
  if (!frame) {
    LOG_ERROR("Failed to encode IPC response").with("err", frame.error());
    return std::unexpected(IpcStatus::CriticalError);
  }
  if (frame->size() > vayl_ipc::longest_message) {
    LOG_WARN("IPC response is too long to be sent").with("length", frame->size());
    return std::unexpected(IpcStatus::ResponseTooLong);
  }
  return *std::move(frame);
}

void log_ipc_response(std::optional<RequestKind> request, const IpcResponseWrapper& message) {
  using enum vayl_ipc::ResponseKind;
  auto kind = message.response.kind();
  if (kind == DNSLog) return;  // names that people ask for, which only the DNS log may have
  if (kind == Stats || kind == DnsStats || kind == AppSettings || kind == SettingsWithSources ||
      request == RequestKind::GetDexData || request == RequestKind::GetSystemLoad) {
    LOG_TRACE("{}", message.to_text());
  } else {
    LOG_DEBUG("{}", message.to_text());
  }
}

}  // namespace actor_ipc
