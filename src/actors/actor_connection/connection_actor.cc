#include "actor_connection/connection_actor.h"

#include "events/log.h"

namespace actor_connection {
namespace {

template <class Request, class Answer>
Task<> deliver(Task<Answer> answer, bus::Reply<Request> reply, const char* undelivered) {
  bool is_delivered = false;
  if constexpr (std::is_void_v<Answer>) {
    co_await std::move(answer);
    is_delivered = reply.send({});
  } else {
    is_delivered = reply.send(co_await std::move(answer));
  }
  if (!is_delivered) LOG_WARN("{}", undelivered);
}

}  // namespace

template <class Message>
void ConnectionActor::forward(Task<> (ConnectionRunLoop::*handler)(Message)) {
  inbox.handle([this, handler](Message message) {
    messages_.sender.send((loop_.*handler)(std::move(message)));
  });
}

template <class Request>
void ConnectionActor::forward_request(Queue& queue, const char* undelivered) {
  inbox.handle([this, &queue, undelivered](Request request, bus::Reply<Request> reply) {
    queue.sender.send(deliver(loop_.answer(request), std::move(reply), undelivered));
  });
}

ConnectionActor::ConnectionActor(ConnectionActorArgs arguments)
    : Actor(bus::ActorName::Connection), loop_(std::move(arguments)) {
  LOG_DEBUG("Initializing connection actor");
  forward(&ConnectionRunLoop::on_settings_changed);
  forward(&ConnectionRunLoop::on_registration_changed);
  forward(&ConnectionRunLoop::on_vnet_changed);
  forward(&ConnectionRunLoop::on_network_info_changed);
  forward(&ConnectionRunLoop::on_power_status_changed);
  forward(&ConnectionRunLoop::on_network_health_changed);
  forward(&ConnectionRunLoop::on_admin_override_changed);
  forward(&ConnectionRunLoop::on_disconnect);
  forward(&ConnectionRunLoop::on_reconnect);
  forward(&ConnectionRunLoop::on_restart);
  forward(&ConnectionRunLoop::on_connect);

  forward_request<daemon_status::GracefulConnectionShutdown>(shutdown_, "Failed to ack shutdown");
  forward_request<daemon_status::GetDaemonStatus>(messages_, "Failed to send daemon status");

  using namespace connection_requests;
  forward_request<ConnectionActorHealth>(messages_, "Failed to respond to connection actor health");
  forward_request<GetVaylConnectionInfo>(messages_, "Failed to get VAYL connection info");
  forward_request<GetVaylStats>(messages_, "Failed to send VAYL stats");
  forward_request<GetVaylDnsStats>(messages_, "Failed to send VAYL DNS stats");
  forward_request<GetTunnelRoutes>(messages_, "Failed to send tunnel routes");
  forward_request<GetDefaultDnsFallbacks>(messages_, "Failed to send default DNS fallbacks");
  forward_request<GetVaylMetalInfo>(messages_, "Failed to send VAYL metal info");

  const char* no_response = "Failed to send IPC response";
  forward_request<Reconnect>(messages_, no_response);
  forward_request<ReconnectFreshMetal>(messages_, no_response);
  inbox.handle([this](FlushConnectionLog, bus::Reply<FlushConnectionLog> reply) {
    messages_.sender.send(loop_.on_flush(std::move(reply)));
  });
  forward_request<EnableFrequentConnectionStats>(messages_, no_response);
  forward_request<DisableFrequentConnectionStats>(messages_, no_response);
}

// The loop ends early only by an exception, which then leaves through the select.
Task<> ConnectionActor::run() {
  async::PinnedTask looping(
      loop_.run(std::move(shutdown_.receiver), std::move(messages_.receiver)));
  while (inbox.is_open()) co_await async::select(inbox.next(), async::on(looping, [] {}));
  {
    auto closed = std::move(shutdown_.sender);
  }
  co_await looping;
}

}  // namespace actor_connection
