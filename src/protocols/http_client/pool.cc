/*
 * Keeps reusable connections in one list under a mutex, in the order in which they were put there.
 * Taking and putting both prune the list first, so what they go on to see was neither closed nor
 * idle for too long.
 */
#include "http_client/pool.h"

#include <algorithm>

namespace http_client {
namespace {

constexpr std::chrono::seconds patience_after_change(2);

bool is_shared(const Connection& connection) {
  return std::holds_alternative<http2::Connection>(connection.protocol);
}

bool is_closed(const Connection& connection) {
  return is_shared(connection) ? !std::get<http2::Connection>(connection.protocol).is_usable()
                               : std::get<http1::Connection>(connection.protocol).is_closed();
}

bool is_free(const Connection& connection) {
  return is_shared(connection) || std::get<http1::Connection>(connection.protocol).is_idle();
}

}  // namespace

// The caller holds the mutex. Only put and take set the time of use, so a shared connection can
// age out during a long exchange.
void Pool::prune_locked() {
  const auto now = async::continuous_now();
  std::erase_if(entries_, [&](const Entry& entry) {
    return is_closed(entry.connection) || now - entry.used_at >= idle_timeout_;
  });
}

std::optional<Connection> Pool::take(const std::string& origin) {
  std::lock_guard lock(mutex_);
  prune_locked();
  // The newest first: it is the likeliest to be alive, and lets the surplus grow old.
  for (auto entry = entries_.end(); entry != entries_.begin();) {
    --entry;
    if (entry->origin != origin || !is_free(entry->connection)) continue;
    Connection connection = entry->connection;
    entry->used_at = async::continuous_now();
    // The copy above must come first, because this destroys the entry.
    if (!is_shared(connection)) entries_.erase(entry);
    return connection;
  }
  return std::nullopt;
}

void Pool::put(const std::string& origin, Connection connection) {
  std::lock_guard lock(mutex_);
  prune_locked();
  const bool has_shared = std::ranges::any_of(entries_, [&](const Entry& entry) {
    return entry.origin == origin && is_shared(entry.connection);
  });
  // A shared connection makes any further one for its origin needless, of HTTP/1 too; that one is
  // dropped here.
  if (!has_shared) entries_.push_back({origin, std::move(connection), async::continuous_now()});
}

void Pool::forget(const std::string& origin) {
  std::lock_guard lock(mutex_);
  std::erase_if(entries_, [&](const Entry& entry) { return entry.origin == origin; });
}

void Pool::forget_all() {
  std::vector<Entry> forgotten;
  {
    std::lock_guard lock(mutex_);
    // Moves the entries out, so that the connections are asked to answer, and are let go, without
    // holding up other threads at the mutex.
    forgotten.swap(entries_);
  }
  for (const Entry& entry : forgotten) {
    if (const auto* shared = std::get_if<http2::Connection>(&entry.connection.protocol))
      shared->demand_answer(patience_after_change);
  }
}

}  // namespace http_client
