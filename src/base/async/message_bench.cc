// Times a message between two tasks, and a bare post to an Asio strand on as many threads.

#include <benchmark/benchmark.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/strand.hpp>
#include <boost/asio/thread_pool.hpp>
#include <latch>

#include "async/channel.h"
#include "async/runtime.h"
#include "async/select.h"

namespace async {
namespace {

constexpr int messages = 100'000;
constexpr unsigned threads = 8;

void strand_stream(benchmark::State& state) {
  boost::asio::thread_pool pool(threads);
  auto strand = boost::asio::make_strand(pool);
  for (auto _ : state) {
    long sum = 0;
    std::latch done(1);
    // A strand runs its handlers one at a time and in the order posted, so `sum` needs no lock,
    // and the handler that releases the latch comes after all additions.
    for (int i = 0; i < messages; ++i) boost::asio::post(strand, [&sum, i] { sum += i; });
    boost::asio::post(strand, [&done] { done.count_down(); });
    done.wait();
    benchmark::DoNotOptimize(sum);
  }
  // One iteration is a whole batch of 100,000 messages, so the rate is given per message.
  state.SetItemsProcessed(state.iterations() * messages);
}
BENCHMARK(strand_stream)->UseRealTime();

// Receives until it gets an empty value, which comes when the sender is gone and the queue has
// been emptied.
Task<long> sum_up(Receiver<int> receiver) {
  long sum = 0;
  while (auto value = co_await receiver.receive()) sum += *value;
  co_return sum;
}

Task<void> stream() {
  auto [sender, receiver] = unbounded_channel<int>();
  auto summing = spawn("sum", sum_up(std::move(receiver)));
  for (int i = 0; i < messages; ++i) sender.send(i);
  {
    // The name `sender` lives to the end of the function, so the sender is moved into a block that
    // ends here. Without this the channel would stay open, sum_up() would never finish and the
    // wait below would not return.
    auto last = std::move(sender);
  }
  benchmark::DoNotOptimize(co_await summing.wait());
}

void task_stream(benchmark::State& state) {
  Runtime runtime({.threads = threads});
  // The runtime is built before the loop, so starting its threads is not timed.
  for (auto _ : state) runtime.block_on(stream());
  state.SetItemsProcessed(state.iterations() * messages);
}
BENCHMARK(task_stream)->UseRealTime();

// Each message is sent only when the one before has been answered.
void strand_ping_pong(benchmark::State& state) {
  boost::asio::thread_pool pool(threads);
  auto left = boost::asio::make_strand(pool);
  auto right = boost::asio::make_strand(pool);
  for (auto _ : state) {
    std::latch done(1);
    int count = 0;
    // Takes itself as an argument because a lambda can't name itself. It runs only on the left
    // strand, so `count` needs no lock. The last call only releases the latch, which makes 99,999
    // round trips for 100,000 calls.
    auto ping = [&](auto& self) -> void {
      if (++count == messages) return done.count_down();
      boost::asio::post(right, [&] { boost::asio::post(left, [&] { self(self); }); });
    };
    boost::asio::post(left, [&] { ping(ping); });
    done.wait();
  }
  state.SetItemsProcessed(state.iterations() * messages);
}
BENCHMARK(strand_ping_pong)->UseRealTime();

Task<void> echo(Receiver<int> receiver, UnboundedSender<int> sender) {
  while (auto value = co_await receiver.receive()) sender.send(*value);
}

Task<void> ping_pong() {
  auto there = unbounded_channel<int>();
  auto back = unbounded_channel<int>();
  auto echoing = spawn("echo", echo(std::move(there.receiver), std::move(back.sender)));
  for (int i = 0; i < messages; ++i) {
    there.sender.send(i);
    // Waiting for the answer here keeps at most one message under way, so each one includes the
    // waking of both tasks.
    co_await back.receiver.receive();
  }
}

// Both players are spawned tasks this way, and the one that block_on() runs only waits for them.
Task<void> spawn_ping_pong() { co_await spawn("ping", ping_pong()).wait(); }

void task_ping_pong(benchmark::State& state) {
  Runtime runtime({.threads = threads});
  for (auto _ : state) runtime.block_on(spawn_ping_pong());
  state.SetItemsProcessed(state.iterations() * messages);
}
BENCHMARK(task_ping_pong)->UseRealTime();

// A run loop as actors have it: ten arms, one of them busy.
Task<void> run_loop(Receiver<int> receiver) {
  // Keeps the senders as well as the receivers. If the senders were dropped, the idle arms would
  // complete at once with empty values instead of waiting.
  std::vector<Channel<int>> idle;
  for (int i = 0; i < 9; ++i) idle.push_back(channel<int>(1));
  bool open = true;
  auto ignore = [](auto) {};
  while (open) {
    // Each turn makes ten new futures and drops the nine that lost, so the time per message
    // includes entering and leaving the idle channels. An empty message from the busy one ends the
    // loop.
    co_await select(on(idle[0].receiver.receive(), ignore), on(idle[1].receiver.receive(), ignore),
                    on(idle[2].receiver.receive(), ignore), on(idle[3].receiver.receive(), ignore),
                    on(idle[4].receiver.receive(), ignore), on(idle[5].receiver.receive(), ignore),
                    on(idle[6].receiver.receive(), ignore), on(idle[7].receiver.receive(), ignore),
                    on(idle[8].receiver.receive(), ignore),
                    on(receiver.receive(), [&](auto message) { open = message.has_value(); }));
  }
}

Task<void> feed_run_loop() {
  // With room for 64 messages, the feeder has to wait whenever it gets that far ahead of the loop.
  auto [sender, receiver] = channel<int>(64);
  auto loop = spawn("loop", run_loop(std::move(receiver)));
  for (int i = 0; i < messages; ++i) co_await sender.send(i);
  {
    // Drops the only sender, as in stream(), so that the loop sees the end and can be waited for.
    auto last = std::move(sender);
  }
  co_await loop.wait();
}

void task_run_loop(benchmark::State& state) {
  Runtime runtime({.threads = threads});
  for (auto _ : state) runtime.block_on(feed_run_loop());
  state.SetItemsProcessed(state.iterations() * messages);
}
BENCHMARK(task_run_loop)->UseRealTime();

}  // namespace
}  // namespace async
