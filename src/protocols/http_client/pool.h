#pragma once

#include <mutex>
#include <vector>

#include "http_client/dial.h"

namespace http_client {

// The connections that a client may use again, by origin. For any thread.
//
// The pool has no task: a connection that has closed or was idle for too long goes when the pool is
// next used. Dropping a connection from here does not disturb the exchanges that it carries.
class Pool {
 public:
  explicit Pool(async::Duration idle_timeout) : idle_timeout_(idle_timeout) {}

  // A connection of HTTP/2 stays for others; one of HTTP/1 leaves until it is put back.
  std::optional<Connection> take(const std::string& origin);
  // A connection of HTTP/1 may still be busy with a body. Of HTTP/2, one for an origin is enough.
  void put(const std::string& origin, Connection connection);
  // Call this when the connections to an origin no longer answer.
  void forget(const std::string& origin);
  // After a change of the network. Exchanges that such a connection carries go on if its server
  // still answers.
  void forget_all();

 private:
  struct Entry {
    std::string origin;
    Connection connection;
    platform::ContinuousClock::time_point used_at;  // the time of sleep counts too
  };

  void prune_locked();

  const async::Duration idle_timeout_;
  std::mutex mutex_;
  std::vector<Entry> entries_;
};

}  // namespace http_client
