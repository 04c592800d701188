#pragma once

#include <memory>
#include <string>

#include "async/cancellation.h"
#include "async/task.h"
#include "async/udp.h"
#include "async/watch.h"
#include "corvel_async/application.h"
#include "corvel_async/settings.h"
#include "error/io_error.h"

namespace corvel_async {

// The state of a connection, as its worker reports it.
struct ConnectionReport {
  QuicAuditStats audit_stats;
  QuicConnectionStats connection_stats;  // as at the handshake, and then as at the end
  bool ended = false;
  std::optional<error::Error>
      failure;  // of the worker; a close by either side or a timeout is none
  std::optional<corvel::ConnectionError> local_error;
  std::optional<corvel::ConnectionError> peer_error;
  bool timed_out = false;
};

// An established connection, which a task of its own keeps going. Dropping this has the task carry
// out what it was told before, close the connection and end.
struct QuicConnection {
  // Waits for the end. The handle may go meanwhile.
  async::Task<ConnectionReport> closed() const;

  ip::SocketAddress local_addr;
  ip::SocketAddress peer_addr;
  corvel::ConnectionId scid;
  async::WatchReceiver<ConnectionReport> report;  // copies may outlive the connection
  async::CancelGuard guard;
};

// The cause of the IoError, of the kind `timed_out` whatever happened, of a failed handshake.
struct HandshakeFailure {
  // "connection 0aff timed out", "connection 0aff timed out: closed by the peer with TLS alert 42"
  std::string to_text() const;

  corvel::ConnectionId scid;
  std::optional<corvel::ConnectionError> close;  // none: the peer did not answer
  bool closed_by_peer = false;
};

// Makes a client's connection over a connected socket, and hands it to the application when the
// handshake is done. `host` is the TLS server name; none if empty. The connection's task runs on
// the runtime of the caller. Dropping this while it waits gives up without a word to the peer.
async::Task<error::IoResult<QuicConnection>> connect_with_config(
    async::UdpSocket socket, std::string host, ConnectionParams params,
    std::unique_ptr<QuicApplication> application);

}  // namespace corvel_async
