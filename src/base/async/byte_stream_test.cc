/*
 * Checks byte streams over socket pairs and over memory with the same code. One test drops reads
 * over and over while a writer sends uneven pieces, and compares the whole text at the end. The
 * other fills a stream until its writer has to wait, drains it, and then tries shutdown, the read
 * limit and a peer that has gone.
 */
#include "async/byte_stream.h"

#include "async/join.h"
#include "async/memory_stream.h"
#include "async/select.h"
#include "async/testing.h"
#include "async/unix_socket.h"
#include "error/io_error.h"

namespace async {
namespace {

using namespace std::chrono_literals;
using Streams = std::pair<std::unique_ptr<ByteStream>, std::unique_ptr<ByteStream>>;

Streams socket_streams() {
  auto pair = UnixStream::pair();
  return {std::make_unique<UnixStream>(std::move(pair->first)),
          std::make_unique<UnixStream>(std::move(pair->second))};
}

std::string numbers(int count) {
  std::string text;
  for (int i = 0; i < count; ++i) text += std::to_string(i) + " ";
  return text;
}

// Piece sizes run 1, 8, 64, 512, 96 and so on, never above 1000, so they do not line up with the
// reader's 1500 bytes. The task owns the stream, which goes when the task returns, and so the
// reader comes to an end.
Task<> write_in_pieces(std::unique_ptr<ByteStream> stream, std::string text) {
  for (std::size_t at = 0, size = 1; at < text.size(); at += size, size = at * 7 % 1000 + 1) {
    EXPECT_TRUE(co_await stream->write_all(std::string_view(text).substr(at, size)));
    co_await sleep(1us);
  }
}

// Reads are dropped again and again, with nothing, a part or all of what they want already there.
Task<std::string> read_impatiently(std::unique_ptr<ByteStream> stream) {
  std::string text;
  std::uint8_t buffer[1500];
  int dropped = 0;
  for (;;) {
    if (auto read = co_await poll_once(stream->read_exact(buffer))) {
      // Fewer than 1500 bytes were left before the end. The failed read has put them back, and
      // read_to_end below collects them within its limit.
      if (!*read) break;
      text.append(std::begin(buffer), std::end(buffer));
    } else {
      ++dropped;
    }
    co_await select(on(sleep(1us), [&] { ++dropped; }), on(stream->read(buffer), [&](auto size) {
                      text.append(buffer, buffer + *size);
                    }));
  }
  EXPECT_GT(dropped, 0);
  co_return text + *co_await stream->read_to_end(sizeof(buffer));
}

ASYNC_TEST_ON_THREADS(ByteStream, ReadsThatLoseARaceLoseNoByte) {
  std::string text = numbers(100'000);
  // The plus turns both lambdas into plain function pointers, which gives the list a single
  // element type.
  for (auto make : {+[] { return socket_streams(); }, +[] { return memory_streams(5000); }}) {
    auto [from, to] = make();
    auto writing = spawn("writer", write_in_pieces(std::move(from), text));
    EXPECT_TRUE(co_await read_impatiently(std::move(to)) == text);
  }
}

// Also what a stream does at its ends, which is the same for those in memory and for sockets.
ASYNC_TEST(ByteStream, WritersWaitForSlowReadersAndEndsAreSeen) {
  // About 3.4 million bytes, far more than the streams are expected to hold, so the writer is
  // still waiting after the reader has taken 4000.
  std::string text = numbers(500'000);
  for (auto make : {+[] { return socket_streams(); }, +[] { return memory_streams(5000); }}) {
    auto [here, there] = make();
    PinnedTask writing(here->write_all(text));
    EXPECT_FALSE(co_await poll_once(writing));
    std::string beginning(4000, ' ');
    std::span bytes(reinterpret_cast<std::uint8_t*>(beginning.data()), beginning.size());
    EXPECT_TRUE(co_await there->read_exact(bytes));
    EXPECT_FALSE(co_await poll_once(writing));

    // Takes pointers as parameters because those are copied into the coroutine's frame, while
    // captures would stay in the lambda object.
    auto finish = [](PinnedTask<platform::Result<>>* rest, ByteStream* stream) static -> Task<> {
      EXPECT_TRUE(co_await *rest);
      EXPECT_TRUE(co_await stream->shutdown());
    };
    // Both must run together: the writer needs the reader to make room, and read_to_end needs the
    // shutdown to see an end.
    auto [finished, rest] =
        co_await join(finish(&writing, here.get()), there->read_to_end(text.size()));
    EXPECT_TRUE(beginning + *rest == text);

    // The other direction is still open, until its reader has gone.
    EXPECT_TRUE(co_await there->write_all("12345"));
    // Five bytes are waiting, one above the limit.
    EXPECT_EQ((co_await here->read_to_end(4)).error(), std::errc::message_size);
    std::uint8_t six[6];
    here.reset();
    EXPECT_EQ((co_await there->write_all("more")).error(), std::errc::broken_pipe);
    EXPECT_EQ((co_await there->read_exact(six)).error(), error::IoKind::unexpected_end);
  }
}

}  // namespace
}  // namespace async
