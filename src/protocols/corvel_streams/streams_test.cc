/*
 * Drives a client's streams through their public calls and compares the control frames, turned
 * into text, with what is expected. The fixture is its own frame sink: control_frames() places
 * what is due and returns it, while flush() writes STREAM frames and returns their stream ids. The
 * clock is a plain value that the tests advance by hand, so timing is exact. Peer input is made by
 * calling on_frame(), and loss or acknowledgement by on_lost() and on_acked(). The small limits of
 * the fixture can be reached in a few calls.
 */
#include "corvel_streams/streams.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace corvel_streams {
namespace {

using namespace std::chrono_literals;
using corvel_wire::TransportParams;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

// The streams of a client. Both ends allow 1000 bytes on a stream, 3000 in all, and four streams.
class ClientStreams : public ::testing::Test, corvel_wire::FrameSink {
 protected:
  ClientStreams() {
    streams_.set_peer_params(params_);
    streams_.update_tx_cap(100'000);
  }

  static Bytes bytes(std::size_t size) {
    static const std::array<std::uint8_t, 5000> zeros{};
    return Bytes(zeros).first(size);
  }

  std::vector<std::string> control_frames() {
    const bool has_frames = streams_.has_control_frames(now_);
    streams_.place_control_frames(*this, now_, 100ms);
    EXPECT_EQ(has_frames, !placed_.empty());
    return std::exchange(placed_, {});
  }

  // The ids of the next STREAM frames, each with up to 100 bytes.
  std::vector<std::uint64_t> flush(std::size_t count) {
    std::vector<std::uint64_t> ids;
    std::array<std::uint8_t, 105> room;
    // out is set back to the whole buffer each time, since writing a frame shortens it.
    for (WritableBytes out; ids.size() < count && streams_.has_data();) {
      ids.push_back(streams_.write_stream_frame(out = room).value().stream_id);
    }
    return ids;
  }

  const TransportParams params_{.initial_max_data = 3000,
                                .initial_max_stream_data_bidi_local = 1000,
                                .initial_max_stream_data_bidi_remote = 1000,
                                .initial_max_stream_data_uni = 1000,
                                .initial_max_streams_bidi = 4,
                                .initial_max_streams_uni = 4};
  BlockPool pool_;
  Streams streams_{pool_,
                   {.connection_window_ceiling = 5000,
                    .stream_window_ceiling = 3000,
                    .track_peer_stream_limit = true},
                   params_};
  Instant now_;

 private:
  bool place(const corvel_wire::Frame& frame) override {
    placed_.push_back(corvel_wire::frame_text(frame));
    return true;
  }

  std::vector<std::string> placed_;
};

TEST_F(ClientStreams, AreServedByUrgencyThenByIdThenInTurn) {
  // 150 bytes make two frames of at most 100. Stream 2 has the lowest urgency value, 4 and 8 are
  // not incremental and go one after the other, 0 and 12 keep the default and alternate.
  for (std::uint64_t id : {8, 4, 0, 12, 2}) ASSERT_EQ(streams_.send(id, bytes(150), false), 150);
  ASSERT_TRUE(streams_.set_priority(8, 127, false));
  ASSERT_TRUE(streams_.set_priority(4, 127, false));
  ASSERT_TRUE(streams_.set_priority(2, 0, true));
  EXPECT_THAT(flush(20), ElementsAre(2, 2, 4, 4, 8, 8, 0, 12, 0, 12));
}

TEST_F(ClientStreams, OnlyTheirOwnIdsWithinTheLimitCanBeOpened) {
  EXPECT_EQ(streams_.send(1, {}, false), fail(Error::InvalidStreamState, 1));
  EXPECT_EQ(streams_.send(3, {}, false), fail(Error::InvalidStreamState, 3));
  // Id 16 is the client's fifth bidirectional stream, 16 / 4 = 4 counted from zero, one above the
  // limit. Two refusals give one frame.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(streams_.send(16, {}, false), fail(Error::StreamLimit));
  EXPECT_THAT(control_frames(), ElementsAre("STREAMS_BLOCKED type=bidi limit=4"));
  EXPECT_THAT(control_frames(), IsEmpty());
  streams_.on_lost(frame::StreamsBlocked{StreamKind::bidi, 4});
  EXPECT_THAT(control_frames(), ElementsAre("STREAMS_BLOCKED type=bidi limit=4"));

  ASSERT_TRUE(streams_.on_frame(frame::MaxStreams{StreamKind::bidi, 5}));
  EXPECT_EQ(streams_.send(16, {}, false), 0);
}

TEST_F(ClientStreams, AStreamThatTheWindowHasCutIsOfferedAgain) {
  streams_.update_tx_cap(300);
  EXPECT_EQ(streams_.send(0, bytes(500), true), 300);
  // The first call used up tx_cap_, though the stream itself still has room for 700 bytes.
  EXPECT_EQ(streams_.send(0, bytes(200), true), fail(Error::Done));
  // Sets the mark of 200 bytes that 199 misses and 200 meets below.
  EXPECT_EQ(streams_.writable(0, 200), false);
  streams_.update_tx_cap(199);
  EXPECT_EQ(streams_.writable_next(), std::nullopt);
  streams_.update_tx_cap(200);
  EXPECT_EQ(streams_.writable_next(), 0);
  EXPECT_EQ(streams_.writable_next(), std::nullopt);
}

TEST_F(ClientStreams, BeingBlockedIsToldOncePerLimitAndForTheConnectionOncePerSecond) {
  // 3500 exceeds the connection's 3000 and the stream's 1000, so both are reported.
  EXPECT_EQ(streams_.send(0, bytes(3500), false), 1000);
  EXPECT_THAT(control_frames(),
              ElementsAre("DATA_BLOCKED limit=3000", "STREAM_DATA_BLOCKED stream=0 limit=1000"));
  now_ += 500ms;
  // 2500 exceeds the remaining 2000, which notes the connection's limit again; the frame waits
  // until more than a second has passed since the first.
  EXPECT_EQ(streams_.send(0, bytes(2500), false), fail(Error::Done));
  EXPECT_THAT(control_frames(), IsEmpty());
  now_ += 700ms;
  EXPECT_THAT(control_frames(), ElementsAre("DATA_BLOCKED limit=3000"));

  EXPECT_EQ(streams_.writable_next(), std::nullopt);
  ASSERT_TRUE(streams_.on_frame(frame::MaxStreamData{0, 2000}));
  EXPECT_EQ(streams_.writable_next(), 0);
}

TEST_F(ClientStreams, CreditIsRenewedAtHalfTheWindowWhichGrowsWhenThatIsSoon) {
  auto receive_up_to = [&, offset = std::uint64_t{0}](std::uint64_t end) mutable {
    ASSERT_TRUE(streams_.on_frame(frame::Stream{3, offset, bytes(end - offset), false}));
    ASSERT_EQ(streams_.recv(3, nullptr, 5000), Read{end - std::exchange(offset, end)});
  };
  // 500 of 1000 left is exactly half, which is not yet too little; 400 left is, and 600 + 1000
  // gives 1600.
  receive_up_to(500);
  EXPECT_THAT(control_frames(), IsEmpty());
  receive_up_to(600);
  EXPECT_THAT(control_frames(), ElementsAre("MAX_STREAM_DATA stream=3 max=1600"));
  // Within two round trips of 100 ms the window doubles: 1600 + 2000 = 3600. The connection has
  // 1400 of 3000 left, under half, so 1600 + 3000 = 4600.
  now_ += 199ms;
  receive_up_to(1600);
  EXPECT_THAT(control_frames(),
              ElementsAre("MAX_STREAM_DATA stream=3 max=3600", "MAX_DATA max=4600"));
  // At 200 ms the window no longer grows: 3000 + 2000 = 5000. The connection still has 1600 left,
  // above half of 3000.
  now_ += 200ms;
  receive_up_to(3000);
  EXPECT_THAT(control_frames(), ElementsAre("MAX_STREAM_DATA stream=3 max=5000"));

  streams_.on_lost(frame::MaxStreamData{3, 5000});
  // The new limit is 3000 + 3000, not the lost 4600.
  streams_.on_lost(frame::MaxData{4600});
  EXPECT_THAT(control_frames(),
              ElementsAre("MAX_STREAM_DATA stream=3 max=5000", "MAX_DATA max=6000"));
}

TEST_F(ClientStreams, APeerThatIsBlockedAtAnOldLimitIsAnsweredOncePerSecond) {
  // 3000 is the current limit and needs no answer. The last row comes exactly 1000 ms after the
  // answer, which is enough.
  for (auto [pause, limit, answers] :
       {std::tuple{0ms, 3000, 0}, {0ms, 100, 1}, {500ms, 100, 0}, {500ms, 100, 1}}) {
    streams_.on_frame(frame::DataBlocked{static_cast<std::uint64_t>(limit)}, now_ += pause);
    EXPECT_EQ(control_frames(), std::vector<std::string>(answers, "MAX_DATA max=3000"));
  }
}

TEST_F(ClientStreams, AResetGivesBackWhatWasNotSent) {
  ASSERT_EQ(streams_.send(2, bytes(500), false), 500);
  flush(1);
  ASSERT_TRUE(streams_.shutdown_write(2, 9));
  EXPECT_EQ(streams_.shutdown_write(2, 9), fail(Error::Done));
  EXPECT_EQ(streams_.tx_data(), 100);
  EXPECT_EQ(streams_.tx_buffered(), 0);
  EXPECT_FALSE(streams_.on_lost(StreamPiece{2, {0, 100}}));
  EXPECT_THAT(control_frames(), ElementsAre("RESET_STREAM stream=2 err=9 size=100"));
  streams_.on_acked(frame::ResetStream{2, 9, 100});
  EXPECT_EQ(streams_.send(2, bytes(1), false), fail(Error::Done));
}

TEST_F(ClientStreams, AStopReachesAWriterThatWaitsForAFullWindow) {
  ASSERT_EQ(streams_.send(2, bytes(1000), false), 1000);
  // Neither the stream nor the connection has room, yet the stopped stream is offered.
  streams_.update_tx_cap(0);
  EXPECT_EQ(streams_.on_frame(frame::StopSending{2, 5}), true);
  EXPECT_EQ(streams_.writable_next(), 2);
  EXPECT_EQ(streams_.send(2, bytes(1), false), fail(Error::StreamStopped, 5));
  EXPECT_THAT(control_frames(), ElementsAre("RESET_STREAM stream=2 err=5 size=0"));
}

TEST_F(ClientStreams, StreamsThatAreNotReadToTheirEndStillReturnTheirCredit) {
  ASSERT_TRUE(streams_.on_frame(frame::Stream{3, 0, bytes(100), false}));
  ASSERT_TRUE(streams_.shutdown_read(3, 1));
  EXPECT_THAT(control_frames(), ElementsAre("STOP_SENDING stream=3 err=1"));
  // The gap from 100 to 500 is never filled, yet the final size finishes a stream that nobody
  // reads.
  ASSERT_TRUE(streams_.on_frame(frame::Stream{3, 500, bytes(500), true}));

  ASSERT_TRUE(streams_.on_frame(frame::Stream{7, 0, bytes(100), false}));
  ASSERT_TRUE(streams_.on_frame(frame::ResetStream{7, 2, 900}));
  EXPECT_EQ(streams_.recv(7, nullptr, 100), fail(Error::StreamReset, 2));
  // Two finished streams raise the limit from 4 to 6, and 1000 + 900 bytes returned to 3000 make
  // 4900.
  EXPECT_THAT(control_frames(), ElementsAre("MAX_STREAMS type=uni max=6", "MAX_DATA max=4900"));

  // Frames that come late do not bring a finished stream back.
  ASSERT_TRUE(streams_.on_frame(frame::Stream{3, 0, bytes(100), false}));
  EXPECT_TRUE(streams_.map().all().empty());
}

TEST_F(ClientStreams, TogetherTheyAreHeldToTheConnectionsCredit) {
  // One byte at offset 999 books 1000, so three streams use up the 3000.
  for (std::uint64_t id : {3, 7, 11})
    ASSERT_TRUE(streams_.on_frame(frame::Stream{id, 999, bytes(1), false}));
  EXPECT_EQ(streams_.on_frame(frame::Stream{15, 0, bytes(1), false}), fail(Error::FlowControl));
  EXPECT_EQ(streams_.on_frame(frame::ResetStream{15, 0, 1}), fail(Error::FlowControl));
}

TEST_F(ClientStreams, ThoseThatNobodyReadsLeaveTheirCreditToTheOthers) {
  // More than the ceiling of the connection's window waits for its readers.
  for (std::uint64_t id : {3, 7, 11, 1, 5, 9}) {
    ASSERT_TRUE(streams_.on_frame(frame::Stream{id, 0, bytes(1000), false})) << id;
    // Sends the MAX_DATA without which the fourth stream would exceed 3000.
    control_frames();
  }
  for (std::uint64_t offset = 0; offset < 20'000; offset += 600) {
    ASSERT_TRUE(streams_.on_frame(frame::Stream{15, offset, bytes(600), false})) << offset;
    ASSERT_EQ(streams_.recv(15, nullptr, 600), Read{600});
    // 600 read at each step plus an unchanged window of 1000.
    const auto limit = "MAX_STREAM_DATA stream=15 max=" + std::to_string(offset + 1600);
    EXPECT_THAT(control_frames(), testing::Contains(limit)) << "the window must not grow";
  }
}

TEST_F(ClientStreams, NoFactorLiftsThePeersLimit) {
  Streams scaled(pool_, {.send_capacity_scale = 2.5}, params_);
  scaled.set_peer_params(params_);
  scaled.update_tx_cap(101);
  // Rounded up from 101 * 2.5 = 252.5. The credit left is 2747, which the next three streams share
  // as 1000, 1000 and 747.
  EXPECT_EQ(scaled.send(0, bytes(1000), false), 253);
  scaled.update_tx_cap(100'000);
  for (auto [id, taken] : {std::pair{4, 1000}, {8, 1000}, {12, 747}})
    EXPECT_EQ(scaled.send(id, bytes(1000), false), taken);
}

}  // namespace
}  // namespace corvel_streams
