/*
 * Shares one connection to a server among all queries and replaces it when it fails, closes or
 * falls silent. A `Dial` stands for one attempt to open it: a spawned task publishes the outcome
 * through a watch, and each query waits on that with its own deadline. The mutex guards only which
 * dial is current and is never held while a coroutine is suspended.
 */
#include "dns_resolver/link.h"

#include "async/spawn.h"
#include "async/watch.h"
#include "error/try.h"

namespace dns_resolver {
namespace {

using async::Task;
using Opened = std::optional<Result<std::shared_ptr<Connection>>>;  // empty while opening

// Owns its arguments, so it does not depend on the `Link` or on the query that began it.
Task<> open(std::shared_ptr<ConnectionProvider> provider, NameServer server,
            async::Instant deadline, async::WatchSender<Opened> opened) {
  opened.send(co_await provider->new_connection(std::move(server), deadline));
}

bool is_settled(const Opened& opened) { return opened.has_value(); }
// An attempt still under way is not spent, so later queries join it. A failed one is, so the next
// query dials afresh.
bool is_spent(const Opened& opened) { return opened && (!*opened || (**opened)->is_closed()); }

}  // namespace

struct Link::Dial {
  async::WatchReceiver<Opened> opened;
  async::TaskHandle<> task;
  std::atomic<std::uint64_t> responses = 0;
};

Link::Link(NameServer server, std::shared_ptr<ConnectionProvider> provider,
           async::Duration connect_timeout)
    : server_(std::move(server)),
      provider_(std::move(provider)),
      connect_timeout_(connect_timeout) {}

std::shared_ptr<Link::Dial> Link::current_dial() {
  // Declared before the lock, so it is destroyed after the unlocking: the old dial and its task
  // are then released outside the mutex.
  std::shared_ptr<Dial> spent;
  std::lock_guard lock(mutex_);
  if (dial_ && !dial_->opened.read(is_spent)) return dial_;
  auto [sender, receiver] = async::watch(Opened());
  auto task = async::spawn(
      "DNS connect", open(provider_, server_, async::after(connect_timeout_), std::move(sender)));
  spent = std::exchange(dial_, std::make_shared<Dial>(std::move(receiver), std::move(task)));
  return dial_;
}

void Link::abandon(const std::shared_ptr<Dial>& dial) {
  std::lock_guard lock(mutex_);
  // Another query may have replaced the dial already; without the comparison, a late timeout would
  // throw away the new connection.
  if (dial_ == dial) dial_.reset();  // the caller holds it still
}

Task<Result<dns::Message>> Link::send(dns::Message query, async::Instant deadline) {
  // Two rounds at most, both under the same deadline.
  for (bool may_repeat = true;; may_repeat = false) {
    std::shared_ptr<Dial> dial = current_dial();
    auto receiver = dial->opened;
    const bool was_open = receiver.read(is_settled);
    auto opened = co_await async::timeout_at(deadline, receiver.wait_for(is_settled));
    if (!opened) co_return std::unexpected(NetError::Kind::timeout);
    // The watch ended without an outcome, as when the opening task is gone before it could send
    // one.
    if (!*opened) co_return std::unexpected(NetError::Kind::no_connections);
    std::shared_ptr<Connection> connection = CO_TRY(***opened);

    std::uint64_t responses_before = dial->responses;
    // The query is copied, not moved, since the second round may need it again.
    auto response = co_await connection->send(query, deadline);
    if (response) {
      ++dial->responses;
    } else if (response.error().kind() == NetError::Kind::timeout) {
      // After a change of networks nothing but silence tells that a connection is dead. One that
      // has just opened works: on a slow network, opening it has taken the time for the response.
      if (was_open && dial->responses == responses_before) abandon(dial);
    } else if (may_repeat && connection->is_closed()) {
      // `current_dial` finds the closed connection spent and opens another.
      continue;  // servers close connections when they like
    }
    co_return response;
  }
}

}  // namespace dns_resolver
