#pragma once

#include <functional>
#include <string>

#include "async/task.h"
#include "async/udp.h"
#include "error/error.h"
#include "turn/message.h"

namespace turn {

struct Credentials {
  std::string username;
  secret::Text password;
};

// An address on a TURN server that relays UDP for this device (RFC 8656). It lasts for ten minutes,
// and a permission for five: nothing renews them. For one task at a time.
//
//   auto relay = CO_TRY(co_await Allocation::create(server, credentials));
//   CO_TRY(co_await relay.permit(peer.address));
//   relay.try_send(peer, datagram);
class Allocation {
 public:
  // Fails after some seconds without an answer.
  static async::Task<error::Result<Allocation>> create(ip::SocketAddress server,
                                                       Credentials credentials);

  const ip::SocketAddress& relayed_address() const { return relayed_address_; }

  // Lets datagrams of this address through, from any port. Drops datagrams that come meanwhile.
  async::Task<error::Result<>> permit(ip::Address peer);
  // A datagram that the socket cannot take now is lost, as anywhere else on its way.
  void try_send(const ip::SocketAddress& peer, Bytes datagram);
  // Completes with the next datagram of a permitted peer, which stays until this is called again.
  async::Task<error::Result<Bytes>> receive();
  // Gives the address back, if the message arrives.
  void release();

 private:
  using Fill = std::function<void(MessageWriter&)>;

  Allocation(async::UdpSocket socket, Credentials credentials)
      : socket_(std::move(socket)), credentials_(std::move(credentials)) {}

  // The answer once the server accepts the credentials. It lies in `buffer_`.
  async::Task<error::Result<Message>> request(MessageType type, Fill fill);
  async::Task<error::Result<Message>> exchange(std::vector<std::uint8_t> message, MessageType type,
                                               TransactionId id);
  void sign(MessageWriter& message) const;

  async::UdpSocket socket_;
  Credentials credentials_;
  std::string realm_, nonce_;  // the server's, once it has told them
  secret::Bytes key_;
  ip::SocketAddress relayed_address_;
  std::vector<std::uint8_t> buffer_ = std::vector<std::uint8_t>(2048);
};

}  // namespace turn
