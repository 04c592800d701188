#include "actor_ipc/session.h"

#include "actor_ipc/topics.h"
#include "async/join.h"
#include "async/select.h"
#include "events/log.h"

namespace actor_ipc {

using vayl_ipc::IpcRequestWrapper;
using vayl_ipc::IpcResponseWrapper;
using vayl_ipc::RequestKind;

namespace {

// Enough for any token of a sign-in: hostile clients can keep longer requests waiting.
constexpr std::size_t longest_small_request = 16 << 10;

// Never ends: a client that can no longer be written to may have left requests to be read.
Task<> write_messages(vayl_net::FramedWrite writer, async::Receiver<IpcResponseWrapper> outbox) {
  while (auto message = co_await outbox.receive()) {
    auto frame = message->encode();
    if (!frame) {
      LOG_ERROR("Failed to encode IPC response").with("err", frame.error());
      if (!message->id) continue;
      frame = IpcResponseWrapper{message->id, IpcStatus::CriticalError}.encode();
    }
    if (auto written = co_await writer.write_framed(*frame); !written) {
      LOG_WARN("IPC writer failed").with("err", written.error());
      break;
    }
  }
  outbox.close();
  co_await async::sleep_until(async::never);
}

Client::Broadcasts wish_of(const vayl_ipc::SuppressBroadcastMode& mode) {
  using enum Client::Broadcasts;
  const auto* on_demand = std::get_if<vayl_ipc::OnDemand>(&mode);
  if (!on_demand) return while_awake;
  return on_demand->suppress ? none : all;
}

}  // namespace

Server::Server(Daemon daemon, async::WatchReceiver<IpcResponse> last_status)
    : dispatcher(std::move(daemon)), status(std::move(last_status)) {
  add_connection_requests(dispatcher);
  add_diagnostics_requests(dispatcher);
  add_list_requests(dispatcher);
  add_network_requests(dispatcher);
  add_override_requests(dispatcher);
  add_registration_requests(dispatcher);
  add_settings_requests(dispatcher);
  add_tunnel_requests(dispatcher);
}

Task<> Session::serve(std::shared_ptr<Server> server, std::shared_ptr<Client> client,
                      async::UnixStream stream, async::Receiver<IpcResponseWrapper> outbox) {
  Session session(std::move(server), client);
  {
    auto [reader, writer] = vayl_net::split_framed_duplex(std::move(stream));
    // On one task, so that a reply which is ready at once is written without waking another thread.
    auto result = co_await async::select(
        async::on(session.read_requests(std::move(reader)), [](std::string why) { return why; }),
        async::on(write_messages(std::move(writer), std::move(outbox)),
                  [] { return std::string(); }));
    LOG_DEBUG("IPC reader task finished")
        .with("client_id", client->connection_id)
        .with("result", result);
  }
  while (!session.answers_.empty()) co_await session.answers_.next();
}

Task<std::string> Session::read_requests(vayl_net::FramedRead reader) {
  for (;;) {
    auto wrapper = co_await read_request(&reader);
    if (!wrapper) co_return wrapper.error();
    co_await handle_request(std::move(*wrapper));
  }
}

Task<std::expected<IpcRequestWrapper, std::string>> Session::read_request(
    vayl_net::FramedRead* reader) {
  auto broken = [](const error::IoError& error) {
    return std::unexpected("IoError(" + error.to_text() + ")");
  };
  auto length = co_await reader->next_length(vayl_ipc::longest_message);
  if (!length) co_return broken(length.error());
  if (*length == 0) co_return std::unexpected("Eof");

  std::optional<async::Semaphore::Permit> large_buffer;
  auto deadline = async::never;
  if (*length > longest_small_request) {
    large_buffer = co_await server_->large_buffers.acquire();
    deadline = async::after(large_request_time);
  }
  std::string frame(*length, '\0');
  auto read = co_await async::timeout_at(deadline, reader->read_framed(frame));
  if (!read) co_return broken(error::IoKind::timed_out);
  if (!*read) co_return broken(read->error());

  auto wrapper = IpcRequestWrapper::decode(frame);
  if (!wrapper) co_return std::unexpected("DecodeFailure(" + wrapper.error().to_text() + ")");
  co_return std::move(*wrapper);
}

// Where this waits for room in the outbox, nothing more is read from the client.
Task<> Session::handle_request(IpcRequestWrapper wrapper) {
  if (wrapper.request.kind() == RequestKind::GetDaemonStatus) {
    co_await reply_with_status(wrapper.id);
  } else if (auto choice = wrapper.request.as<request::SetSuppressBroadcast>()) {
    client_->broadcasts = wish_of(choice->value.mode);
    co_await reply(std::move(wrapper), IpcStatus::Success);
  } else if (auto in_flight = in_flight_.try_acquire()) {
    while (co_await async::poll_once(answers_.next())) {
    }
    answers_.spawn("IPC request", answer(std::move(wrapper), std::move(*in_flight)));
  } else {
    LOG_WARN("IPC client exceeded in-flight request quota; rejecting request")
        .with("id", client_->connection_id);
    co_await reply(std::move(wrapper), IpcStatus::RateLimited);
  }
}

Task<> Session::reply_with_status(uuid::Uuid id) {
  auto slot = co_await client_->outbox.reserve();
  if (!slot) co_return;
  IpcResponseWrapper message{id, {}};
  // Queued while the status cannot change, so that it never follows the broadcast of a newer one.
  server_->status.read([&](const IpcResponse& status) {
    message.response = status;
    std::move(*slot).send(message);
  });
  log_ipc_response(RequestKind::GetDaemonStatus, message);
}

Task<> Session::answer(IpcRequestWrapper wrapper,
                       [[maybe_unused]] async::Semaphore::Permit in_flight) {
  // On a task of its own, whose failure is reported like any other and ends nothing else.
  auto handler =
      async::spawn(std::string(to_text(wrapper.request.kind())), dispatch(wrapper.request));
  auto response = co_await handler.wait();
  co_await reply(std::move(wrapper), response.value_or(IpcStatus::CriticalError));
}

Task<IpcResponse> Session::dispatch(vayl_ipc::IpcRequest request) const {
  co_return co_await server_->dispatcher.handle_ipc_request(std::move(request),
                                                            client_->info.exec_context);
}

Task<> Session::reply(IpcRequestWrapper wrapper, IpcResponse response) const {
  IpcResponseWrapper message{wrapper.id, std::move(response)};
  log_ipc_response(std::exchange(wrapper.request, {}).kind(), message);
  if (!co_await client_->outbox.send(std::move(message)))
    LOG_DEBUG("IPC client disconnected before response send");
}

void log_ipc_response(std::optional<RequestKind> request, const IpcResponseWrapper& message) {
  using enum vayl_ipc::ResponseKind;
  auto kind = message.response.kind();
  if (kind == Stats || kind == DnsStats || kind == AppSettings || kind == SettingsWithSources ||
      kind == DNSLog || request == RequestKind::GetDexData ||
      request == RequestKind::GetSystemLoad) {
    LOG_TRACE("{}", message.to_text());
  } else {
    LOG_DEBUG("{}", message.to_text());
  }
}

}  // namespace actor_ipc
