/*
 * Plays the device: opens the socket that a protocol needs, takes the dialer through its race,
 * upgrade and finish, and then moves packets as texts. Link joins this to an edge in the same
 * process, with a registration pinned to the edge's key. A failed step of dialing returns its
 * error, which Link::connect() turns into text.
 */
#include "masque_testing/device.h"

#include "error/try.h"
#include "text/bytes.h"

namespace masque_testing {
namespace {

using edge_dialer::SocketType;
using tunnel_protocol::EstablishmentResult;

async::Task<EstablishmentResult<edge_dialer::EdgeSocket>> open_socket(
    SocketType type, edge_dialer::Attempt attempt) {
  edge_dialer::SocketPlan plan{.destination = attempt.peer};
  if (type == SocketType::Tcp)
    co_return CO_TRY(co_await edge_dialer::connect_tcp_socket(plan, std::nullopt)).socket;
  // An attempt with a cached connection prefers the local address which that one used.
  if (attempt.cached) plan.preferred_source = attempt.cached->last_edge_con.local;
  async::UdpSocket socket = CO_TRY(edge_dialer::connect_udp_socket(plan)).socket;
  edge_dialer::set_receive_buffer(socket, attempt.settings.receive_buffer);
  co_return std::move(socket);
}

}  // namespace

edge_dialer::EdgeTunnelRegistration registration_pinned_to(const cert_utils::KeyPair& edge_key) {
  auto keys = registration::RegistrationTunnelKeys().generate_keypair().value();
  return {.id = identifiers::ConsumerRegistrationId(),
          .server_public_key = edge_key.public_key().value().to_text(),
          .client_public_key = keys.public_key,
          .client_secret_key = keys.secret_key};
}

async::Task<EstablishmentResult<edge_dialer::FinishedConnection>> dial(
    const edge_dialer::Dialer* dialer, edge_dialer::Attempt attempt) {
  auto socket = CO_TRY(co_await open_socket(dialer->socket_type(), attempt));
  auto reached = CO_TRY(co_await dialer->perform_happy_eyeballs_race(std::move(socket), attempt));
  CO_TRY(co_await reached->upgrade());
  co_return (co_await reached->finish(std::make_shared<async::Notify>())).value();
}

void Inlet::end_batch() {
  // The spans are borrowed from the protocol until the batch ends, so they are copied into strings
  // now. The exchange leaves an empty list for the next batch.
  for (auto packet : std::exchange(batch_, {}))
    std::ignore = packets_.sender.send(std::string(text::characters_of(packet)));
}

// A packet is handed over only when there is room, and flushing makes room. The last flush sends
// what is still queued.
async::Task<tunnel_protocol::Result<>> send_packets(tunnel_protocol::TunnelProtocol* protocol,
                                                    std::vector<std::string> packets) {
  for (const std::string& packet : packets) {
    while (!protocol->has_room()) CO_TRY(co_await protocol->flush());
    CO_TRY(protocol->encapsulate(text::bytes_of(packet)));
  }
  co_return co_await protocol->flush();
}

// Members are initialised in the order of their declaration: the key before the edge that uses it,
// and the edge before the attempt, which reads the real port from it. The inlet in between already
// has the edge serving.
Link::Link(const edge_dialer::Dialer& protocol)
    : dialer(protocol),
      edge((dialer.socket_type() == SocketType::Udp ? quic_edge : tcp_edge)(
          ip::SocketAddress::from_text("127.0.0.1:0").value(), edge_key)),
      attempt{.peer = edge->address,
              .registration = std::make_shared<edge_dialer::EdgeTunnelRegistration>(
                  registration_pinned_to(edge_key))} {}

async::Task<std::string> Link::connect() {
  auto made = co_await dial(&dialer, attempt);
  if (!made) co_return made.error().to_text();
  connection = *std::move(made);
  co_return "connected";
}

}  // namespace masque_testing
