/*
 * Runs small scripts in /bin/sh to check how a Child passes data, reports its end and goes away.
 * Where timing matters, the scripts block in read or sleep. Process ids and pipe ends are taken
 * out of a Child before it is dropped or detached, to watch what happens afterwards.
 */
#include "async/child.h"

#include <csignal>

#include "async/join.h"
#include "async/testing.h"

namespace async {
namespace {

using namespace std::chrono_literals;

Child::Command shell(std::string script) {
  return {.program = "/bin/sh",
          .arguments = {"-c", std::move(script)},
          .environment = {"PATH=/usr/bin:/bin", "GREETING=hello"},
          .input = Child::Stream::pipe,
          .output = Child::Stream::pipe,
          .error = Child::Stream::pipe};
}

ASYNC_TEST_ON_THREADS(Child, ReadsAndWritesWithoutRunningFull) {
  auto child = Child::start(shell("tee /dev/stderr; echo $GREETING"));
  CO_ASSERT(child);
  std::string text(1'000'000, 'x');
  auto write = [](PipeWriter input, std::string all) static -> Task<> {
    EXPECT_TRUE(co_await input.write_all(all));
    EXPECT_TRUE(co_await input.shutdown());
  };
  // A million bytes are more than a pipe usually holds, and tee copies them to both outputs, so
  // writing and both reads must go on together; otherwise child and test could wait for each
  // other. The shutdown in write() lets tee end and echo run.
  auto [written, output, error, status] =
      co_await join(write(std::move(child->input), text), child->output.read_to_end(2'000'000),
                    child->error.read_to_end(2'000'000), child->wait());
  EXPECT_TRUE(*output == text + "hello\n");
  EXPECT_TRUE(*error == text);
  EXPECT_TRUE(status->success());
}

ASYNC_TEST_ON_THREADS(Child, TellsHowItEnded) {
  auto child = Child::start(shell("read line; exit 3"));
  CO_ASSERT(child);
  EXPECT_FALSE(co_await timeout(50ms, child->wait()));
  EXPECT_TRUE(co_await child->input.write_all("go on\n"));
  // An exited child stays in the process table, so the second wait gets the same answer: code 3 in
  // the second byte, 0x300.
  for (int i = 0; i < 2; ++i) {
    auto status = co_await child->wait();
    EXPECT_EQ(status->raw, 0x300);
    EXPECT_EQ(status->code(), 3);
  }
  EXPECT_TRUE(child->signal(SIGKILL));  // too late
  EXPECT_EQ((co_await child->wait())->code(), 3);

  child = Child::start({.program = "/bin/sh", .arguments = {"-c", "echo lost"}});
  CO_ASSERT(child);
  EXPECT_EQ(co_await child->output.read_to_end(100), "");  // there is no pipe

  child = Child::start(shell("read line"));
  CO_ASSERT(child);
  EXPECT_TRUE(child->signal(SIGTERM));
  EXPECT_EQ((co_await child->wait())->signal(), SIGTERM);

  EXPECT_EQ(Child::start({.program = "/nowhere"}).error(), std::errc::no_such_file_or_directory);
}

// A zombie would still take signals.
Task<bool> goes_away(int process) {
  for (int i = 0; i < 500; ++i) {
    // Signal 0 only asks whether the process exists.
    if (::kill(process, 0) != 0) co_return true;
    co_await sleep(10ms);
  }
  co_return false;
}

ASYNC_TEST_ON_THREADS(Child, IsKilledWithItsGroupWhenDropped) {
  auto child = Child::start(shell("sleep 1000 & trap '' TERM; echo ready; sleep 1000"));
  CO_ASSERT(child);
  int process = child->process();
  auto output = std::move(child->output);
  std::uint8_t line[6];
  // These six bytes, "ready" and a newline, arrive only after the trap is set, so SIGTERM could
  // not end the shell. The background sleep holds the pipe too, and so shows whether the whole
  // group was killed.
  EXPECT_TRUE(co_await output.read_exact(line));
  {
    auto dropped = std::move(*child);
  }
  EXPECT_TRUE(co_await goes_away(process));
  // Ends only when nobody holds the pipe any more.
  EXPECT_TRUE(co_await timeout(10s, output.read_to_end(0)));
}

ASYNC_TEST_ON_THREADS(Child, DoesNothingWhileSuspended) {
  auto command = shell("echo done");
  command.suspended = true;
  auto child = Child::start(command);
  CO_ASSERT(child);
  EXPECT_FALSE(co_await timeout(50ms, child->wait()));
  EXPECT_TRUE(child->resume());
  EXPECT_EQ(co_await child->output.read_to_end(100), "done\n");
}

ASYNC_TEST_ON_THREADS(Child, RunsOnWhenDetached) {
  auto child = Child::start(shell("read line; echo alive"));
  CO_ASSERT(child);
  int process = child->process();
  auto input = std::move(child->input);
  auto output = std::move(child->output);
  // Hands the child to reap(), which waits for it; otherwise it would stay a zombie and
  // goes_away() would give false.
  std::move(*child).detach();
  EXPECT_TRUE(co_await input.write_all("go on\n"));
  EXPECT_EQ(co_await output.read_to_end(100), "alive\n");
  EXPECT_TRUE(co_await goes_away(process));
}

}  // namespace
}  // namespace async
