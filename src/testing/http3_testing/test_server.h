#pragma once

#include <functional>
#include <mutex>

#include "async/spawn.h"
#include "async/udp.h"
#include "corvel/connection.h"
#include "tls/test_server.h"

namespace http3_testing {

// An HTTP/3 server of our own on loopback, for any number of connections. It does what the path
// says:
//
//   /bytes/N    sends pattern(N)
//   /echo       sends the body of the request back, and its trailers; so does every CONNECT
//   /raw/HEX    writes these bytes on the stream and ends it
//   /reset      begins a response, and resets the stream once a byte of the body has come
//   /early      answers, and asks for the rest of the request not to be sent
//   /silent     never answers
//   /goaway     sends a GOAWAY that leaves this request out
//   /close/N    closes the connection with this application code
//
// Every DATAGRAM frame is sent back as it came.
class TestServer {
 public:
  struct Options {
    bool retry = false;
    std::function<void(corvel::Config&)> configure;
  };

  // What all connections have seen.
  struct Seen {
    std::size_t connections = 0;
    std::size_t resumed = 0;
    std::size_t retries = 0;
    std::size_t version_negotiations = 0;
    std::size_t migrations = 0;
    std::uint64_t key_updates = 0;
    std::vector<std::uint64_t> reset_codes;
    std::vector<std::uint64_t> stop_codes;
    std::vector<corvel::ConnectionError> closes;  // by clients
  };

  // With the certificate "server" of the authority.
  explicit TestServer(const tls::TestAuthority& authority) : TestServer(authority, Options()) {}
  TestServer(const tls::TestAuthority& authority, const Options& options);
  ~TestServer();

  const ip::SocketAddress& address() const { return address_; }
  Seen seen() const;
  async::Task<> wait_until(std::function<bool(const Seen&)> condition) const;

 private:
  class Loop;

  ip::SocketAddress address_;
  std::unique_ptr<Loop> loop_;
  async::TaskHandle<> task_;
};

// On a free port, and connected if there is a peer.
async::UdpSocket loopback_socket(const std::optional<ip::SocketAddress>& peer = {});

// Bytes in which one that is lost, repeated or out of place shows.
std::string pattern(std::size_t size, std::size_t offset = 0);

}  // namespace http3_testing
