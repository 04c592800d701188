// The switch and the live connection.

#include "actor_configuration/connect_switch.h"
#include "actor_ipc/dispatcher.h"
#include "actor_ipc/topics.h"
#include "connection_requests/requests.h"
#include "error/try.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"

namespace actor_ipc {
namespace {

namespace connection = connection_requests;

// For what only a live connection can tell.
template <class Query>
Task<Outcome<typename Query::Answer::value_type>> ask_connection(Query query) {
  // There are two layers to peel. CO_TRY passes on a failed ask, while an answer that came but is
  // empty means that there is no connection. Query::Answer therefore has to be an optional, whose
  // value_type becomes the result.
  auto answer = CO_TRY(co_await ask_actor(query));
  if (!answer) co_return std::unexpected(IpcStatus::VaylNotConnected);
  co_return std::move(*answer);
}

// For orders that are answered with an IpcStatus. A status other than Success moves to the error
// side, so callers need not look for a refusal inside a successful outcome.
template <class Order>
Task<Outcome<>> order_connection(Order order) {
  IpcStatus status = CO_TRY(co_await ask_actor(order));
  if (status != IpcStatus::Success) co_return std::unexpected(std::move(status));
  co_return {};
}

Task<Outcome<vayl_ipc::GlobalAccelerationStatus>> get_global_acceleration_status(
    request::GetGlobalAccelerationStatus, Call call) {
  // The selectors give a value only if accelerated endpoints replace the usual ones, so an empty
  // result is reported as Anycast.
  auto selection = [](const auto& replacements) {
    using enum vayl_ipc::EndpointSelection;
    return replacements ? GlobalAcceleration : Anycast;
  };
  // Asks directly instead of through ask_connection, which would turn missing statistics into
  // VaylNotConnected. Here they stay empty, and the client still learns the settings and the
  // selected endpoints. A failed ask does end the request.
  auto stats = CO_TRY(co_await ask_actor(connection::GetVaylStats{}));
  co_return vayl_ipc::GlobalAccelerationStatus{
      .vayl_stats = std::move(stats),
      .global_acceleration = call.settings->global_acceleration,
      .global_acceleration_override = call.settings->global_acceleration_override,
      .selected_vayl_endpoints = selection(settings::select_vayl_endpoints(*call.settings)),
      .selected_api_endpoints = selection(settings::select_api_endpoints(*call.settings))};
}

// The switch does not wait long for a connection that cannot say where it has landed.
Task<Outcome<>> set_always_on(request::SetAlwaysOn request, Call) {
  actor_configuration::SetAlwaysOn message{.always_on = request.value};
  // Uses bus::ask without CO_TRY because the landing place is only an extra. If the ask fails, or
  // its answer is empty, the switch is still set, with metal_id and colo left as they were.
  if (auto landing = co_await bus::ask(connection::GetVaylMetalInfo{}); landing && *landing) {
    message.metal_id = (*landing)->metal;
    message.colo = (*landing)->colo;
  }
  co_return CO_TRY(co_await ask_actor(std::move(message)));
}

// Registers a request whose value plays no part: it is dropped and a default-made Query is sent,
// so Query must need no arguments.
template <class Request, class Query>
void add_query(Dispatcher& dispatcher) {
  dispatcher.on<Request>([](auto, const Call&) { return ask_connection(Query{}); });
}

// The counterpart of add_query for orders, which give the client success or a status but no data.
template <class Request, class Order>
void add_order(Dispatcher& dispatcher) {
  dispatcher.on<Request>([](auto, const Call&) { return order_connection(Order{}); });
}

}  // namespace

void add_connection_requests(Dispatcher& dispatcher) {
  using namespace request;
  dispatcher.on<SetAlwaysOn>(set_always_on);

  add_query<GetVaylStats, connection::GetVaylStats>(dispatcher);
  add_query<GetVaylDnsStats, connection::GetVaylDnsStats>(dispatcher);
  add_query<GetTunnelRoutes, connection::GetTunnelRoutes>(dispatcher);
  add_query<GetDefaultDnsFallbacks, connection::GetDefaultDnsFallbacks>(dispatcher);
  // Registered apart from the queries above because its handler needs the call's settings, which
  // add_query does not pass on.
  dispatcher.on<GetGlobalAccelerationStatus>(get_global_acceleration_status);

  add_order<Reconnect, connection::Reconnect>(dispatcher);
  add_order<EnableFrequentConnectionStats, connection::EnableFrequentConnectionStats>(dispatcher);
  add_order<DisableFrequentConnectionStats, connection::DisableFrequentConnectionStats>(dispatcher);
}

}  // namespace actor_ipc
