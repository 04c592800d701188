// For tests: a protocol whose edge does as it is told, on the clock that jumps. Its sockets are
// real, on loopback, and send nothing. Port n of 127.0.0.4 and 127.0.0.6 stands for both addresses
// of endpoint n, and is written "v4:n" and "v6:n".

#pragma once

#include <map>

#include "async/oneshot.h"
#include "vayl_edge/connector.h"

namespace vayl_edge {

class FakeDialer final : public edge_dialer::Dialer {
 public:
  using Refusal = tunnel_protocol::ConnectionEstablishmentError;
  template <class T = void>
  using Result = tunnel_protocol::Result<T>;
  using Protocol = vayl_stats::TunnelConnectionProtocol;

  struct Answer {
    std::chrono::milliseconds after{};
    std::optional<Refusal::Kind> refusal = {};
  };

  explicit FakeDialer(Protocol protocol = Protocol::Http3) : protocol_(protocol) {}

  static ConnectorInputs inputs(std::uint16_t endpoints) {
    ConnectorInputs inputs;
    inputs.parameters.registration = std::make_shared<edge_dialer::EdgeTunnelRegistration>();
    for (std::uint16_t port = 1; port <= endpoints; ++port)
      inputs.endpoints.push_back({{{127, 0, 0, 4}, port}, {{127, 0, 0, 6}, port}});
    return inputs;
  }

  // ---- What it does. Who has no answer times out after two seconds. ----

  std::map<std::string, Answer> answers;  // "v4:1", and "v4:1 pq" for post-quantum handshakes
  std::optional<async::Duration> stagger;
  std::optional<Refusal::Kind> refuses_upgrade;
  std::string metal = "1f1";
  std::string known_key;  // of the client; the edge refuses all others

  // ---- What it has seen ----

  mutable std::vector<std::string> handshakes;  // "v4:1 at 250", in milliseconds
  mutable std::optional<async::OneshotSender<Result<>>> last_driver;  // ends it

  std::string_view name() const override { return "fake"; }
  Protocol protocol() const override { return protocol_; }
  edge_dialer::SocketType socket_type() const override { return edge_dialer::SocketType::Udp; }
  Result<> validate_registration(const edge_dialer::EdgeTunnelRegistration&) const override {
    return {};
  }
  std::optional<async::Duration> port_racing(bool) const override { return stagger; }

  async::Task<Reached> perform_happy_eyeballs_race(edge_dialer::EdgeSocket,
                                                   edge_dialer::Attempt attempt) const override {
    std::string who = "v" + std::to_string(attempt.peer.address.bytes()[3]) + ":" +
                      std::to_string(attempt.peer.port);
    if (attempt.settings.post_quantum.use_post_quantum_for_connection) who += " pq";
    handshakes.push_back(who + " at " +
                         std::to_string((async::now() - start_).count() / 1'000'000));

    Answer answer{std::chrono::seconds(2), Refusal::TimedOut};
    if (answers.contains(who)) answer = answers.at(who);
    co_await async::sleep(answer.after);
    if (attempt.registration->client_public_key.to_text() != known_key)
      co_return std::unexpected(Refusal{Refusal::Connect});
    if (answer.refusal) co_return std::unexpected(Refusal{*answer.refusal});
    co_return std::make_unique<Edge>(*this);
  }

 private:
  struct Tunnel : tunnel_protocol::TunnelProtocol {
    explicit Tunnel(std::string metal) : metal(std::move(metal)) {}
    bool has_room() override { return true; }
    Result<Encapsulated> encapsulate(std::span<const std::uint8_t>) override { return {}; }
    async::Task<Result<>> flush() override { co_return {}; }
    async::Task<tunnel_protocol::TunnelConnectionError> receive(
        tunnel_protocol::PacketSink*) override {
      co_return {tunnel_protocol::TunnelConnectionError::SocketRecv};
    }
    std::string_view name() const override { return "fake"; }
    Result<ip::SocketAddress> local_address() override { return {}; }
    std::optional<edge::MetalInfo> metal_info() const override { return {{"sjc", metal}}; }
    async::Task<Result<vayl_stats::TunnelConnectionStats>> stats() override { co_return {}; }
    std::string metal;
  };

  struct Edge : edge_dialer::ReachedEdge {
    explicit Edge(const FakeDialer& dialer) : dialer(dialer) {}
    async::Task<tunnel_protocol::EstablishmentResult<>> upgrade() override {
      if (dialer.refuses_upgrade) co_return std::unexpected(Refusal{*dialer.refuses_upgrade});
      co_return {};
    }
    async::Task<Result<edge_dialer::FinishedConnection>> finish(
        std::shared_ptr<async::Notify>) override {
      auto [sender, end] = async::oneshot<Result<>>();
      dialer.last_driver = std::move(sender);
      co_return {
          {std::make_unique<Tunnel>(dialer.metal), async::spawn("driver", drive(std::move(end)))}};
    }
    static async::Task<Result<>> drive(async::OneshotReceiver<Result<>> end) {
      co_return (co_await end.receive()).value_or(Result<>());
    }
    const FakeDialer& dialer;
  };

  Protocol protocol_;
  async::Instant start_ = async::now();
};

}  // namespace vayl_edge
