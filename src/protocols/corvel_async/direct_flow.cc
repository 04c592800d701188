/*
 * Moves datagrams between an owner on the connection's thread and the request's stream through the
 * unlocked fields of Exchange; only the list of waiters needs the mutex.
 */
#include "corvel_async/direct_flow.h"

#include "corvel_async/stream_ctx.h"

namespace corvel_async {

void DirectFlow::deliver_to(FlowReceiver* receiver) { exchange_.receiver = receiver; }

bool DirectFlow::has_room() const {
  return exchange_.stream && exchange_.stream->has_room_for_datagrams();
}

void DirectFlow::send(octets::Bytes payload) {
  // The stream is not tested for null here, so has_room() must have answered true just before.
  exchange_.stream->send_datagram(payload, exchange_.with_context_id);
}

void DirectFlow::wake_connection() { exchange_.mailbox->arrived.notify_one(); }

std::optional<bool> DirectFlow::poll_room(async::Waiter& waiter, async::Context& context) {
  if (waiter.waiting()) return std::nullopt;
  if (!exchange_.stream) return false;
  if (has_room()) return true;
  exchange_.awaits_room = true;
  std::lock_guard lock(exchange_.mutex);
  exchange_.sending_datagrams.add(waiter, context);
  return std::nullopt;
}

}  // namespace corvel_async
