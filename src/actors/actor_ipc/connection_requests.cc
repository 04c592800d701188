// The live connection.

#include "actor_ipc/dispatcher.h"
#include "actor_ipc/topics.h"
#include "connection_requests/requests.h"
#include "error/try.h"

namespace actor_ipc {
namespace {

namespace connection = connection_requests;

// For what only a live connection can tell.
template <class Query>
Task<Outcome<typename Query::Answer::value_type>> ask_connection(Query query) {
  auto answer = CO_TRY(co_await ask_actor(query));
  if (!answer) co_return std::unexpected(IpcStatus::VaylNotConnected);
  co_return std::move(*answer);
}

template <class Order>
Task<Outcome<>> order_connection(Order order) {
  IpcStatus status = CO_TRY(co_await ask_actor(order));
  if (status != IpcStatus::Success) co_return std::unexpected(std::move(status));
  co_return {};
}

template <class Request, class Query>
void add_query(Dispatcher& dispatcher) {
  dispatcher.on<Request>([](auto, const Call&) { return ask_connection(Query{}); });
}

template <class Request, class Order>
void add_order(Dispatcher& dispatcher) {
  dispatcher.on<Request>([](auto, const Call&) { return order_connection(Order{}); });
}

}  // namespace

void add_connection_requests(Dispatcher& dispatcher) {
  using namespace request;
  add_query<GetVaylStats, connection::GetVaylStats>(dispatcher);
  add_query<GetVaylDnsStats, connection::GetVaylDnsStats>(dispatcher);
  add_query<GetTunnelRoutes, connection::GetTunnelRoutes>(dispatcher);
  add_query<GetDefaultDnsFallbacks, connection::GetDefaultDnsFallbacks>(dispatcher);

  add_order<Reconnect, connection::Reconnect>(dispatcher);
  add_order<EnableFrequentConnectionStats, connection::EnableFrequentConnectionStats>(dispatcher);
  add_order<DisableFrequentConnectionStats, connection::DisableFrequentConnectionStats>(dispatcher);
}

}  // namespace actor_ipc
