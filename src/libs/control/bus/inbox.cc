/*
 * Keeps an actor's table of handlers and passes each message from the queue to those registered
 * for its C++ type. An empty message means that the queue has ended, and closes the inbox.
 */
#include "bus/inbox.h"

#include <algorithm>
#include <stdexcept>

namespace bus {

Inbox::Inbox(async::UnboundedChannel<detail::Message> channel)
    : front_(std::move(channel.sender)), queue_(std::move(channel.receiver)) {}

Inbox::~Inbox() = default;

void Inbox::add(detail::Kind kind, const std::type_info& type, decltype(Handler::call) call) {
  bool is_taken = std::ranges::any_of(handlers_, [&](auto& other) { return *other.type == type; });
  // A command or request is moved into its handler, so a second one would find it emptied.
  if (is_taken && kind.target())
    throw std::logic_error("two handlers for one message of the kind " + std::string(kind.name()));
  handlers_.push_back({kind, &type, std::move(call)});
}

async::Task<> Inbox::dispatch(std::optional<detail::Message> message) {
  if (!message) {
    is_open_ = false;
    co_return;
  }
  for (Handler& handler : handlers_) {
    if (*handler.type != *message->type) continue;
    // Waits for a handler's task before calling the next handler.
    if (auto rest = handler.call(*message)) co_await std::move(*rest);
  }
}

}  // namespace bus
