/*
 * Tries the socket helpers on real loopback sockets: options are read back from the kernel with
 * getsockopt, and failures are compared with the system's error codes. The addresses are given
 * without a port, so the system picks a free one and the tests ask for it with local_address.
 */
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <netinet/tcp.h>

#include "async/testing.h"
#include "async/time.h"
#include "sockets/tcp.h"
#include "sockets/udp.h"

namespace sockets {
namespace {

using namespace std::chrono_literals;
using async::TcpStream;

constexpr ip::Address loopback_v4(127, 0, 0, 1);
constexpr ip::Address loopback_v6(0, 0, 0, 0, 0, 0, 0, 1);

int option(async::TcpSocket& socket, int level, int name) {
  // Not a value that the tests expect, so a failed call cannot pass for an option that is off.
  int value = -1;
  socklen_t size = sizeof(value);
  EXPECT_EQ(::getsockopt(socket.descriptor().get(), level, name, &value, &size), 0);
  return value;
}

TEST(TcpSocketBuilder, SetsWhatIsGiven) {
  auto plain = TcpSocketBuilder{.bind_address = {loopback_v6}}.create_and_bind();
  ASSERT_TRUE(plain);
  EXPECT_TRUE(async::local_address(plain->descriptor())->address.is_v6());
  EXPECT_EQ(option(*plain, IPPROTO_TCP, TCP_NODELAY), 0);
  EXPECT_EQ(option(*plain, SOL_SOCKET, SO_KEEPALIVE), 0);

  auto tuned = TcpSocketBuilder{.bind_address = {loopback_v4},
                                .no_delay = true,
                                .reuse_address = true,
                                .keepalive_interval = 7s,
                                .keepalive_retries = 3}
                   .create_and_bind();
  ASSERT_TRUE(tuned);
  EXPECT_EQ(option(*tuned, IPPROTO_TCP, TCP_NODELAY), 1);
  EXPECT_EQ(option(*tuned, SOL_SOCKET, SO_REUSEADDR), 1);
  // Keepalive is on although `keepalive_time` was not given; one of the three values is enough.
  EXPECT_EQ(option(*tuned, SOL_SOCKET, SO_KEEPALIVE), 1);
  EXPECT_EQ(option(*tuned, IPPROTO_TCP, TCP_KEEPINTVL), 7);
  EXPECT_EQ(option(*tuned, IPPROTO_TCP, TCP_KEEPCNT), 3);

  // `tuned` never listens, but being bound is enough to hold the port. The second builder does not
  // ask for reuse, so its bind must fail.
  auto taken = TcpSocketBuilder{.bind_address = *async::local_address(tuned->descriptor())};
  EXPECT_EQ(taken.create_and_bind().error(), std::errc::address_in_use);
}

ASYNC_TEST_ON_THREADS(TcpSocketBuilder, ConnectingEndsInTime) {
  // Nobody takes the connections of this listener, which keeps one and answers no others.
  auto full = async::TcpSocket::open(loopback_v4);
  CO_ASSERT(full && full->bind({loopback_v4}));
  auto listener = std::move(*full).listen(0);
  CO_ASSERT(listener);
  auto address = *async::local_address(listener->descriptor());
  // Takes the only place in the listener's queue. It has to stay open, or the next attempt might
  // be answered.
  auto waiting = co_await TcpStream::connect(address);
  CO_ASSERT(waiting);

  auto socket = TcpSocketBuilder{.bind_address = {loopback_v4}, .connection_timeout = 1900ms}
                    .create_and_bind();
  CO_ASSERT(socket);
  auto start = async::now();
  // The 20 s only keep the test from hanging. The assertion below wants the outer wait to have
  // ended in time and the connection itself to have failed.
  auto connected = co_await async::timeout(20s, std::move(*socket).connect(address));
  CO_ASSERT(connected && !*connected);
  EXPECT_EQ(connected->error(), std::errc::timed_out);
  // The 1900 ms are cut to one whole second, so no more than 1 s can be demanded.
  EXPECT_GE(async::now() - start, 1s);
}

ASYNC_TEST_ON_THREADS(TcpInfo, CountsWhatWasSent) {
  auto listener = async::TcpListener::bind({loopback_v4});
  CO_ASSERT(listener);
  auto stream = co_await TcpStream::connect(*async::local_address(listener->descriptor()));
  CO_ASSERT(stream);
  auto peer = co_await listener->accept();
  CO_ASSERT(peer);
  EXPECT_TRUE(co_await stream->write_all(std::string(1000, 'x')));
  std::array<std::uint8_t, 1000> received;
  // Once the peer has read everything, all 1000 bytes have certainly been sent, and the counters
  // can be compared exactly.
  EXPECT_TRUE(co_await peer->read_exact(received));

  auto info = query_tcp_info(stream->descriptor().get());
  CO_ASSERT(info);
  EXPECT_EQ(info->bytes_sent, 1000u);
  EXPECT_EQ(info->bytes_retransmitted, 0u);
  // The handshake alone already gives a round trip to measure.
  EXPECT_GT(info->rtt_us, 0u);
  EXPECT_EQ(query_tcp_info(-1).error(), std::errc::bad_file_descriptor);
}

TEST(Udp, OptionsNeedAPeer) {
  for (const ip::Address& address : {loopback_v4, loopback_v6}) {
    auto socket = async::UdpSocket::open(address);
    ASSERT_TRUE(socket);
    // The socket has no peer yet, and the helper reports that instead of setting the option.
    EXPECT_EQ(set_no_fragment(*socket).error(), std::errc::not_connected);
    // Nobody needs to listen on this port, since connecting a UDP socket sends nothing.
    ASSERT_TRUE(socket->connect({address, 9}));
    EXPECT_TRUE(set_no_fragment(*socket));
    EXPECT_TRUE(set_receive_buffer_size(*socket, 100'000));
  }
}

}  // namespace
}  // namespace sockets
