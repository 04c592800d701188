#include "async/descriptor.h"

#include <fcntl.h>
#include <unistd.h>

#include "async/join.h"
#include "async/pipe.h"
#include "async/testing.h"
#include "async/unix_socket.h"

namespace async {
namespace {

using namespace std::chrono_literals;

// The reactor refuses to watch these; they are always ready.
ASYNC_TEST(Descriptor, ReadsFilesToo) {
  for (const char* path : {"/dev/null", "/proc/self/comm", "/etc/hostname"}) {
    PipeReader file(Descriptor(platform::Descriptor(::open(path, O_RDONLY))));
    EXPECT_TRUE(co_await file.read_to_end(1000)) << path;
  }
}

// A shared descriptor stays blocking, and still no thread waits for it.
ASYNC_TEST(Descriptor, LeavesSharedOnesBlocking) {
  auto pipe = platform::open_pipe();
  auto mode = [&] { return ::fcntl(pipe->reader.get(), F_GETFL) & O_NONBLOCK; };
  PipeReader reader(Descriptor::shared(pipe->reader.get()));
  PipeWriter writer(Descriptor::shared(pipe->writer.get()));
  std::string text(200'000, 'x');
  pipe->writer = {};
  auto write = [](PipeWriter to, std::string all) static -> Task<> {
    co_await sleep(1s);
    EXPECT_TRUE(co_await to.write_all(all));
    EXPECT_TRUE(co_await to.shutdown());
  };
  auto [read, written] =
      co_await join(reader.read_to_end(text.size()), write(std::move(writer), text));
  EXPECT_TRUE(*read == text);
  EXPECT_FALSE(mode());
}

// The reactor is still to report on both of them.
TEST(Descriptor, MayBeWaitedForWhenTheRuntimeEnds) {
  auto pair = UnixStream::pair();
  Runtime runtime({.threads = 2});
  runtime.block_on([](UnixStream one, UnixStream other) static -> Task<> {
    auto read = [](UnixStream from) static -> Task<> {
      std::ignore = co_await from.read_to_end(1);
    };
    spawn("reader", read(std::move(one))).detach();
    spawn("reader", read(std::move(other))).detach();
    co_await sleep(10ms);
  }(std::move(pair->first), std::move(pair->second)));
}

}  // namespace
}  // namespace async
