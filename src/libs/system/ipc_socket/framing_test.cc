/*
 * Checks the framing of messages over byte streams: eight bytes of length, lowest first, then the
 * message. In the first tests one end of an in-memory pair is wrapped in a reader or writer while
 * the test handles raw bytes at the other, so that it can cut a frame anywhere. Later ones use a
 * pipe that refuses bytes and a real socket pair. Calls that time out are abandoned midway, and
 * the same reader or writer must then carry on from there.
 */
#include "ipc_socket/framing.h"

#include <gmock/gmock.h>

#include "async/join.h"
#include "async/memory_stream.h"
#include "async/testing.h"
#include "async/time.h"
#include "events/capture.h"

namespace ipc_socket {
namespace {

using namespace std::chrono_literals;
using namespace std::string_view_literals;
using error::IoKind;
using testing::ElementsAre;
using testing::StartsWith;

struct Pair {
  std::shared_ptr<async::ByteStream> ours;
  std::shared_ptr<async::ByteStream> theirs;
};
Pair connect() {
  auto [a, b] = async::memory_streams();
  return {std::move(a), std::move(b)};
}

ASYNC_TEST(Framing, LengthComesFirst) {
  auto [ours, theirs] = connect();
  FramedWrite writer(ours);
  EXPECT_TRUE(co_await writer.write_framed("{}"));
  std::array<std::uint8_t, 10> frame;
  EXPECT_TRUE(co_await theirs->read_exact(frame));
  EXPECT_THAT(frame, ElementsAre(2, 0, 0, 0, 0, 0, 0, 0, '{', '}'));
}

// The frame has 8 + 3 bytes and arrives as 4, 4, 1 and 2. Since the reader outlives each abandoned
// call, the bytes already taken must stay with it, or the last call would take "bc" for a header.
ASYNC_TEST(Framing, ADroppedReadTakesNothing) {
  auto [ours, theirs] = connect();
  FramedRead reader(ours);
  std::string buffer(3, '\0');
  // Interrupted within the header, between it and the message, and within the message.
  for (std::string_view part : {"\3\0\0\0"sv, "\0\0\0\0"sv, "a"sv}) {
    EXPECT_TRUE(co_await theirs->write_all(part));
    EXPECT_FALSE(co_await async::timeout(1s, reader.read_framed(buffer)));
  }
  EXPECT_TRUE(co_await theirs->write_all("bc"));
  EXPECT_EQ((co_await reader.read_framed(buffer)).value(), 3u);
  EXPECT_EQ(buffer, "abc");
}

ASYNC_TEST(Framing, ADroppedWriteIsFinishedByTheNext) {
  // Room for 10 bytes, while the frame of "first" has 8 + 5 = 13. The write gets stuck with 3
  // bytes to go until somebody reads.
  auto [ours, theirs] = async::memory_streams(10);
  FramedWrite writer(std::move(ours));
  FramedRead reader(std::move(theirs));
  std::string buffer(5, '\0');
  EXPECT_FALSE(co_await async::timeout(1s, writer.write_framed("first")));
  // The writer first has to send the missing 3 bytes, then the 9 of "2". The read runs beside it
  // because these 12 do not fit into the full stream either.
  auto [written, length] =
      co_await async::join(writer.write_framed("2"), reader.read_framed(buffer));
  EXPECT_TRUE(written);
  EXPECT_EQ(length.value(), 5u);
  EXPECT_EQ(buffer, "first");
  EXPECT_EQ((co_await reader.read_framed(buffer)).value(), 1u);
  // Only the first byte belongs to this message; the buffer still has its old size of 5.
  EXPECT_EQ(buffer[0], '2');
}

ASYNC_TEST(Framing, TellsTheEndFromABrokenMessage) {
  // A stream that ends before or within the header counts as a plain end, with length 0, just like
  // an empty message. Once the header is complete, missing bytes are an error. The last length has
  // only its top bit set, which is 2^63.
  const struct {
    std::string_view stream;
    std::optional<IoKind> failure;
  } cases[] = {
      {"", std::nullopt},
      {"\3\0\0"sv, std::nullopt},
      {"\0\0\0\0\0\0\0\0"sv, std::nullopt},
      {"\x0a\0\0\0\0\0\0\0abc"sv, IoKind::unexpected_end},
      {"\x0b\0\0\0\0\0\0\0"sv, IoKind::other},  // longer than the buffer
      {"\0\0\0\0\0\0\0\x80"sv, IoKind::other},
  };
  events::Capture log("ipc_socket");
  for (const auto& [stream, failure] : cases) {
    auto [ours, theirs] = connect();
    EXPECT_TRUE(co_await theirs->write_all(stream));
    // Closes the sending end. Without this, the reader would wait for the rest of the cut frames
    // instead of finding the end.
    theirs.reset();
    std::array<char, 10> buffer;
    auto read = co_await FramedRead(ours).read_framed(buffer);
    EXPECT_EQ(read ? std::nullopt : std::optional(read.error().kind()), failure);
    if (read) EXPECT_EQ(*read, 0u);
  }
  // Just the two excessive lengths are logged, not the message that breaks off.
  EXPECT_THAT(log.lines(),
              ElementsAre("ERROR ipc_socket::framing: Received too big ipc message length=11",
                          StartsWith("ERROR")));
}

// Takes three bytes at a time, but finds no room before some of them.
class FullPipe : public async::ByteWriter {
 public:
  explicit FullPipe(int refusals) : refusals_(refusals) {}

  std::optional<platform::Result<std::size_t>> poll_write(std::span<const std::uint8_t> bytes,
                                                          async::Waiter&,
                                                          async::Context&) noexcept override {
    // The first call finds `taken` empty and uses up no refusal, so the frame is always begun
    // before the pipe is full.
    if (!taken.empty() && refusals_-- > 0) {
      return std::unexpected(make_error_code(std::errc::no_buffer_space));
    }
    std::size_t size = std::min<std::size_t>(bytes.size(), 3);
    taken.append(bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(size));
    return size;
  }
  std::optional<platform::Result<>> poll_shutdown(async::Waiter&,
                                                  async::Context&) noexcept override {
    return platform::Result<>();
  }

  std::string taken;

 private:
  int refusals_;
};

ASYNC_TEST(Framing, AFullPipeIsGivenTime) {
  // Five refusals are waited out, the sixth is final. Both cases take 310 ms, so no wait follows
  // the last refusal. The exact comparison needs a clock that moves only with the waits.
  for (int refusals : {5, 6}) {
    auto pipe = std::make_shared<FullPipe>(refusals);
    auto start = async::now();
    auto written = co_await FramedWrite(pipe).write_framed("abc");
    EXPECT_EQ(async::now() - start, 310ms);
    EXPECT_EQ(written.has_value(), refusals == 5);
    if (written) EXPECT_EQ(pipe->taken, "\3\0\0\0\0\0\0\0abc"sv);
  }
}

ASYNC_TEST_ON_THREADS(Framing, HalvesOfASocketWorkAtOnceAndCloseItTogether) {
  auto sockets = async::UnixStream::pair();
  CO_ASSERT(sockets);
  auto ours = split_framed_duplex(std::move(sockets->first));
  // Optional, so that both halves can be destroyed at once below; the other side then reads length
  // 0, the end.
  auto theirs = std::make_optional(split_framed_duplex(std::move(sockets->second)));
  // More than the socket holds, so that each side has to read while the other writes.
  std::string message(512'000, 'm'), a(message.size(), '\0'), b(message.size(), '\0');
  auto [sent, got, answered, read] =
      co_await async::join(ours.writer.write_framed(message), theirs->reader.read_framed(a),
                           theirs->writer.write_framed(message), ours.reader.read_framed(b));
  EXPECT_TRUE(sent && got && answered && read);
  EXPECT_TRUE(a == message && b == message);
  theirs.reset();
  EXPECT_EQ((co_await ours.reader.read_framed(b)).value(), 0u);
}

}  // namespace
}  // namespace ipc_socket
