#pragma once

#include "async/notify.h"
#include "corvel/connection.h"
#include "corvel_async/statistics.h"
#include "error/error.h"

namespace corvel_async {

// The protocol that runs over a connection. The connection's worker owns it and makes all these
// calls, one at a time. A failure of one ends the connection.
class QuicApplication {
 public:
  virtual ~QuicApplication() = default;

  // The connection stays where it is until on_conn_close().
  virtual error::Result<> on_conn_established(corvel::Connection& connection) = 0;
  // After each batch of packets.
  virtual error::Result<> process_reads() = 0;
  // Whenever the worker is awake, before it sends.
  virtual error::Result<> process_writes() = 0;
  // When what could be sent has left.
  virtual void on_sent() {}
  // Once. If the connection is still open, this is the time to close it with a code that fits.
  virtual void on_conn_close(const error::Result<>& result) = 0;

  // Wakes the worker.
  virtual async::Notify& work_arrived() = 0;

  virtual DatagramDropStats dgram_drops() const { return {}; }
};

}  // namespace corvel_async
