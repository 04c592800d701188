// The queue into the bus, which the functions of send.h use.

#pragma once

#include <array>
#include <memory>

#include "async/channel.h"
#include "bus/bus_stats.h"
#include "bus/message.h"

namespace bus::detail {

// A message until the bus routes it.
struct Queued {
  Message message;
  async::Instant started;  // when its sender began, before any wait for room
  async::Semaphore::Permit room;
  QueueDepthGuard depth;
};

// Updates, commands and requests share one queue, so that none overtakes another, but each sort has
// room of its own: a flood of one holds up no sender of the others.
class BusTicket {
 public:
  static constexpr std::size_t room_for_each_sort = 1000;

  explicit BusTicket(async::UnboundedSender<Queued> queue) : queue_(std::move(queue)) {}

  // The ticket of this process; null while it has no bus.
  static std::shared_ptr<BusTicket> try_get();

  async::Task<bool> send(Message message, async::Instant started);
  async::TrySend try_send(Message message, async::Instant started);

 private:
  friend class GlobalTicketGuard;
  async::Semaphore& room_for(Kind kind) { return room_[std::to_underlying(kind.category())]; }

  std::array<async::Semaphore, 3> room_{async::Semaphore(room_for_each_sort),
                                        async::Semaphore(room_for_each_sort),
                                        async::Semaphore(room_for_each_sort)};
  async::UnboundedSender<Queued> queue_;
};

// The bus's end of the queue. While it exists, the process's ticket leads here; there is only one.
// When it goes, senders that wait are refused and what was queued is dropped.
class GlobalTicketGuard {
 public:
  GlobalTicketGuard() : GlobalTicketGuard(async::unbounded_channel<Queued>()) {}
  GlobalTicketGuard(const GlobalTicketGuard&) = delete;
  ~GlobalTicketGuard();

  auto receive() { return queue_.receive(); }

 private:
  explicit GlobalTicketGuard(async::UnboundedChannel<Queued> channel);

  std::shared_ptr<BusTicket> ticket_;  // outlives the queue, whose messages give their room back
  async::Receiver<Queued> queue_;
};

}  // namespace bus::detail
