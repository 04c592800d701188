/*
 * Keeps the one ticket of the process and admits messages to the queue when their category has
 * room. The guard publishes the ticket and withdraws it again, while senders work on shared copies
 * from try_get. Permit and depth guard travel inside the queued entry, so room stays taken after
 * the send returns.
 */
#include "bus/ticket.h"

#include <mutex>
#include <stdexcept>

namespace bus::detail {
namespace {

std::mutex global_mutex;
std::shared_ptr<BusTicket> global_ticket;  // guarded by global_mutex

}  // namespace

std::shared_ptr<BusTicket> BusTicket::try_get() {
  std::lock_guard lock(global_mutex);
  // The copy keeps the ticket alive for a sender that is suspended while the guard goes away.
  return global_ticket;
}

async::Task<bool> BusTicket::send(Message message, async::Instant started) {
  // Created before the wait, so that it also covers messages still waiting for room.
  QueueDepthGuard depth(message.kind);
  auto room = co_await room_for(message.kind).acquire();
  // No permit comes from a closed semaphore, and then nothing is queued.
  co_return room&& queue_.send({std::move(message), started, std::move(*room), std::move(depth)});
}

async::TrySend BusTicket::try_send(Message message, async::Instant started) {
  using enum async::TrySend;
  QueueDepthGuard depth(message.kind);
  auto room = room_for(message.kind).try_acquire();
  if (!room) return room_for(message.kind).closed() ? closed : full;
  return queue_.send({std::move(message), started, std::move(*room), std::move(depth)}) ? sent
                                                                                        : closed;
}

GlobalTicketGuard::GlobalTicketGuard(async::UnboundedChannel<Queued> channel)
    : ticket_(std::make_shared<BusTicket>(std::move(channel.sender))),
      queue_(std::move(channel.receiver)) {
  std::lock_guard lock(global_mutex);
  // The destructor does not run after this throw, so the first owner's ticket stays published.
  if (global_ticket) throw std::logic_error("global ticket to only have one owner");
  global_ticket = ticket_;
}

GlobalTicketGuard::~GlobalTicketGuard() {
  // Waiting senders hold their own copies of the ticket and would not notice the reset below;
  // closing the rooms is what refuses them.
  for (auto& room : ticket_->room_) room.close();
  std::lock_guard lock(global_mutex);
  global_ticket = nullptr;
}

}  // namespace bus::detail
