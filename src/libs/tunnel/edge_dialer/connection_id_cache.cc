/*
 * Keeps a single connection entry, shared by all copies of the cache through one mutex-guarded
 * cell. Writes go through set_id_and_unlock, which renews the expiry and then tells the observer.
 * get() drops entries that are expired or used up before it looks at the key.
 */
#include "edge_dialer/connection_id_cache.h"

#include <algorithm>
#include <mutex>

#include "async/time.h"

namespace edge_dialer {

struct ConnectionIdCache::Entry {
  Key key;
  CachedConnectionId connection;
  bool is_used_up = false;
  timing::WallTime expiry_time = {};  // the edge forgets while this machine sleeps, too

  void refresh() { expiry_time = async::wall_now() + std::chrono::seconds(30); }
  void set_id(TunConnectionIdentifier con_id) {
    // A different id may be given out again. An equal one leaves the mark as it is.
    if (con_id != connection.con_id) is_used_up = false;
    connection.con_id = std::move(con_id);
    refresh();
  }
};

struct ConnectionIdCache::Cell {
  std::mutex mutex;
  std::optional<Entry> entry;
  std::function<void(const CachedConnectionId&)> observer;

  void set_id_and_unlock(TunConnectionIdentifier con_id, std::unique_lock<std::mutex> lock) {
    entry->set_id(std::move(con_id));
    // Copied under the lock, as another thread may change the entry once it is released.
    CachedConnectionId written = entry->connection;
    lock.unlock();
    // Called without the lock, so an observer can use the cache without deadlock.
    if (observer) observer(written);
  }

  Entry* find_locked(const Key& key) { return entry && entry->key == key ? &*entry : nullptr; }
};

ConnectionIdCache::ConnectionIdCache() : cell_(std::make_shared<Cell>()) {}

void ConnectionIdCache::record(const Key& key, CachedConnectionId connection) const {
  std::unique_lock lock(cell_->mutex);
  // There is one slot, so a new key displaces the entry of the old one.
  if (!cell_->find_locked(key)) cell_->entry = Entry{key, connection};
  // An existing entry takes the new addresses here; its id is left to set_id, which must still see
  // the old one to compare.
  cell_->entry->connection.last_edge_con = connection.last_edge_con;
  cell_->set_id_and_unlock(std::move(connection.con_id), std::move(lock));
}

void ConnectionIdCache::update_id(const Key& key, TunConnectionIdentifier con_id) const {
  std::unique_lock lock(cell_->mutex);
  if (cell_->find_locked(key)) cell_->set_id_and_unlock(std::move(con_id), std::move(lock));
}

void ConnectionIdCache::refresh(const Key& key) const {
  std::lock_guard lock(cell_->mutex);
  if (Entry* entry = cell_->find_locked(key)) entry->refresh();
}

void ConnectionIdCache::keep_source_if_among(std::span<const ip::Address> addresses) const {
  std::lock_guard lock(cell_->mutex);
  auto& any = cell_->entry;
  if (!any || std::ranges::count(addresses, any->connection.last_edge_con.local.address)) return;
  if (std::holds_alternative<DcidMetadata>(any->connection.con_id)) {
    any.reset();  // such an id leads to its server from the same address only
  } else {
    // The routing tag stays usable. With the addresses cleared, local_addr_for_peer no longer
    // matches the former peer, so the old source is not offered.
    any->connection.last_edge_con = {};
  }
}

std::optional<CachedConnectionId> ConnectionIdCache::get(const Key& key) const {
  std::lock_guard lock(cell_->mutex);
  auto& any = cell_->entry;
  // The wall clock goes on during sleep, so an entry written 31 seconds ago is dropped even if the
  // machine slept in between.
  if (any && (any->expiry_time < async::wall_now() || any->is_used_up)) any.reset();
  Entry* entry = cell_->find_locked(key);
  if (!entry) return std::nullopt;
  // Marks a QUIC id as it is handed out, so the next get() removes it. A routing tag stays
  // unmarked. Reading does not extend the expiry.
  entry->is_used_up = std::holds_alternative<DcidMetadata>(entry->connection.con_id);
  return entry->connection;
}

void ConnectionIdCache::clear() const {
  std::lock_guard lock(cell_->mutex);
  cell_->entry.reset();
}

void ConnectionIdCache::observe(std::function<void(const CachedConnectionId&)> observer) const {
  cell_->observer = std::move(observer);
}

}  // namespace edge_dialer
