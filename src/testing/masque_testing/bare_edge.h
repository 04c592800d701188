// For tests and measurements: the far end of one MASQUE connection, with nothing behind it. It is a
// tunnel protocol itself, so the packet loop can run it. It serves while receive() runs, on the
// thread of whoever calls it.

#pragma once

#include <functional>
#include <vector>

#include "async/tcp.h"
#include "async/udp.h"
#include "cert_utils/certificate.h"
#include "tunnel_protocol/tunnel_protocol.h"

namespace masque_testing {

class BareEdge : public tunnel_protocol::TunnelProtocol {
 public:
  struct Request {
    std::vector<std::string> fields;  // "name: value"
    std::string body;
  };
  // The stream of a CONNECT stays open.
  struct Answer {
    int status = 200;  // 0: it never comes
    std::vector<std::pair<std::string, std::string>> headers = {};
    std::string body = {};  // over HTTP/2 it follows as it is, in place of capsules
  };

  // Ends the connection; QUIC with this code of the application.
  virtual void close(std::uint64_t code) = 0;

  std::string_view name() const override { return "bare edge"; }
  tunnel_protocol::Result<ip::SocketAddress> local_address() override { return address; }
  async::Task<tunnel_protocol::Result<vayl_stats::TunnelConnectionStats>> stats() override {
    co_return vayl_stats::TunnelConnectionStats();
  }

  ip::SocketAddress address;
  std::function<Answer(const Request&)> answer = [](const Request&) { return Answer(); };
  bool is_stalled = false;  // over HTTP/2: reads nothing meanwhile

  // Recorded by the edge.
  std::vector<Request> requests;
  std::vector<std::uint8_t> first_dcid;
  std::string farewell;  // of the client's QUIC: "app 0 reason"
};

// The edges ask for the client's certificate and take any. The port may be 0.
std::unique_ptr<BareEdge> quic_edge(const ip::SocketAddress& address,
                                    const cert_utils::KeyPair& key);
std::unique_ptr<BareEdge> tcp_edge(const ip::SocketAddress& address,
                                   const cert_utils::KeyPair& key);

// With a certificate that the key has signed itself. It prefers the post-quantum group.
bssl::UniquePtr<SSL_CTX> server_context(const cert_utils::KeyPair& key);

}  // namespace masque_testing
