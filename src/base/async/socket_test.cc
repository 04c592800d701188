/*
 * Lets clients and servers in one process talk over loopback, Unix and UDP sockets, and looks up
 * hosts. The servers race each accept or receive against a timer of 1us, so waits are dropped and
 * begun again all the time. The clients notice if that costs anything: each compares what comes
 * back with what it sent or expects next.
 */
#include "async/join.h"
#include "async/lookup.h"
#include "async/select.h"
#include "async/tcp.h"
#include "async/testing.h"
#include "async/udp.h"
#include "async/unix_socket.h"

namespace async {
namespace {

using namespace std::chrono_literals;

// Names no port, so the tests ask local_address() where a socket was bound.
constexpr ip::SocketAddress any_port{ip::Address(127, 0, 0, 1)};

// A view of the number itself: reading into it changes the number, which has to outlive the
// operation. Both ends share a process, so byte order does not matter.
std::span<std::uint8_t> bytes_of(int& number) {
  return {reinterpret_cast<std::uint8_t*>(&number), sizeof(number)};
}

Task<> echo(TcpStream stream) {
  std::uint8_t buffer[100];
  // An error counts as 0 bytes, just like the end of the stream, and ends the echo.
  while (auto size = (co_await stream.read(buffer)).value_or(0)) {
    EXPECT_TRUE(co_await stream.write_all(std::span(buffer, size)));
  }
}

// Several of these take connections from one listener, and lose most races for them.
Task<> serve(TcpListener* listener) {
  std::vector<TaskHandle<>> connections;
  for (;;) {
    // An accept that loses to the timer leaves its connection in the queue for any of the servers.
    // The winner gets a task of its own, so that this loop is back at the listener at once.
    co_await select(on(sleep(1us), [] {}), on(listener->accept(), [&](auto accepted) {
                      connections.push_back(spawn("echo", echo(*std::move(accepted))));
                    }));
  }
}

// Sends first and shuts down, then reads everything back.
Task<bool> client(ip::SocketAddress server, int number) {
  auto stream = co_await TcpStream::connect(server);
  if (!stream) co_return false;
  // The letter depends on the client, 27 giving 'b' for example, so bytes that strayed from a
  // neighbour's connection would mostly show.
  std::string text(20'000, static_cast<char>('a' + number % 26));
  auto send = [](TcpStream* to, std::string all) static -> Task<> {
    EXPECT_TRUE(co_await to->write_all(all));
    EXPECT_TRUE(co_await to->shutdown());
  };
  // Both run together because the echo writes back before it reads on: if nobody read here, the
  // buffers could fill until both ends waited to write. The shutdown ends the echo's loop, which
  // closes the connection and so ends the read.
  auto [sent, received] = co_await join(send(&*stream, text), stream->read_to_end(text.size()));
  co_return received == text;
}

ASYNC_TEST_ON_THREADS(Tcp, ServesManyConnectionsAndDropsNone) {
  auto listener = TcpListener::bind(any_port);
  CO_ASSERT(listener);
  auto address = *local_address(listener->descriptor());
  std::vector<TaskHandle<>> servers(4);
  for (auto& server : servers) server = spawn("server", serve(&*listener));

  std::vector<TaskHandle<bool>> clients(400);
  int number = 0;
  for (auto& each : clients) each = spawn("client", client(address, number++));
  for (auto& each : clients) EXPECT_TRUE(*co_await each.wait());
}

ASYNC_TEST(Tcp, ConnectsFromAnAddressOrTellsWhyNot) {
  auto listener = TcpListener::bind(any_port);
  CO_ASSERT(listener);
  auto address = *local_address(listener->descriptor());

  auto socket = TcpSocket::open(address.address);
  ip::SocketAddress from{ip::Address(127, 0, 0, 9)};
  CO_ASSERT(socket && socket->bind(from));
  auto [connected, accepted] =
      co_await join(std::move(*socket).connect(address), listener->accept());
  CO_ASSERT(connected && accepted);
  EXPECT_EQ(connected->peer(), address);
  // Only the address was chosen by the test; the port is compared in the next line, with what the
  // system gave.
  EXPECT_EQ(accepted->peer().address, from.address);
  EXPECT_EQ(accepted->peer(), *local_address(connected->descriptor()));

  // The new listener is bound before the assignment drops the old one, so it cannot get the same
  // port, and nobody listens at the old address any more.
  listener = TcpListener::bind(any_port);  // the first one is gone
  EXPECT_EQ((co_await TcpStream::connect(address)).error(), std::errc::connection_refused);
}

ASYNC_TEST(UnixSocket, WaitsForRoomAndListensAtAPath) {
  std::string path = testing::TempDir() + "unix_socket_test." + std::to_string(::getpid());
  {
    auto listener = UnixListener::bind(path, 0);
    CO_ASSERT(listener);
    EXPECT_EQ(UnixListener::bind(path).error(), std::errc::address_in_use);
    // With a queue for one, the second client has to wait for the first to be accepted.
    auto first = co_await UnixStream::connect(path);
    // Accepts only after 1s, and passes over the first client, so that the stream it returns is
    // the other end of the second.
    auto accept = [](UnixListener* from) static -> Task<platform::Result<UnixStream>> {
      co_await sleep(1s);
      std::ignore = co_await from->accept();
      co_return co_await from->accept();
    };
    auto [second, accepted] = co_await join(UnixStream::connect(path), accept(&*listener));
    CO_ASSERT(second && accepted);
    int number = 5;
    EXPECT_TRUE(co_await second->write_all(bytes_of(number)));
    EXPECT_TRUE(co_await accepted->read_exact(bytes_of(number)));
  }
  // The listener is gone but its file remains, which is refused; once the file is unlinked, the
  // path is not found at all.
  EXPECT_EQ((co_await UnixStream::connect(path)).error(), std::errc::connection_refused);
  ::unlink(path.c_str());
  EXPECT_EQ((co_await UnixStream::connect(path)).error(), std::errc::no_such_file_or_directory);
}

// Answers each number with the next, and loses most races for them.
Task<> count_on(UdpSocket socket) {
  int number = 0;
  for (;;) {
    // Empty again in each round, so a round that the timer won is told from one with a datagram.
    // The receive writes straight into the number, which a lost round leaves alone.
    std::optional<UdpSocket::Received> received;
    co_await select(on(sleep(1us), [] {}), on(socket.receive_from(bytes_of(number)),
                                              [&](auto datagram) { received = *datagram; }));
    if (!received) continue;
    ++number;
    EXPECT_TRUE(co_await socket.send_to(bytes_of(number), received->sender));
  }
}

ASYNC_TEST_ON_THREADS(Udp, LosesNoDatagram) {
  auto server = UdpSocket::open(any_port.address);
  auto peer = UdpSocket::open(any_port.address);
  CO_ASSERT(server && server->bind(any_port) && peer);
  // A connected UDP socket sends without naming a receiver and takes datagrams from that peer
  // only.
  CO_ASSERT(peer->connect(*local_address(server->descriptor())));
  auto serving = spawn("server", count_on(*std::move(server)));

  int number = 0;
  for (int next = 1; next <= 3000; ++next) {
    // Each answer is the next question: 0 brings 1, 1 brings 2. A lost datagram would run into the
    // 10s limit, and a repeated one would leave the number behind the count.
    EXPECT_TRUE(co_await peer->send(bytes_of(number)));
    auto answer = co_await timeout(10s, peer->receive(bytes_of(number)));
    CO_ASSERT(answer && *answer == sizeof(number) && number == next);
  }
  // Every answer has been read, so one more in the queue would be a duplicate.
  EXPECT_EQ(peer->try_receive(bytes_of(number)).error(), std::errc::operation_would_block);
}

ASYNC_TEST(Lookup, FindsAddressesOfHosts) {
  auto v6 = co_await lookup_host("::1", 53);
  CO_ASSERT(v6);
  EXPECT_EQ(*v6, std::vector{*ip::SocketAddress::from_text("[::1]:53")});
  auto local = co_await lookup_host("localhost", 53);
  CO_ASSERT(local);
  EXPECT_TRUE(local->front().address.is_loopback());
  // Longer than the 253 characters that a host name may have.
  EXPECT_FALSE(co_await lookup_host(std::string(300, 'a'), 53));
}

}  // namespace
}  // namespace async
