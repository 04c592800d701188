// Connections to and from a Mach service. Nothing is sent to a peer, or taken from it, before its
// code signature has met the requirement.
//
//   auto connection = Connection::to_service(name, requirement);
//   auto reply = connection.request(question);
//   std::optional<xpc::Dictionary> answer = co_await reply.receive();

#pragma once

#include <memory>
#include <optional>
#include <variant>

#include "async/channel.h"
#include "async/descriptor.h"
#include "async/oneshot.h"
#include "async/spawn.h"
#include "platform/code_signature.h"
#include "xpc/frame.h"

namespace xpc_connection {

namespace detail {
struct Outgoing {
  xpc::Frame frame;
  std::optional<async::OneshotSender<xpc::Dictionary>> reply = {};  // of a request
};
using Outbox = async::UnboundedSender<std::optional<Outgoing>>;  // nothing: close
}  // namespace detail

// The way back for the answer to one request. From any thread; the peer takes the first answer.
class Reply {
 public:
  Reply(detail::Outbox outbox, std::uint64_t id) : outbox_(std::move(outbox)), id_(id) {}
  void send(xpc::Dictionary answer) const;

 private:
  detail::Outbox outbox_;
  std::uint64_t id_;
};

struct Message {
  xpc::Dictionary content;
  std::optional<Reply> reply;  // when the peer waits for one
};
// The service has gone, or has sent what is no message. What is sent next looks for it anew.
struct Interrupted {};
// The last event: there is no such service, the peer was refused, or one that was accepted has
// gone.
struct Invalidated {};
using Event = std::variant<Message, Interrupted, Invalidated>;

// Made in a task. Any thread may send, which never waits; one task takes the events. Dropping it
// closes the connection at once.
class Connection {
 public:
  // Looks for the service when the first thing is sent.
  static Connection to_service(std::string service, platform::CodeRequirement requirement);

  void send(xpc::Dictionary message) const;
  // The receiver gets nothing when the connection breaks before the reply has come.
  async::OneshotReceiver<xpc::Dictionary> request(xpc::Dictionary message) const;
  // Closes after all that was sent so far has left; Invalidated tells when.
  void close() const { outbox_.send(std::nullopt); }

  // Completes with a std::optional<Event>, which is empty after Invalidated.
  auto next_event() { return events_.receive(); }

 private:
  friend class Listener;
  // `peer` is the name of a service, or a socket that was accepted.
  using Peer = std::variant<std::string, platform::Descriptor>;
  class Driver;

  static Connection open(Peer peer, platform::CodeRequirement requirement);
  Connection(detail::Outbox outbox, async::Receiver<Event> events, async::TaskHandle<> driver)
      : outbox_(std::move(outbox)), events_(std::move(events)), driver_(std::move(driver)) {}

  detail::Outbox outbox_;
  async::Receiver<Event> events_;
  async::TaskHandle<> driver_;
};

// The service exists while this lives; connections that it has accepted outlive it.
class Listener {
 public:
  static platform::Result<Listener> start(const std::string& service,
                                          platform::CodeRequirement requirement);

  async::Task<platform::Result<Connection>> accept();

 private:
  Listener(async::Descriptor socket, platform::CodeRequirement requirement)
      : socket_(std::move(socket)), requirement_(std::move(requirement)) {}

  async::Descriptor socket_;
  platform::CodeRequirement requirement_;
};

}  // namespace xpc_connection
