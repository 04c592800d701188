#pragma once

#include "async/cancellation.h"
#include "http2/connection.h"
#include "platform/socket_options.h"
#include "tunnel_protocol/tunnel_protocol.h"

namespace h2_tun {

// An HTTP/2 connection to the edge. It is closed when this goes, whatever is still to be sent: on a
// dead network a farewell would never end.
class H2EdgeConnection {
 public:
  // `socket` is the one that the connection owns.
  H2EdgeConnection(http2::Connection connection, std::optional<vayl_stats::TlsInfo> settled,
                   const ip::SocketAddress& local, int socket)
      : http(std::move(connection)),
        tls_info(std::move(settled)),
        tcp_local_addr(local),
        socket_(socket) {}
  H2EdgeConnection(const H2EdgeConnection&) = delete;
  ~H2EdgeConnection();

  // Tells how the connection has ended. The task may outlive this.
  async::Task<tunnel_protocol::Result<>> run_proxy_connection() const;
  platform::Result<platform::TcpInfo> query_tcp_info() const;

  const http2::Connection http;
  const std::optional<vayl_stats::TlsInfo> tls_info;
  const ip::SocketAddress tcp_local_addr;

 private:
  const int socket_;
  async::CancellationToken ended_;  // by either side; `socket_` may be somebody else's then
};

}  // namespace h2_tun
