/*
 * Puts a loop that takes 60 ms over each message behind a ConnectionCommander and checks how long
 * its requests wait for a reply, then drops that loop and checks that a request fails with no time
 * passing.
 */
#include "tunnel_loop/commander.h"

#include <gmock/gmock.h>

#include "async/spawn.h"
#include "async/testing.h"
#include "events/capture.h"

namespace tunnel_loop {
namespace {

using namespace std::chrono_literals;

async::Task<> answer_slowly(async::Receiver<ConnectionMessage> messages) {
  while (auto message = co_await messages.receive()) {
    co_await async::sleep(60ms);
    if (auto* flush = std::get_if<message::FlushConnectionLog>(&*message)) flush->reply.send(true);
    if (auto* stats = std::get_if<message::Stats>(&*message)) stats->reply.send({{}});
  }
}

ASYNC_TEST(ConnectionCommander, WaitsLongOnlyForAFlushAndNotAtAllForALoopThatIsGone) {
  events::Capture log("tunnel_loop");
  auto [sender, receiver] = async::channel<ConnectionMessage>(4);
  ConnectionCommander commander(sender);
  auto loop = async::spawn("loop", answer_slowly(std::move(receiver)));
  EXPECT_FALSE(co_await commander.stats());
  // The stats request before it gave up early while the loop was still at work on it, so the flush
  // waits out the rest of that sleep and then its own 60 ms.
  EXPECT_EQ(co_await commander.flush_connection_log(), true);

  loop = {};
  auto before = async::now();
  EXPECT_FALSE(co_await commander.set_frequent_connection_stats(true));
  EXPECT_EQ(async::now(), before);
  EXPECT_THAT(log.lines(),
              testing::ElementsAre(testing::EndsWith("Timed out waiting for stats response")));
}

}  // namespace
}  // namespace tunnel_loop
