// One byte there and back through a pair of sockets, whose ends wait for each other: with tasks,
// and with handlers of Asio. The argument is the number of threads.

#include <benchmark/benchmark.h>
#include <unistd.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/stream_descriptor.hpp>
#include <thread>
#include <vector>

#include "async/runtime.h"
#include "async/unix_socket.h"

namespace async {
namespace {

namespace asio = boost::asio;

// Reads until value_or(0) gives 0, which stands for the end of the stream as well as for an error.
// So this task ends by itself once ask() has finished and its end is gone.
Task<> echo(UnixStream stream) {
  std::uint8_t byte;
  while ((co_await stream.read({&byte, 1})).value_or(0)) {
    std::ignore = co_await stream.write_all(std::span(&byte, 1));
  }
}

Task<> ask(UnixStream stream, benchmark::State* state) {
  std::uint8_t byte = 0;
  // The clock runs from the first turn of this loop to its exit, so making the sockets and
  // spawning the tasks are not counted.
  for (auto _ : *state) {
    std::ignore = co_await stream.write_all(std::span(&byte, 1));
    std::ignore = co_await stream.read({&byte, 1});
  }
}

void RoundTripBetweenTasks(benchmark::State& state) {
  Runtime runtime({.threads = static_cast<unsigned>(state.range(0))});
  runtime.block_on([](benchmark::State* asked) static -> Task<> {
    auto ends = UnixStream::pair();
    auto echoing = spawn("echo", echo(std::move(ends->first)));
    // Only the asking side is waited for, as it alone knows when the benchmark has had enough
    // turns.
    co_await spawn("ask", ask(std::move(ends->second), asked)).wait();
  }(&state));
}
// Real time, because the work is done on the runtime's threads, where the CPU time of the calling
// thread would miss it.
BENCHMARK(RoundTripBetweenTasks)->Arg(1)->Arg(8)->UseRealTime();

struct Handlers {
  explicit Handlers(asio::io_context& io) : here(io), there(io) {
    int ends[2];
    ::socketpair(AF_UNIX, SOCK_STREAM, 0, ends);
    here.assign(ends[0]);
    there.assign(ends[1]);
    here.non_blocking(true);
    there.non_blocking(true);
  }
  void echo() {
    there.async_read_some(asio::buffer(&echoed, 1), [this](auto failure, std::size_t) {
      if (failure) return;
      // At most one byte is under way in each direction, so the socket has room and this write
      // need not wait. The next read starts only afterwards, so `echoed` is never read into and
      // sent at once.
      there.write_some(asio::buffer(&echoed, 1));
      echo();
    });
  }
  void ask(benchmark::State& state, asio::io_context& io) {
    // The read that echo() keeps pending would hold every thread in run(), so the end has to be a
    // stop().
    if (!state.KeepRunning()) return io.stop();
    here.write_some(asio::buffer(&asked, 1));
    here.async_read_some(asio::buffer(&asked, 1), [&](auto, std::size_t) { ask(state, io); });
  }

  asio::posix::stream_descriptor here, there;
  char asked = 0;
  char echoed = 0;
};

void RoundTripBetweenHandlers(benchmark::State& state) {
  asio::io_context io;
  Handlers handlers(io);
  handlers.echo();
  // The first byte is sent from here and the clock starts with it, before any thread exists;
  // handlers run only inside run().
  handlers.ask(state, io);
  // Declared last, so that the threads are joined before the handlers and the context that they
  // use are destroyed.
  std::vector<std::jthread> threads;
  for (int i = 0; i < state.range(0); ++i) threads.emplace_back([&] { io.run(); });
}
BENCHMARK(RoundTripBetweenHandlers)->Arg(1)->Arg(8)->UseRealTime();

}  // namespace
}  // namespace async
