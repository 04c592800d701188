// The example programs of ngtcp2: QUIC, HTTP/3 and TLS of which nothing is ours.

#pragma once

#include "async/child.h"
#include "ip/socket_address.h"
#include "tls/test_server.h"

namespace http3_testing {

// Serves the folder of the authority with its certificate "server". The path /N gives N bytes.
struct Ngtcp2Server {
  static async::Task<Ngtcp2Server> start(const tls::TestAuthority* authority,
                                         std::vector<std::string> options = {});

  async::Child child;
  ip::SocketAddress address;
};

// Fetches the path into the folder of the authority, under its last component. False if the
// program failed.
async::Task<bool> ngtcp2_fetch(const tls::TestAuthority* authority, ip::SocketAddress server,
                               std::string path, std::vector<std::string> options = {});

}  // namespace http3_testing
