// For tests: the server's end of a connection, worked by hand and free to break every rule.

#pragma once

#include <string>
#include <vector>

#include "async/spawn.h"
#include "http2/connection.h"
#include "http2/frame.h"

namespace http2 {

// Meant for the test clock: a second passes only when the client has nothing left to do.
class TestServer {
 public:
  explicit TestServer(const Config& config = {});

  // Exchanges the settings, and forgets what the client has sent so far.
  async::Task<> greet(Settings settings = {});
  async::Task<> send(std::string bytes);
  // Returns what the client has sent since the last call, frame by frame:
  // "HEADERS 1 :method=GET ... END", "DATA 1 500", "RESET 1 CANCEL", "WINDOW 0 1000", "closed".
  async::Task<std::vector<std::string>> frames();

  // Starts a request. Its outcome is "200 body", or the failure.
  async::TaskHandle<std::string> fetch(http::Request request);

  std::unique_ptr<async::ByteStream> stream;
  std::optional<Connection> client;

 private:
  struct Received;
  std::shared_ptr<Received> received_;
};

}  // namespace http2
