/*
 * Exercises the bus through its public senders, with a small summing actor and fakes in the place
 * of real ones. Most cases prepare a TestBus, start it, send messages and then ask for the sum,
 * which shows what arrived and in which order. Others read the recorded statistics, the captured
 * log or the elapsed time, which is compared exactly.
 */
#include "bus/bus.h"

#include <gmock/gmock.h>

#include "async/join.h"
#include "async/testing.h"
#include "bus/testing.h"
#include "events/capture.h"
#include "stats/recording.h"

namespace bus {
namespace {

using namespace std::chrono_literals;
using async::Task;
using testing::Contains;
using testing::HasSubstr;
using enum RequestError::Kind;

struct Announced {
  static constexpr auto kind = ActorUpdateName::VnetChanged;
  int number;
};
// Cannot be copied, so this also shows that a command is moved all the way to its handler.
struct Add {
  static constexpr auto kind = ActorCommand::Api;
  std::unique_ptr<int> amount;
};
// Shares its kind with Add and Stop; the inbox tells them apart by their C++ type.
struct Crash {
  static constexpr auto kind = ActorCommand::Api;
};
struct Stop {
  static constexpr auto kind = ActorCommand::Api;
  ActorRunResult result;
};
struct GetSum {
  static constexpr auto kind = ActorRequest::GetInFlightApiRequests;
  using Answer = int;
};
struct Ping {
  static constexpr auto kind = ActorRequest::WatchdogTick;
  using Answer = void;
};

class Adder : public Actor {
 public:
  explicit Adder(int first, async::Duration cleaning_up = 0s)
      : Actor(ActorName::Api), sum_(first), cleaning_up_(cleaning_up) {
    inbox.handle(this, &Adder::on_announced);
    inbox.handle(this, &Adder::on_add);
    inbox.handle(this, &Adder::on_get_sum);
    inbox.handle([](Crash) { throw std::runtime_error("out of fingers"); });
    inbox.handle([this](Stop command) { stop(command.result); });
  }

 private:
  Task<> run() override {
    while (inbox.is_open()) co_await async::select(inbox.next());
    // Stands for an actor's cleaning up after its inbox has closed, which shutdown must wait for.
    co_await async::sleep(cleaning_up_);
  }
  void on_announced(const Announced& update) { sum_ += update.number; }
  Task<> on_add(Add command) {
    // Gives later messages a chance to overtake, which they must not: the loop waits for this
    // task.
    co_await async::sleep(1ms);
    sum_ += *command.amount;
  }
  int on_get_sum(GetSum) const { return sum_; }

  int sum_;
  async::Duration cleaning_up_;
};

// Its argument cannot be copied into a factory, so it can be registered only because
// `can_reinitialize` is false.
struct VitalAdder : Adder {
  static constexpr bool can_reinitialize = false;
  explicit VitalAdder(std::unique_ptr<int> first) : Adder(*first) {}
};

Task<int> answer_after(async::Duration time) {
  co_await async::sleep(time);
  co_return 7;
}

std::optional<double> gauge(const stats::Recording& recording, std::string name,
                            std::vector<stats::Label> labels = {}) {
  labels.insert(labels.begin(), {"component", "message_bus"});
  return recording.recorder().get_gauge_value({std::move(name), std::move(labels)});
}

ASYNC_TEST(Bus, DeliversAllSortsInOrderAlsoWhatWasSentBeforeItRan) {
  TestBus bus;
  co_await send_update(Announced{1});
  co_await send(Add{std::make_unique<int>(20)});
  // Still hears the update sent above, since nothing is routed before start().
  auto heard = bus.listen<Announced>();
  bus.add<Adder>(300);
  bus.start();

  // 300 at the start, 1 from the update and 20 from the command; 301 would mean that the question
  // overtook on_add().
  EXPECT_EQ((co_await ask(GetSum{})).value(), 321);
  EXPECT_EQ((co_await heard.receive())->number, 1);
  EXPECT_EQ(heard.size(), 0u);
}

ASYNC_TEST(Bus, RefusesASecondActorOfOneNameAndASecondBus) {
  TestBus bus;
  bus.add<Adder>(1);
  EXPECT_EQ(bus.bus().register_actor<Adder>(2).error().to_text(),
            "'api' is already registered as an actor");
  EXPECT_THROW(Bus(), std::logic_error);
  bus.start();
  // The refused registration has left the first actor as it was.
  EXPECT_EQ((co_await ask(GetSum{})).value(), 1);
}

ASYNC_TEST(Bus, ARequestFailsAtOnceWhenNoAnswerCanCome) {
  stats::Recording recording;
  auto start = async::now();
  EXPECT_EQ((co_await ask(Ping{})).error().kind, RecvChannelClosed);

  TestBus bus;
  bus.fake([](Crash) {});  // the actor of GetSum, which does not handle it
  bus.start();
  // No actor is registered for Ping, so the bus drops it. GetSum below does reach an actor, but
  // finds no handler there. Both give the same error.
  EXPECT_EQ((co_await ask(Ping{})).error().kind, RequestTimedOut);
  EXPECT_EQ((co_await ask(GetSum{})).error().kind, RequestTimedOut);
  co_await bus.stop();
  EXPECT_FALSE(co_await send(Crash{}));
  EXPECT_EQ(try_send(Crash{}), async::TrySend::closed);

  // No time has passed, so despite their name the RequestTimedOut errors did not come from
  // waiting.
  EXPECT_EQ(async::now(), start);
  std::vector<std::string> recorded;
  for (const auto& histogram : recording.recorder().export_histograms().histograms) {
    // Four labels mark the bus's own series. The first Ping met no bus, so "duration_in_bus" must
    // come from the second.
    if (histogram.labels.size() == 4 && histogram.labels[2].value == "watchdog_tick")
      recorded.push_back(histogram.name + " " + histogram.labels[3].value);
  }
  EXPECT_THAT(recorded,
              testing::UnorderedElementsAre("send_duration receiver_closed", "rtt sender_closed",
                                            "duration_in_bus success"));
}

ASYNC_TEST(Bus, DeferredAnswersHoldUpNobodyAndMayComeTooLate) {
  TestBus bus;
  // Returns at once and leaves the answer to a task of its own, so the loop is free for the next
  // request.
  bus.fake([](GetSum, Reply<GetSum> reply) { std::move(reply).defer(answer_after(1500ms)); });
  bus.fake([](Ping) -> error::Result<> { return std::unexpected("no pulse"); });
  bus.start();

  auto start = async::now();
  auto [hasty, patient] = co_await async::join(ask(GetSum{}), ask(GetSum{}, no_timeout));
  EXPECT_EQ(hasty.error().kind, RequestTimedOut);
  EXPECT_EQ(patient.value(), 7);
  // Both answers were prepared side by side; one after the other they would have taken 3s.
  EXPECT_EQ(async::now() - start, 1500ms);
  EXPECT_EQ((co_await ask(Ping{})).error().to_text(), "Other: no pulse");
}

ASYNC_TEST(Bus, SendersOfOneSortWaitWhileItIsFull) {
  stats::Recording recording;
  auto depth = [&] {
    return gauge(recording, "queue_depth", {{"type", "command"}, {"name", "api_request"}});
  };
  TestBus bus;
  // The bus has not started, so nothing leaves the queue and the 1000 places fill up.
  for (int i = 0; i < 1000; ++i) EXPECT_EQ(try_send(Crash{}), async::TrySend::sent);
  EXPECT_EQ(try_send(Crash{}), async::TrySend::full);
  EXPECT_FALSE(co_await async::timeout(1min, send(Crash{})));
  // The send that was given up above must not stay in the count.
  EXPECT_EQ(depth(), 1000);
  // Updates have room of their own, which full commands do not take away.
  EXPECT_TRUE(co_await send_update(Announced{1}));

  auto waiting = async::spawn("sender", send(Crash{}));
  bus.start();
  EXPECT_EQ((co_await waiting.wait()).value(), true);
  // Lets the bus take the last message, with which its count goes.
  co_await async::sleep(1ms);
  EXPECT_EQ(depth(), 0);
}

ASYNC_TEST(Bus, RestartsAnActorAndPausesAfterAShortLife) {
  stats::Recording recording;
  events::Capture log("actor_framework::bus");
  TestBus bus;
  bus.add<Adder>(10);
  bus.start();

  // The first life is under the limit of 1s and brings a pause, the second is just over it. The
  // second is measured correctly because the first round ends exactly when the pause does.
  for (auto [life, pause] : {std::pair{500ms, 1000ms}, {1001ms, 0ms}}) {
    co_await async::sleep(life);
    auto crashed = async::now();
    co_await send(Crash{});
    // Gives the bus time to replace the actor; an update sent earlier could land in the old queue
    // and be lost.
    co_await async::sleep(1ms);
    co_await send_update(Announced{5});
    // 10 from the copied argument plus 5 from the update, which waited in the new queue during the
    // pause. The second round gives 15 again, not 20, as no state survives a restart.
    EXPECT_EQ((co_await ask(GetSum{}, 2s)).value(), 15);
    // Without a pause, what remains is the 1ms slept above.
    EXPECT_EQ(async::now() - crashed, std::max(pause, 1ms));
  }
  EXPECT_EQ(gauge(recording, "current_actors"), 1);
  EXPECT_THAT(recording.text(), HasSubstr("reinitializations (count = 2)"));
  EXPECT_THAT(log.lines(), Contains(HasSubstr("reinitializing too quickly")).Times(1));
  EXPECT_THAT(log.lines(), Contains(HasSubstr("Last init: 500ms ago, total: 1")));
  EXPECT_THAT(log.lines(), Contains(HasSubstr("out of fingers))) can_reinit=true")));
}

ASYNC_TEST(Bus, EndsWithAnActorThatCannotBeRestarted) {
  using enum ActorRunResult::Kind;
  for (auto [kind, expected] :
       {std::pair{RunLoopExhausted, "ActorError((api, Run Loop Exhausted))"},
        {ShutdownPanic, "ShutdownPanic(UserSessionEventStream)"}}) {
    TestBus bus;
    bus.add<VitalAdder>(std::make_unique<int>(0));
    bus.start();
    // The result given to stop() wins over the one that run_actor() would derive from the closed
    // inbox.
    co_await send(Stop{{kind}});
    EXPECT_EQ((co_await bus.ended()).to_text(), expected);
  }
}

ASYNC_TEST(Bus, GoesOnWithoutAnActorThatWasCancelled) {
  TestBus bus;
  bus.add<VitalAdder>(std::make_unique<int>(0));
  bus.fake([](Ping) {});
  bus.start();
  co_await send(Stop{{ActorRunResult::Kind::Cancelled}});
  co_await async::sleep(1ms);
  // The actor is gone, yet the answer to Ping shows that the bus still runs.
  EXPECT_FALSE(co_await ask(GetSum{}));
  EXPECT_TRUE(co_await ask(Ping{}));
}

ASYNC_TEST(Bus, ShutdownWaitsForActorsButNotForEver) {
  // Cleaning up for 2s is waited for in full; 3600s is cut off at the 5s of shutdown_grace.
  for (auto [cleaning_up, waited] : {std::pair{2s, 2s}, {3600s, 5s}}) {
    TestBus bus;
    bus.add<Adder>(0, cleaning_up);
    bus.start();
    auto start = async::now();
    EXPECT_EQ((co_await bus.stop()).kind, BusRunResult::Kind::Shutdown);
    EXPECT_EQ(async::now() - start, waited);
  }
}

Task<> announce_ones(int count) {
  for (int i = 0; i < count; ++i) co_await send_update(Announced{1});
}

ASYNC_TEST_ON_THREADS(Bus, LosesNothingOfManySenders) {
  TestBus bus;
  bus.add<Adder>(0);
  bus.start();
  std::vector<async::TaskHandle<>> senders;
  for (int i = 0; i < 8; ++i) senders.push_back(async::spawn("sender", announce_ones(2000)));
  // The question may be sent only after the last update, or the sum could fall short.
  for (auto& sender : senders) co_await sender.wait();
  // 8 senders with 2000 updates of 1 each.
  EXPECT_EQ((co_await ask(GetSum{}, no_timeout)).value(), 16000);
}

}  // namespace
}  // namespace bus
