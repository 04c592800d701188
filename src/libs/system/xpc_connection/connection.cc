/*
 * Gives each connection one task that owns the socket, the request ids and the requests still
 * without an answer. Connection and Reply reach that task through the outbox, and a second queue
 * carries its events back. For an accepted socket the task holds a single conversation; for a
 * service name it connects once something is queued, and starts over after a peer is lost. A
 * conversation begins with the signature check, then reads and writes side by side until one of
 * the two ends.
 */
#include "xpc_connection/connection.h"

#include <map>

#include "async/blocking.h"
#include "async/select.h"
#include "async/unix_socket.h"
#include "error/try.h"
#include "platform/peer.h"
#include "xpc/mach_service.h"

namespace xpc_connection {

using async::Task;
using detail::Outgoing;
using Kind = xpc::Frame::Kind;

// The task behind a connection. It alone touches the socket.
class Connection::Driver {
 public:
  static Task<> run(Driver self, Peer peer) {
    if (auto* accepted = std::get_if<platform::Descriptor>(&peer)) {
      co_await self.converse(std::move(*accepted));
    } else {
      co_await self.follow(std::get<std::string>(std::move(peer)));
    }
    self.events.send(Invalidated{});
  }

  platform::CodeRequirement requirement;
  detail::Outbox outbox;
  async::Receiver<std::optional<Outgoing>> queued;
  async::UnboundedSender<Event> events;

  std::optional<Outgoing> next = {};  // taken from the queue, and not yet written
  bool is_closed = false;
  std::uint64_t last_id = 0;
  std::map<std::uint64_t, async::OneshotSender<xpc::Dictionary>> unanswered = {};

 private:
  Task<> follow(std::string service) {
    // Connecting waits for a first message, which stays in `next` for write_all() to send. A close
    // that comes first ends the loop without a connection.
    while (co_await take_next()) {
      auto socket = xpc::connect_to(service);
      if (!socket) break;
      bool was_admitted = co_await converse(std::move(*socket));
      if (!was_admitted || is_closed) break;
      // Messages for the process that has gone must not reach its successor.
      while (auto stale = queued.try_receive()) is_closed |= !stale->has_value();
      // Still set if the conversation ended before write_all() took the message that this loop had
      // waited for.
      next.reset();
      // Sent before the clearing below, which leaves the askers without an answer, so that the
      // event is queued by then.
      events.send(Interrupted{});
      unanswered.clear();
    }
  }

  // False when the peer is refused.
  Task<bool> converse(platform::Descriptor socket) {
    auto peer = platform::peer_credentials(socket.get());
    if (!peer) co_return false;
    auto check = [process = peer->process, required = requirement] {
      return platform::check_process(process, required).has_value();
    };
    if (!co_await async::blocking(std::move(check))) co_return false;

    async::UnixStream stream{async::Descriptor(std::move(socket))};
    // Ends with the first to finish: the reader at the end of the stream or at a bad frame, the
    // writer at a close.
    co_await async::select(async::on(read_all(&stream), [] {}),
                           async::on(write_all(&stream), [] {}));
    co_return true;
  }

  // False once the connection is to be closed.
  Task<bool> take_next() {
    // A message that is already there is kept: follow() takes the first one and connects, and
    // write_all() then gets that same one.
    if (!next && !is_closed) next = *co_await queued.receive();
    is_closed = !next;
    co_return !is_closed;
  }

  Task<> write_all(async::UnixStream* stream) {
    while (co_await take_next()) {
      Outgoing outgoing = *std::exchange(next, std::nullopt);
      if (outgoing.reply) {
        std::erase_if(unanswered, [](const auto& entry) { return entry.second.is_closed(); });
        // Numbered here and not in request(), so that one task does the counting; the first id is
        // 1. The entry is made before the write, as the answer may be read while write_all() is
        // suspended.
        outgoing.frame.id = ++last_id;
        unanswered.emplace(last_id, std::move(*outgoing.reply));
      }
      xpc::Data bytes = xpc::encode(outgoing.frame);
      // A peer that has gone is noticed by the reader, once that has its last words.
      std::ignore = co_await stream->write_all(bytes);
    }
  }

  Task<> read_all(async::UnixStream* stream) {
    std::array<std::uint8_t, xpc::frame_length_size> length{};
    while (co_await stream->read_exact(length)) {
      auto size = xpc::body_size(length);
      if (!size) break;
      xpc::Data body(*size);
      if (!co_await stream->read_exact(body)) break;
      auto frame = xpc::decode_body(body);
      if (!frame) break;
      deliver(std::move(*frame));
    }
  }

  void deliver(xpc::Frame frame) {
    if (frame.kind == Kind::reply) {
      // Extracting removes the entry, so a second reply with the same id, or one with an unknown
      // id, is dropped.
      if (auto asker = unanswered.extract(frame.id)) asker.mapped().send(std::move(frame.content));
      return;
    }
    Message message{.content = std::move(frame.content), .reply = {}};
    if (frame.kind == Kind::request) message.reply.emplace(outbox, frame.id);
    events.send(std::move(message));
  }
};

void Reply::send(xpc::Dictionary answer) const {
  outbox_.send(Outgoing{.frame = {Kind::reply, id_, std::move(answer)}});
}

Connection Connection::open(Peer peer, platform::CodeRequirement requirement) {
  auto [outbox, queued] = async::unbounded_channel<std::optional<Outgoing>>();
  auto events = async::unbounded_channel<Event>();
  Driver driver{std::move(requirement), outbox, std::move(queued), std::move(events.sender)};
  return {std::move(outbox), std::move(events.receiver),
          async::spawn("XPC connection", Driver::run(std::move(driver), std::move(peer)))};
}

Connection Connection::to_service(std::string service, platform::CodeRequirement requirement) {
  return open(std::move(service), std::move(requirement));
}

void Connection::send(xpc::Dictionary message) const {
  outbox_.send(Outgoing{.frame = {Kind::message, 0, std::move(message)}});
}

// The 0 is replaced in write_all(). The sender travels with the frame, so a request discarded
// unsent takes its sender with it.
async::OneshotReceiver<xpc::Dictionary> Connection::request(xpc::Dictionary message) const {
  auto [sender, receiver] = async::oneshot<xpc::Dictionary>();
  outbox_.send(Outgoing{{Kind::request, 0, std::move(message)}, std::move(sender)});
  return std::move(receiver);
}

platform::Result<Listener> Listener::start(const std::string& service,
                                           platform::CodeRequirement requirement) {
  return Listener(async::Descriptor(TRY(xpc::listen_as(service))), std::move(requirement));
}

// The signature is left to the new connection's task, so a refused peer still gives a Connection,
// whose first event is Invalidated. The listener must stay in place until this completes, because
// the task uses `this`.
Task<platform::Result<Connection>> Listener::accept() {
  auto accept_now = [this] { return xpc::accept_peer(socket_.get()); };
  auto peer = CO_TRY(co_await socket_.io(async::Direction::read, accept_now));
  co_return Connection::open(std::move(peer), requirement_);
}

}  // namespace xpc_connection
