/*
 * Obtains a relayed address from a TURN server and passes datagrams through it over one UDP
 * socket. request() repeats a request with new credentials when it is refused, and exchange()
 * below it repeats the same bytes when no answer comes. The nonce, realm and key from a refusal
 * stay for later requests and for release(). What try_send() and release() send goes out once,
 * with no answer awaited. All that is received lands in one buffer, so a message or datagram holds
 * only until the next receive.
 */
#include "turn/allocation.h"

#include "async/time.h"
#include "error/io_error.h"
#include "error/try.h"
#include "platform/random.h"

namespace turn {

namespace {

using namespace std::chrono_literals;

// RFC 8489, section 6.2.1: from half a second on, each twice as long. Then it is given up.
constexpr async::Duration waits[] = {500ms, 1s, 2s, 4s};

constexpr unsigned unauthorized = 401;  // and here are the realm and a nonce
constexpr unsigned stale_nonce = 438;   // and here is a new one

// Written high byte first, this gives the bytes 17, 0, 0, 0.
constexpr std::uint32_t udp = 17u << 24;  // the protocol's number and three unused bytes

TransactionId new_transaction() {
  TransactionId id;
  platform::fill_random(id);
  return id;
}

}  // namespace

async::Task<error::Result<Allocation>> Allocation::create(ip::SocketAddress server,
                                                          Credentials credentials) {
  auto socket = CO_TRY(async::UdpSocket::open(server.address), "failed to open a socket");
  // A connected UDP socket takes datagrams from this address only, and sending needs no address.
  CO_TRY(socket.connect(server), "no way to the TURN server");
  Allocation made(std::move(socket), std::move(credentials));
  const Message answer =
      CO_TRY(co_await made.request(MessageType::allocate, [](MessageWriter& message) {
        message.add(Attribute::requested_transport, udp);
      }));
  // Copied out as a value, since `answer` only points into the buffer of `made`.
  auto relayed = answer.find_address(Attribute::xor_relayed_address);
  if (!relayed) co_return std::unexpected("the TURN server has named no address");
  made.relayed_address_ = *relayed;
  co_return made;
}

async::Task<error::Result<>> Allocation::permit(ip::Address peer) {
  // No port is given, as a permission covers the address alone.
  CO_TRY(co_await request(MessageType::create_permission, [peer](MessageWriter& message) {
    message.add(Attribute::xor_peer_address, ip::SocketAddress{peer});
  }));
  co_return {};
}

void Allocation::try_send(const ip::SocketAddress& peer, Bytes datagram) {
  MessageWriter message(MessageType::send_indication, new_transaction());
  message.add(Attribute::xor_peer_address, peer).add(Attribute::data, datagram);
  std::ignore = socket_.try_send(message.bytes());
}

async::Task<error::Result<Bytes>> Allocation::receive() {
  while (true) {
    // Drops whatever is not a data indication, such as a late second answer to a repeated request.
    // permit() reads into the same buffer, so it too overwrites the datagram returned here.
    const std::size_t size = CO_TRY(co_await socket_.receive(buffer_));
    auto message = Message::read(Bytes(buffer_).first(size));
    if (!message || MessageType{message->type()} != MessageType::data_indication) continue;
    if (auto datagram = message->find(Attribute::data)) co_return *datagram;
  }
}

void Allocation::release() {
  // A refresh with a lifetime of zero ends the allocation.
  MessageWriter message(MessageType::refresh, new_transaction());
  message.add(Attribute::lifetime, std::uint32_t{0});
  sign(message);
  std::ignore = socket_.try_send(message.bytes());
}

async::Task<error::Result<Message>> Allocation::request(MessageType type, Fill fill) {
  // The first request has no credentials: what they are signed with comes in its refusal. A nonce
  // may have become stale since.
  for (int attempt = 0; attempt < 3; ++attempt) {
    const TransactionId id = new_transaction();
    // Noted before nonce_ changes below: it tells whether this very attempt carried credentials.
    const bool is_signed = !nonce_.empty();
    MessageWriter message(type, id);
    fill(message);
    if (is_signed) sign(message);
    const Message answer = CO_TRY(co_await exchange(message.bytes(), type, id));
    if (!answer.is_error()) {
      if (answer.is_signed_with(key_)) co_return answer;
      co_return std::unexpected("the answer is not the TURN server's");
    }
    // A 401 is worth another attempt only if this one was unsigned; after a signed one the
    // credentials themselves are refused. A 438 just needs the new nonce. The longest good course
    // is 401, then 438, then success, which takes all three attempts.
    const unsigned code = answer.error_code().value_or(0);
    auto nonce = answer.find_text(Attribute::nonce);
    if (!nonce || (code != stale_nonce && (code != unauthorized || is_signed))) {
      co_return std::unexpected("the TURN server has refused: " + std::to_string(code));
    }
    // The nonce still points into buffer_, so it is copied before the next exchange. The key
    // depends on the realm and is made after it; a refusal without a realm keeps the former one.
    nonce_ = *nonce;
    if (auto realm = answer.find_text(Attribute::realm)) realm_ = *realm;
    key_ = long_term_key(credentials_.username, realm_, credentials_.password.reveal());
  }
  co_return std::unexpected("the TURN server takes no nonce of its own");
}

async::Task<error::Result<Message>> Allocation::exchange(std::vector<std::uint8_t> message,
                                                         MessageType type, TransactionId id) {
  // Sends at 0, 0.5, 1.5 and 3.5 seconds and gives up at 7.5. The id stays the same, so an answer
  // to any of the copies will do.
  for (async::Duration wait : waits) {
    CO_TRY(co_await socket_.send(message));
    // Fixed once per sending, so that unrelated datagrams cannot prolong the wait.
    const async::Instant end = async::after(wait);
    while (auto received = co_await async::timeout_at(end, socket_.receive(buffer_))) {
      const std::size_t size = CO_TRY(*received);
      auto answer = Message::read(Bytes(buffer_).first(size));
      if (answer && answer->answers(type, id)) co_return *answer;
    }
  }
  co_return std::unexpected("the TURN server does not answer");
}

void Allocation::sign(MessageWriter& message) const {
  message.add(Attribute::username, credentials_.username)
      .add(Attribute::realm, realm_)
      .add(Attribute::nonce, nonce_)
      .sign(key_);
}

}  // namespace turn
