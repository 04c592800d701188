/*
 * Checks SendBuffer and ReceiveBuffer on their own, without a connection or frames. The fixture
 * holds 100'000 pseudo-random bytes, and the index of a byte there serves as its stream offset, so
 * whatever a buffer gives out can be compared with the source by offset alone. The buffers are
 * locals of the tests and are gone before the pool they borrow blocks from.
 */
#include <gtest/gtest.h>

#include <random>

#include "corvel_streams/receive_buffer.h"
#include "corvel_streams/send_buffer.h"

namespace corvel_streams {
namespace {

class Buffers : public ::testing::Test {
 protected:
  Buffers() {
    std::ranges::generate(data_, [this] { return random_(); });
  }

  Bytes data(std::size_t from, std::size_t to) const {
    return Bytes(data_).subspan(from, to - from);
  }
  Piece emit(SendBuffer& buffer, std::size_t room) {
    std::vector<std::uint8_t> out(room);
    const Piece piece = buffer.emit(out);
    EXPECT_TRUE(
        std::ranges::equal(Bytes(out).first(piece.size), data(piece.offset, piece.range().end)));
    return piece;
  }

  std::minstd_rand random_{1};
  std::vector<std::uint8_t> data_ = std::vector<std::uint8_t>(100'000);
  BlockPool pool_;
};

TEST_F(Buffers, AWriteBeyondTheLimitIsCutAndLosesItsFin) {
  SendBuffer buffer(pool_, 4);
  // Four of the ten bytes fit under the limit, so the FIN is dropped with the other six: sent at
  // offset 4 it would fix a wrong final size.
  EXPECT_EQ(buffer.write(data(0, 10), true), 4);
  EXPECT_EQ(emit(buffer, 100), (Piece{0, 4, false}));
  buffer.raise_limit(50);
  buffer.raise_limit(5);
  EXPECT_EQ(buffer.write(data(4, 10), true), 6);

  EXPECT_EQ(buffer.write({}, true), 0);
  EXPECT_EQ(buffer.write({}, false), fail(Error::FinalSize));
  EXPECT_EQ(buffer.write(data(10, 11), true), fail(Error::FinalSize));
}

TEST_F(Buffers, WhatIsLostGoesFirstWithoutWhatHasArrived) {
  SendBuffer buffer(pool_, 1000);
  ASSERT_EQ(buffer.write(data(0, 500), true), 500);
  emit(buffer, 400);
  buffer.on_acked({150, 50});
  buffer.on_lost({100, 200});
  buffer.on_acked({280, 20});
  // The loss of 100 to 300 leaves out 150 to 200, which has arrived, and the later acknowledgement
  // cuts off 280 to 300. So 50 + 80 lost bytes remain, and 100 were never sent.
  EXPECT_EQ(buffer.pending(), 50 + 80 + 100);
  EXPECT_EQ(emit(buffer, 1000), (Piece{100, 50}));
  EXPECT_EQ(emit(buffer, 1000), (Piece{200, 80}));
  EXPECT_EQ(emit(buffer, 1000), (Piece{400, 100, true}));
  EXPECT_FALSE(buffer.is_flushable());
}

TEST_F(Buffers, AStreamIsCompleteOnlyWhenItsFinIsAcknowledged) {
  SendBuffer buffer(pool_, 1000);
  ASSERT_EQ(buffer.write(data(0, 100), false), 100);
  buffer.on_acked(emit(buffer, 100));
  ASSERT_EQ(buffer.write({}, true), 0);
  // The data went out before the FIN was known, so the FIN travels alone in an empty piece, and
  // losing that piece has to make it pending again.
  buffer.on_lost(emit(buffer, 0));
  EXPECT_FALSE(buffer.is_complete());
  ASSERT_TRUE(buffer.empty_fin_next());
  buffer.on_acked(emit(buffer, 0));
  EXPECT_TRUE(buffer.is_complete());
}

TEST_F(Buffers, AStopEndsTheStreamWithWhatWasSent) {
  SendBuffer buffer(pool_, 1000);
  ASSERT_EQ(buffer.write(data(0, 500), true), 500);
  buffer.on_lost(emit(buffer, 300));
  EXPECT_EQ(buffer.stop(7), 200);
  EXPECT_EQ(buffer.end_off(), 300);
  EXPECT_FALSE(buffer.is_flushable());
  EXPECT_EQ(buffer.stop(8), fail(Error::Done));
  EXPECT_EQ(buffer.write({}, false), fail(Error::StreamStopped, 7));
}

TEST_F(Buffers, PiecesThatOverlapInAnyOrderAreReadInOrder) {
  ReceiveBuffer buffer(pool_, data_.size(), data_.size());
  std::vector<std::uint8_t> received(data_.size());
  while (!buffer.is_finished()) {
    // Pieces start from up to 2000 bytes below the read offset to 37'999 above it, which gives
    // duplicates, overlaps and holes.
    const std::size_t from = std::min(
        buffer.read_off() - std::min<std::size_t>(buffer.read_off(), 2000) + random_() % 40'000,
        data_.size());
    const std::size_t to = std::min(from + random_() % 3000, data_.size());
    ASSERT_TRUE(buffer.write(from, data(from, to), to == data_.size()));
    std::ignore = buffer.read(received.data() + buffer.read_off(), random_() % 4000);
  }
  EXPECT_EQ(received, data_);
}

TEST_F(Buffers, AFinOnDataThatWasReadIsToldOnce) {
  ReceiveBuffer buffer(pool_, 100, 100);
  ASSERT_TRUE(buffer.write(0, data(0, 10), false));
  EXPECT_EQ(buffer.read(nullptr, 100), (Read{10, false}));
  for (const Result<Read> expected :
       {Result<Read>(Read{0, true}), Result<Read>(fail(Error::Done))}) {
    // The repeated bytes end at the read offset, so this stores nothing, but it still fixes the
    // final size at 10.
    ASSERT_TRUE(buffer.write(0, data(0, 10), true));
    EXPECT_EQ(buffer.read(nullptr, 100), expected);
  }
}

TEST_F(Buffers, ThePeerIsHeldToItsCreditAndItsFinalSize) {
  ReceiveBuffer buffer(pool_, 99, 99);
  EXPECT_EQ(buffer.write(90, data(90, 100), false), fail(Error::FlowControl));
  EXPECT_EQ(buffer.reset(1, 100), fail(Error::FlowControl));
  ASSERT_TRUE(buffer.write(40, data(40, 50), false));
  EXPECT_EQ(buffer.write(40, data(40, 45), true), fail(Error::FinalSize));
  EXPECT_EQ(buffer.reset(1, 49), fail(Error::FinalSize));
  ASSERT_TRUE(buffer.write(50, {}, true));
  EXPECT_EQ(buffer.write(50, data(50, 60), false), fail(Error::FinalSize));
  EXPECT_EQ(buffer.reset(1, 60), fail(Error::FinalSize));
}

TEST_F(Buffers, EveryOtherByteIsNoWayToFillTheMemory) {
  ReceiveBuffer buffer(pool_, 1'000'000, 1'000'000);
  std::size_t taken = 0;
  while (taken < 2000 && buffer.write(2 * taken + 1, data(0, 1), false)) ++taken;
  // The odd offsets leave a hole before each byte, so no two ranges join. The limit is 1024 plus
  // one for each full 1024 bytes of span: at an end of 2054 that is 1026, and the 1027th range
  // fails.
  EXPECT_NEAR(taken, 1024, 5);
}

}  // namespace
}  // namespace corvel_streams
