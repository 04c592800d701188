#pragma once

#include <map>

#include "corvel_h3/connection.h"
#include "http3_testing/test_server.h"

namespace http3_testing {

// One connection of a TestServer, with the requests on it.
class ServedConnection final : corvel::DatagramReceiver {
 public:
  ServedConnection(corvel::Connection connection, TestServer::Seen& seen);

  // Reads and writes all that can be.
  void serve();

  corvel::Connection quic;

 private:
  struct Reply {
    std::optional<corvel_h3::Headers> head = corvel_h3::Headers{{":status", "200"}};  // unsent
    std::string unsent;
    std::size_t offset = 0;  // in the pattern
    std::size_t size = 0;
    corvel_h3::Headers trailers;
    bool echoes = false;
    bool resets = false;
    bool complete = false;  // nothing comes after `unsent` and the pattern
  };

  void note_transport();
  void on_event(const corvel_h3::Event& event);
  void on_request(std::uint64_t id, const corvel_h3::Headers& headers);
  corvel_h3::Result<> send(std::uint64_t id, Reply& reply);
  void on_datagram(corvel::WritableBytes payload) override {
    std::ignore = quic.dgram_send(payload);
  }

  TestServer::Seen& seen_;
  std::optional<corvel_h3::Connection> h3_;
  std::map<std::uint64_t, Reply> replies_;
  std::uint64_t key_updates_ = 0;
  bool close_noted_ = false;
};

}  // namespace http3_testing
