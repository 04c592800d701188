/*
 * Sends batches over the loopback and checks that sizes, contents, sender and order survive, with
 * and without coalescing. It also checks the limit of room() and what becomes of a batch when some
 * datagrams are too long for the network.
 */
#include "async/udp_batch.h"

#include <gmock/gmock.h>

#include <algorithm>

#include "async/testing.h"
#include "platform/socket_options.h"
#include "platform/temporary_network.h"

namespace async {
namespace {

using Sizes = std::vector<std::size_t>;

struct Pair {
  Pair() {
    // Port 0 lets the system choose one, so the receiver must be bound before the sender can
    // connect to it.
    EXPECT_TRUE(receiver.bind({loopback, 0}));
    EXPECT_TRUE(sender.connect(*local_address(receiver.descriptor())));
  }

  // Each datagram is filled with its size.
  void add(const Sizes& sizes) {
    for (std::size_t size : sizes) {
      // Only the low byte of the size is kept: 1200 fills with 176.
      std::ranges::fill(out.room(size), std::uint8_t(size));
      out.add(size);
    }
  }

  Task<Sizes> receive(std::size_t count) {
    Sizes sizes;
    while (sizes.size() < count && co_await receive_batch(receiver, in)) {
      for (auto& [bytes, from] : in.datagrams()) {
        EXPECT_EQ(from, *local_address(sender.descriptor()));
        EXPECT_THAT(bytes, testing::Each(std::uint8_t(bytes.size())));
        sizes.push_back(bytes.size());
      }
    }
    co_return sizes;
  }

  ip::Address loopback{127, 0, 0, 1};
  UdpSocket sender = *UdpSocket::open(loopback), receiver = *UdpSocket::open(loopback);
  SendBatch out;
  ReceiveBatch in;
};

ASYNC_TEST_ON_THREADS(UdpBatch, KeepsTheBoundsAndTheOrderOfDatagrams) {
  // The first case makes six runs: 1200, 1200, 1200, 30 together, then one each for 30, 1300, 0, 0
  // and 7. The last adds up to 70,000 bytes, more than one IP packet can hold.
  const Sizes cases[] = {{1200, 1200, 1200, 30, 30, 1300, 0, 0, 7}, Sizes(70, 10), Sizes(50, 1400)};
  for (bool coalesces : {false, true}) {
    Pair pair;
    if (coalesces) ReceiveBatch::coalesce(pair.receiver);
    for (const Sizes& sizes : cases) {
      pair.add(sizes);
      EXPECT_TRUE(co_await send_batch(pair.sender, pair.out));
      EXPECT_TRUE(pair.out.empty());
      EXPECT_EQ(co_await pair.receive(sizes.size()), sizes);
    }
  }
}

TEST(UdpBatch, HasNoRoomBeyondItsCapacity) {
  SendBatch batch(2000);
  batch.add(batch.room(1200).size());
  EXPECT_TRUE(batch.room(1200).empty());
  EXPECT_EQ(batch.room(800).size(), 800U);
}

Task<> send_beyond_the_mtu() {
  Pair pair;
  // Otherwise the system could split the long datagrams and deliver them.
  EXPECT_TRUE(platform::set_dont_fragment(pair.sender.descriptor().get()));
  pair.add({1400, 1400, 100, 1200});
  // The run of 1400, 1400 and 100 reports the error, yet its 100 goes out; 1200 is a run of its
  // own and waits for the second call.
  EXPECT_EQ(pair.out.try_send(pair.sender).error(), std::errc::message_size);
  EXPECT_TRUE(pair.out.try_send(pair.sender));
  EXPECT_EQ(co_await pair.receive(2), (Sizes{100, 1200}));
}

TEST(UdpBatch, LosesOnlyTheDatagramsThatAreRefused) {
  platform::TemporaryNetwork network;
  if (!network) GTEST_SKIP() << "making a network needs root's rights";
  network.run("ip link set lo mtu 1300");
  Runtime().block_on(send_beyond_the_mtu());
}

}  // namespace
}  // namespace async
