// Signals of the system as events.
//
//   Signals stop{SIGINT, SIGTERM};
//   int signal = co_await stop.next();

#pragma once

#include <csignal>
#include <initializer_list>

#include "async/descriptor.h"

namespace async {

// While one exists, its signals do nothing else to this process, whichever thread they reach. Every
// Signals that names a signal is told of it; a signal that comes again before it was taken counts
// once.
class Signals {
 public:
  Signals(std::initializer_list<int> signals);
  Signals(const Signals&) = delete;
  ~Signals();

  // Completes with one that has come since the start, or since it was last taken.
  auto next() {
    return polled([this](Waiter& waiter, Context& context) { return poll(waiter, context); });
  }

 private:
  struct Mailbox;

  std::optional<int> poll(Waiter& waiter, Context& context) noexcept;

  Mailbox* mailbox_;
  Descriptor alarm_;  // readable when something may have come
};

}  // namespace async
