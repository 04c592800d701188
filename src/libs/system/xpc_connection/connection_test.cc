/*
 * Plays both ends of the connections in one process, which each test signs first so that it meets
 * `us`. The tests follow replies, closing, reconnection, refusal and malformed input through the
 * events and receivers that a user of Connection sees.
 */
#include "xpc_connection/connection.h"

#include <unistd.h>

#include <filesystem>

#include "async/testing.h"
#include "platform/temporary_root.h"
#include "xpc/mach_service.h"

namespace xpc_connection {
namespace {

const platform::CodeRequirement us{.identifier = "test", .team = "TEAM"};
const platform::CodeRequirement somebody_else{.identifier = "other", .team = "TEAM"};

// Signs this process, which is both ends of the connections.
struct SignedProcess {
  SignedProcess() {
    EXPECT_TRUE(platform::sign_file(std::filesystem::canonical("/proc/self/exe"), "test", "TEAM"));
  }
  // A member, so it exists before the constructor's body signs the file.
  platform::TemporaryRoot root;
};

xpc::Dictionary saying(std::int64_t number) {
  xpc::Dictionary message;
  message.set("number", number);
  return message;
}

template <class T>
async::Task<bool> next_is(Connection* connection) {
  auto event = co_await connection->next_event();
  co_return event&& std::holds_alternative<T>(*event);
}

ASYNC_TEST_ON_THREADS(Connection, PairsRepliesWithRequestsAndSendsAllBeforeItCloses) {
  SignedProcess process;
  auto listener = Listener::start("service", us);
  auto client = Connection::to_service("service", us);
  auto first = client.request(saying(1));
  auto second = client.request(saying(2));
  auto unanswered = client.request(saying(3));

  auto server = co_await listener->accept();
  auto one = std::get<Message>(*co_await server->next_event());
  auto two = std::get<Message>(*co_await server->next_event());
  // Answered in reverse, so the replies can only be matched by their ids.
  two.reply->send(two.content);
  one.reply->send(one.content);
  server->send(saying(4));
  server->close();

  EXPECT_EQ(co_await first.receive(), saying(1));
  EXPECT_EQ(co_await second.receive(), saying(2));
  EXPECT_FALSE(co_await unanswered.receive());
  auto told = std::get<Message>(*co_await client.next_event());
  EXPECT_EQ(told.content, saying(4));
  EXPECT_FALSE(told.reply);
  // The client was opened by name, so losing a peer that was admitted is Interrupted and not yet
  // the end.
  EXPECT_TRUE(co_await next_is<Interrupted>(&client));
}

ASYNC_TEST_ON_THREADS(Connection, FindsAServiceAgainUntilThereIsNone) {
  SignedProcess process;
  auto client = Connection::to_service("service", us);
  for (int launch : {1, 2}) {
    {
      auto listener = Listener::start("service", us);
      client.send(saying(launch));
      auto server = co_await listener->accept();
      EXPECT_EQ(std::get<Message>(*co_await server->next_event()).content, saying(launch));
      EXPECT_EQ(Listener::start("service", us).error(), std::errc::address_in_use);
    }
    EXPECT_TRUE(co_await next_is<Interrupted>(&client));
  }
  // No listener is left, so connecting fails: the request goes unanswered and the client ends for
  // good.
  auto reply = client.request(saying(3));
  EXPECT_FALSE(co_await reply.receive());
  EXPECT_TRUE(co_await next_is<Invalidated>(&client));
}

ASYNC_TEST_ON_THREADS(Connection, EachEndRefusesAnotherSignature) {
  SignedProcess process;
  for (bool listener_refuses : {true, false}) {
    auto listener = Listener::start("service", listener_refuses ? somebody_else : us);
    auto client = Connection::to_service("service", listener_refuses ? us : somebody_else);
    auto reply = client.request(saying(1));
    auto server = co_await listener->accept();
    // The server ends in both rounds: first because it refuses the client, then because the client
    // refuses it and hangs up.
    EXPECT_TRUE(co_await next_is<Invalidated>(&*server));
    EXPECT_FALSE(co_await reply.receive());
  }
}

ASYNC_TEST_ON_THREADS(Connection, EndsAtWhatIsNoFrame) {
  SignedProcess process;
  auto listener = Listener::start("service", us);
  // The first is a length that is turned down, the second a length of 2 with the body "no", which
  // does not decode. The size 6 is given because a view made from the bare literal would stop at
  // its first zero byte, after one byte. The socket stays open for the whole round, so it is not
  // the end of the stream that ends the server.
  for (std::string_view garbage : {std::string_view("\xff\xff\xff\xff"), {"\2\0\0\0no", 6}}) {
    auto socket = xpc::connect_to("service");
    EXPECT_EQ(::write(socket->get(), garbage.data(), garbage.size()), std::ssize(garbage));
    auto server = co_await listener->accept();
    EXPECT_TRUE(co_await next_is<Invalidated>(&*server));
  }
}

}  // namespace
}  // namespace xpc_connection
