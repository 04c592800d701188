#pragma once

#include <functional>
#include <memory>

#include "edge_dialer/connection_id.h"
#include "registration/tunnel_keys.h"

namespace edge_dialer {

// Remembers the last connection of one key for 30 seconds after it was last written or refreshed.
// A routing tag is given out any number of times then, a QUIC connection id once. The entry of
// another key counts as absent.
//
// Copies share the entry, and may be used from any thread.
class ConnectionIdCache {
 public:
  using Key = registration::TunnelClientPublicKey;

  ConnectionIdCache();

  // Writing the same id again does not allow a second use of it.
  void record(const Key& key, CachedConnectionId connection) const;
  void update_or_insert_connection(const Key& key, TunConnectionIdentifier con_id,
                                   EdgeConnectionTuple last_edge_con) const {
    record(key, {std::move(con_id), last_edge_con});
  }
  // Extends the life of an existing entry.
  void update_id(const Key& key, TunConnectionIdentifier con_id) const;
  void refresh(const Key& key) const;
  // For another uplink, on which the device has these addresses: forgets the address from which the
  // edge was reached if it is none of them. It may still be there, on an interface that is no
  // longer the best way.
  void keep_source_if_among(std::span<const ip::Address> addresses) const;

  std::optional<CachedConnectionId> get(const Key& key) const;  // counts as a use
  void clear() const;

  // Before the cache is shared. `observer` is told of every id that is written from then on, by the
  // thread that writes it.
  void observe(std::function<void(const CachedConnectionId&)> observer) const;

 private:
  struct Entry;
  struct Cell;
  std::shared_ptr<Cell> cell_;
};

}  // namespace edge_dialer
