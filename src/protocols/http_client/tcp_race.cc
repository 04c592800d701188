/*
 * Runs connection attempts as tasks of one set and takes the first that succeeds. Both races start
 * from a failure for an empty list, which each attempt that ends replaces, so the loops need no
 * case for having no addresses.
 */
#include "http_client/tcp_race.h"

#include "async/task_set.h"
#include "error/try.h"
#include "events/log.h"

namespace http_client {
namespace {

using error::IoError;
using error::IoKind;
using Attempt = error::IoResult<async::TcpStream>;

// How long an attempt runs alone before the next one joins it.
constexpr std::chrono::milliseconds attempt_delay(250);

Attempt no_addresses() {
  return std::unexpected(IoError(IoKind::invalid_input, "List of IPs should not be empty"));
}

async::Task<Attempt> connect(ip::SocketAddress remote, SocketHook hook) {
  async::TcpSocket socket = CO_TRY(async::TcpSocket::open(remote.address));
  if (hook) CO_TRY(hook(socket, remote));
  co_return CO_TRY(co_await std::move(socket).connect(remote));
}

// The outer result tells whether time ran out, the inner one whether the connection was made.
async::Task<Attempt> connect_within(ip::SocketAddress remote, async::Duration limit) {
  auto attempt = co_await async::timeout(limit, connect(remote, nullptr));
  if (!attempt) {
    const IoError failure(IoKind::timed_out);
    LOG_WARN("TCP connection timed out").with("ip", remote.address).with("err", failure);
    co_return std::unexpected(failure);
  }
  if (!*attempt)
    LOG_WARN("TCP connection failed").with("ip", remote.address).with("err", attempt->error());
  co_return *std::move(attempt);
}

// A task that panicked counts as a failed attempt, so the race goes on with the others.
Attempt outcome_of(std::expected<Attempt, async::TaskFailure> ended) {
  if (ended) return *std::move(ended);
  LOG_WARN("TCP connection task panicked").with("err", ended.error());
  return std::unexpected(IoError(IoKind::other, ended.error()));
}

}  // namespace

async::Task<Attempt> tcp_happy_eyeballs(std::set<ip::Address> addresses, std::uint16_t port,
                                        async::Duration limit) {
  async::TaskSet<Attempt> attempts;
  for (const ip::Address& address : addresses)
    attempts.spawn("TCP connect", connect_within({address, port}, limit));
  Attempt last = no_addresses();
  while (!last && !attempts.empty()) last = outcome_of((co_await attempts.next()).outcome);
  co_return last;
}

async::Task<Attempt> connect_in_order(std::vector<ip::SocketAddress> addresses, SocketHook hook) {
  async::TaskSet<Attempt> attempts;
  Attempt last = no_addresses();
  auto next = addresses.begin();
  while (!last && (next != addresses.end() || !attempts.empty())) {
    if (next != addresses.end()) attempts.spawn("TCP connect", connect(*next++, hook));
    // With no address left to start, only the end of an attempt matters, so there is no deadline.
    const async::Instant deadline =
        next == addresses.end() ? async::never : async::after(attempt_delay);
    // A timeout ends just the wait; the attempts run on. Three silent addresses are thus tried at
    // 0, 250 and 500 ms, while a failure brings the next one forward.
    if (auto ended = co_await async::timeout_at(deadline, attempts.next()))
      last = outcome_of(std::move(ended->outcome));
  }
  co_return last;
}

}  // namespace http_client
