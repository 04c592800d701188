// For tests: a client and a server on a simulated network, with a simulated clock.
//
//   TestLink link;
//   link.conditions.loss = 0.1;
//   ASSERT_TRUE(link.handshake());
//   link.client().stream_send(0, request, true);
//   ASSERT_TRUE(link.run_until([&] { return link.server().stream_readable(0); }));

#pragma once

#include <functional>
#include <map>
#include <optional>
#include <random>
#include <vector>

#include "corvel/connection.h"
#include "corvel_wire/frame.h"

namespace corvel {

// With generous limits, datagrams and the protocol "h3". A server has a certificate for
// "server.example" that nobody has signed.
Config test_config(bool is_server, std::uint32_t version = protocol_version);

// The same in both directions. The first three are probabilities.
struct LinkConditions {
  double loss = 0;
  double duplication = 0;
  double corruption = 0;
  Duration delay = std::chrono::milliseconds(10);
  Duration jitter{};  // lets datagrams overtake each other
  std::size_t mtu = 1452;
  std::uint64_t bits_per_second = 0;  // 0 is no limit
  Duration max_queueing = std::chrono::milliseconds(20);
};

class TestLink {
 public:
  using Datagram = std::vector<std::uint8_t>;

  // `seed` decides what the network does and which packet numbers are left out, so a run repeats.
  explicit TestLink(const Config& client = test_config(false), Config server = test_config(true),
                    std::uint32_t seed = 1);

  Connection& client() { return client_; }
  // The server is made for the first Initial packet that it can read.
  bool has_server() const { return server_.has_value(); }
  Connection& server() { return server_.value(); }
  Instant now() const { return now_; }

  // Calls `step` after each event, as an application would be, until it says true. False when
  // `limit` has passed, or nothing more can happen.
  bool run_until(const std::function<bool()>& step, Duration limit = std::chrono::seconds(60));
  void run_for(Duration duration);
  // Until both ends are established and have nothing more to say.
  bool handshake();

  // One round trip of a millisecond beside the network: nothing is copied, lost or allocated.
  void exchange();

  // Hands the other end a 1-RTT packet of `from` with any content, at once.
  Result<> inject(Connection& from, Bytes payload);
  Result<> inject(Connection& from, const std::vector<corvel_wire::Frame>& frames);
  // The same for a datagram as it is.
  Result<> deliver(bool to_server, WritableBytes datagram);

  LinkConditions conditions;
  // Sees each datagram that is sent, and drops it by saying false.
  std::function<bool(bool to_server, Datagram& datagram)> filter;
  bool requires_retry = false;
  // The client's address as the server sees it. Only datagrams to this one reach the client.
  ip::SocketAddress mapped_address = client_address;

  static constexpr ip::SocketAddress client_address{{192, 0, 2, 1}, 50000};
  static constexpr ip::SocketAddress server_address{{192, 0, 2, 2}, 443};

 private:
  struct Travelling {
    bool to_server;
    ip::SocketAddress client_side;
    Datagram bytes;
  };

  WritableBytes segment(const Outgoing& batch, std::size_t index);
  Instant wake_time(const Connection& connection) const;
  void make_predictable(Connection& connection);
  void flush(Connection& from);
  void transmit(Travelling datagram, Instant at);
  void arrive(Travelling datagram);
  void admit(Travelling datagram);
  bool happens(double probability);

  Config server_config_;
  Connection client_;
  std::optional<Connection> server_;
  Instant now_{std::chrono::hours(1)};
  std::mt19937 random_;
  std::multimap<Instant, Travelling> under_way_;
  std::array<Instant, 2> busy_until_{};  // by direction
  Datagram buffer_;
};

}  // namespace corvel
