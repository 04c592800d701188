/*
 * Drives channels, locks, signals, cancellation and task sets from coroutines, to see who is
 * woken, in what order, and what is left when an end or a waiter goes away. A wait that must not
 * complete is put in timeout(), which then gives nothing. Spawned tasks get a sleep in which to
 * reach their own wait before they are checked. Coroutine lambdas are static and take what they
 * use as parameters: those live in the coroutine's frame, whereas captures would go with the
 * lambda.
 */
#include "async/channel.h"

#include "async/broadcast.h"
#include "async/cancellation.h"
#include "async/join.h"
#include "async/locks.h"
#include "async/notify.h"
#include "async/oneshot.h"
#include "async/select.h"
#include "async/task_set.h"
#include "async/testing.h"
#include "async/watch.h"

namespace async {
namespace {

using namespace std::chrono_literals;

ASYNC_TEST(Channel, HoldsBackSendersWhenFull) {
  auto [sender, receiver] = channel<int>(2);
  EXPECT_EQ(sender.try_send(1), TrySend::sent);
  EXPECT_TRUE(co_await sender.send(2));
  EXPECT_EQ(sender.try_send(3), TrySend::full);

  // A send that gave up has sent nothing, and left its place in the queue to the next.
  EXPECT_FALSE(co_await timeout(1s, sender.send(3)));
  auto waiting = spawn("sender", [](Sender<int> waits) static -> Task<bool> {
    co_return co_await waits.send(4);
  }(sender));
  co_await sleep(1s);
  EXPECT_FALSE(waiting.ended());
  // Frees one of the two places, which goes to the waiting 4. It lines up behind 2, so 1, 2 and 4
  // arrive, and the abandoned 3 never does.
  EXPECT_EQ(co_await receiver.receive(), 1);
  EXPECT_TRUE(*co_await waiting.wait());
  EXPECT_EQ(co_await receiver.receive(), 2);
  EXPECT_EQ(co_await receiver.receive(), 4);
  EXPECT_EQ(receiver.try_receive(), std::nullopt);
}

ASYNC_TEST(Channel, KeepsReservedPlaces) {
  auto [sender, receiver] = channel<std::string>(1);
  auto slot = co_await sender.reserve();
  CO_ASSERT(slot);
  std::string text = "kept";
  // The reserved slot takes the only place, though nothing has been sent yet. A refused try_send()
  // must not move from its argument, so the text is still there.
  EXPECT_EQ(sender.try_send(std::move(text)), TrySend::full);
  EXPECT_EQ(text, "kept");  // NOLINT(bugprone-use-after-move)
  EXPECT_TRUE(std::move(*slot).send("reserved"));
  EXPECT_EQ(co_await receiver.receive(), "reserved");
  {
    auto unused = co_await sender.reserve();
  }
  EXPECT_EQ(sender.try_send("free again"), TrySend::sent);
}

ASYNC_TEST(Channel, EndsWithEitherSide) {
  auto [sender, receiver] = channel<int>(8);
  auto second = sender;
  sender.try_send(1);
  {
    auto gone = std::move(sender);
  }
  EXPECT_EQ(second.try_send(2), TrySend::sent);
  // The watcher holds a sender of its own, so the channel outlives second. Its closed() is about
  // the receiver's side and must not complete because other senders went.
  auto closing = spawn("close watcher", [](Sender<int> watched) static -> Task<void> {
    co_await watched.closed();
  }(second));
  {
    auto gone = std::move(second);
  }
  co_await sleep(1s);
  EXPECT_FALSE(closing.ended());

  receiver.close();
  EXPECT_TRUE(co_await closing.wait());
  // Values that were sent before the close can still be received.
  EXPECT_EQ(co_await receiver.receive(), 1);
  EXPECT_EQ(co_await receiver.receive(), 2);
  EXPECT_EQ(co_await receiver.receive(), std::nullopt);
}

ASYNC_TEST(Channel, TellsWhoeverWaitsWhenTheReceiverClosesOrIsReplaced) {
  auto [sender, receiver] = channel<int>(1);
  // Awaited twice as the same object: the timeout that runs out leaves the future usable, and the
  // close must then complete it.
  auto receiving = receiver.receive();
  EXPECT_FALSE(co_await timeout(1s, receiving));
  receiver.close();
  EXPECT_TRUE(co_await timeout(1s, receiving));

  auto old = channel<int>(1);
  auto next = channel<int>(1);
  // Drops the receiver that old had, which closes old's sender. The receiver of next lives on in
  // old, so next's sender stays open.
  old.receiver = std::move(next.receiver);
  EXPECT_TRUE(old.sender.is_closed());
  EXPECT_FALSE(next.sender.is_closed());
}

ASYNC_TEST(Oneshot, TellsEachSideWhenTheOtherHasGone) {
  auto answered = oneshot<int>();
  EXPECT_TRUE(answered.sender.send(5));
  EXPECT_EQ(co_await answered.receiver.receive(), 5);

  auto dropped = oneshot<int>();
  {
    auto gone = std::move(dropped.sender);
  }
  EXPECT_EQ(co_await dropped.receiver.receive(), std::nullopt);

  auto unwanted = oneshot<int>();
  {
    auto gone = std::move(unwanted.receiver);
  }
  co_await unwanted.sender.closed();
  EXPECT_FALSE(unwanted.sender.send(1));
}

ASYNC_TEST(Watch, ShowsTheLatestValueOnce) {
  auto [sender, receiver] = watch(0);
  EXPECT_FALSE(co_await timeout(1s, receiver.changed()));
  sender.send(1);
  sender.send(2);
  EXPECT_TRUE(co_await receiver.changed());
  EXPECT_EQ(receiver.latest(), 2);
  EXPECT_FALSE(receiver.has_changed());
  sender.modify([](int&) { return false; });
  EXPECT_FALSE(receiver.has_changed());

  auto reached = spawn("waits for ten", [](WatchReceiver<int> follower) static -> Task<int> {
    co_return (co_await follower.wait_for([](int value) { return value >= 10; })).value_or(-1);
  }(receiver));
  // The sleep after each send lets the follower see 12 before 3 replaces it. Sent in one go, only
  // 3 would be left to see, and the follower would wait on.
  for (int value : {5, 12, 3}) {
    sender.send(value);
    co_await sleep(1s);
  }
  EXPECT_EQ(co_await reached.wait(), 12);

  {
    auto gone = std::move(sender);
  }
  // This receiver has not looked since 2, so the last value, 3, still counts as a change after the
  // sender has gone. Only the second wait tells of the end.
  EXPECT_TRUE(co_await receiver.changed());
  EXPECT_FALSE(co_await receiver.changed());
}

ASYNC_TEST(Broadcast, TellsASlowReceiverWhatItMissed) {
  BroadcastSender<int> sender(3);
  auto fast = sender.subscribe();
  auto slow = sender.subscribe();
  for (int i = 0; i < 5; ++i) {
    sender.send(i);
    EXPECT_EQ((co_await fast.receive()).value(), i);
  }
  // Room for three values leaves 2, 3 and 4 of the five, so 0 and 1 are reported as missed before
  // the rest arrives.
  EXPECT_EQ((co_await slow.receive()).error().missed, 2u);
  for (int i = 2; i < 5; ++i) EXPECT_EQ((co_await slow.receive()).value(), i);
  {
    auto gone = std::move(sender);
  }
  // An error with nothing missed is how the end of the broadcast shows.
  EXPECT_EQ((co_await slow.receive()).error().missed, 0u);
}

ASYNC_TEST(Broadcast, KeepsOnlyWhatSomebodyAwaits) {
  BroadcastSender<std::shared_ptr<int>> sender(100);
  auto value = std::make_shared<int>();
  auto send_ten = [&] {
    for (int i = 0; i < 10; ++i) sender.send(value);
  };
  send_ten();
  EXPECT_EQ(value.use_count(), 1);
  auto fast = sender.subscribe();
  {
    auto slow = sender.subscribe();
    send_ten();
    for (int i = 0; i < 10; ++i) EXPECT_TRUE(co_await fast.receive());
    EXPECT_TRUE(co_await slow.receive());
    // One owner is value itself; the other nine are what slow has yet to receive. Since fast has
    // taken all ten, none is kept once slow goes.
    EXPECT_EQ(value.use_count(), 1 + 9);
  }
  EXPECT_EQ(value.use_count(), 1);
  send_ten();
  EXPECT_TRUE(co_await fast.receive());
  EXPECT_EQ(value.use_count(), 1 + 9);
}

// A value that a broadcast drops for its age may use that broadcast in its destructor.
ASYNC_TEST(Broadcast, DestroysOldValuesWithoutItsLock) {
  struct Subscriber {
    BroadcastSender<std::shared_ptr<Subscriber>>* channel;
    ~Subscriber() { (void)channel->subscribe(); }
  };
  BroadcastSender<std::shared_ptr<Subscriber>> sender(1);
  auto slow = sender.subscribe();
  sender.send(std::make_shared<Subscriber>(&sender));
  // With room for one value, this pushes out the Subscriber, whose destructor calls subscribe();
  // if send() still held the lock then, it would wait for itself. A null pointer has no such
  // destructor to run later.
  sender.send(nullptr);
  co_return;
}

// A signal or permit that reaches a waiter which is dropped before it runs belongs to the next.
ASYNC_TEST(Notify, PassesOnWhatALostWaiterWasGiven) {
  Notify notify;
  Semaphore semaphore(0);
  auto both = [](Notify* signal, Semaphore* permits) static -> Task<void> {
    co_await join(signal->notified(), permits->acquire());
  };
  auto lost = spawn("lost", both(&notify, &semaphore));
  auto next = spawn("next", both(&notify, &semaphore));
  co_await sleep(1s);
  // The lost task is first in both queues, so the signal and the permit go to it. The next one can
  // finish only if both are handed on.
  notify.notify_one();
  semaphore.add(1);
  lost = {};  // was woken, but has not run since
  EXPECT_TRUE(co_await timeout(1s, next.wait()));
  EXPECT_EQ(semaphore.available(), 1u);

  // Reaches only those who wait now and leaves nothing for a later notified(). A notify_one()
  // without a waiter is remembered, but only once: the two calls below serve one wait.
  notify.notify_waiting();
  EXPECT_FALSE(co_await timeout(1s, notify.notified()));
  notify.notify_one();
  notify.notify_one();
  EXPECT_TRUE(co_await timeout(1s, notify.notified()));
  EXPECT_FALSE(co_await timeout(1s, notify.notified()));
}

ASYNC_TEST(Semaphore, ServesInOrderAndEndsWaitsWhenClosed) {
  Semaphore semaphore(1);
  std::string order;
  auto take = [](Semaphore* from, std::size_t count, std::string* log,
                 char name) static -> Task<void> {
    if (auto permit = co_await from->acquire(count)) {
      *log += name;
      co_await sleep(1s);
    } else {
      *log += '-';
    }
  };
  auto one = spawn("one", take(&semaphore, 1, &order, 'a'));
  auto two = spawn("two", take(&semaphore, 2, &order, 'b'));  // can never be had with one permit
  auto three = spawn("three", take(&semaphore, 1, &order, 'c'));
  co_await sleep(5s);
  // By now the first task has returned its permit, but the second needs two and the third may not
  // overtake it. Nor may try_acquire(), though one permit is free.
  EXPECT_EQ(order, "a");
  EXPECT_FALSE(semaphore.try_acquire());
  semaphore.add(1);
  co_await three.wait();
  EXPECT_EQ(order, "abc");
  auto last = spawn("last", take(&semaphore, 9, &order, 'd'));
  co_await sleep(1s);
  semaphore.close();
  co_await last.wait();
  EXPECT_EQ(order, "abc-");
}

ASYNC_TEST(Locks, LetReadersInWhenAWriterGivesUp) {
  RwLock<int> value(7);
  auto first = co_await value.read();
  auto write = [](RwLock<int>* shared) static -> Task<bool> {
    co_return (co_await timeout(2s, shared->write())).has_value();
  };
  auto writer = spawn("writer", write(&value));
  co_await sleep(1s);
  // The writer waits behind first until about 2s, and new readers queue behind the writer. The try
  // from 1s to 1.5s therefore fails; the next gets in when the writer gives up, with first still
  // held.
  EXPECT_FALSE(co_await timeout(500ms, value.read()));
  EXPECT_TRUE(co_await timeout(5s, value.read()));
  EXPECT_EQ(co_await writer.wait(), false);
}

ASYNC_TEST_ON_THREADS(Locks, KeepWritersAloneAcrossWaits) {
  RwLock<std::pair<int, int>> value(0, 0);
  Mutex<int> odd;
  auto write = [](RwLock<std::pair<int, int>>* shared) static -> Task<void> {
    for (int i = 0; i < 200; ++i) {
      auto pair = co_await shared->write();
      ++pair->first;
      // Suspends while the two halves differ, so a reader let in here would count a mismatch in
      // odd.
      co_await sleep(1us);
      ++pair->second;
    }
  };
  auto read = [](RwLock<std::pair<int, int>>* shared, Mutex<int>* wrong) static -> Task<void> {
    for (int i = 0; i < 200; ++i) {
      auto pair = co_await shared->read();
      if (pair->first != pair->second) ++*co_await wrong->lock();
    }
  };
  std::vector<Task<void>> tasks;
  for (int i = 0; i < 4; ++i) {
    tasks.push_back(write(&value));
    tasks.push_back(read(&value, &odd));
  }
  TaskSet<> set;
  for (auto& task : tasks) set.spawn("worker", std::move(task));
  while (!set.empty()) co_await set.next();
  EXPECT_EQ(*co_await odd.lock(), 0);
  EXPECT_EQ((co_await value.read())->second, 800);
}

ASYNC_TEST(CancellationToken, ReachesItsChildrenButNotItsParent) {
  CancellationToken parent;
  auto child = parent.child();
  auto other = parent.child();
  child.cancel();
  EXPECT_TRUE(child.is_cancelled());
  EXPECT_FALSE(parent.is_cancelled());
  EXPECT_FALSE(co_await timeout(1s, other.cancelled()));
  {
    CancelGuard guard(parent);
  }
  EXPECT_TRUE(co_await timeout(1s, other.cancelled()));
  EXPECT_TRUE(parent.child().is_cancelled());
}

ASYNC_TEST(CancellationToken, ReachesGrandchildrenWhoseParentHasGone) {
  CancellationToken first;
  // The token in the middle is a temporary that is gone after this statement, so the cancellation
  // has to get past it.
  auto third = first.child().child();
  first.cancel();
  EXPECT_TRUE(third.is_cancelled());
  co_return;
}

Task<int> end_after(Duration delay, int value) {
  co_await sleep(delay);
  if (value < 0) throw std::runtime_error("negative");
  co_return value;
}

ASYNC_TEST(TaskSet, ReportsEachTaskOnce) {
  TaskSet<int> set;
  set.spawn("slow", end_after(2s, 2));
  set.spawn("bad", end_after(1s, -1));
  auto removed = set.spawn("removed", end_after(0s, 0));
  co_await sleep(0s);
  set.remove(removed);

  // Reports come in the order of ending: bad after 1s, then slow after 2s. The removed task is not
  // reported, and next() on the set that is then empty waits on.
  auto bad = co_await set.next();
  CO_ASSERT(!bad.outcome);
  EXPECT_EQ(bad.name + ": " + bad.outcome.error().text, "bad: negative");
  EXPECT_EQ((co_await set.next()).outcome, 2);
  EXPECT_FALSE(co_await timeout(1s, set.next()));

  // A report that was on its way when the wait was dropped comes again.
  set.spawn("kept", end_after(1s, 3));
  EXPECT_FALSE(co_await timeout(2s, lossy(join(set.next(), sleep(1h)))));
  // The task ended after 1s, but join() was still waiting for its hour when the timeout dropped
  // both at 2s. The set must not count that report as delivered.
  auto kept = co_await timeout(1s, set.next());
  EXPECT_TRUE(kept && kept->outcome == 3);

  set.spawn("endless", end_after(1h, 0));
  set.abort_all();
  auto aborted = co_await set.next();
  EXPECT_TRUE(aborted.outcome.error().aborted);
}

ASYNC_TEST(TaskMap, ReplacesTheTaskOfAKey) {
  TaskMap<int, int> map;
  map.spawn(1, "old", end_after(1s, 10));
  // Takes the place of the old task, which would have ended first with 10 but is not reported.
  map.spawn(1, "new", end_after(2s, 20));
  map.spawn(2, "other", end_after(3s, 30));
  EXPECT_EQ(map.size(), 2u);
  auto first = co_await map.next();
  EXPECT_TRUE(first.key == 1 && first.outcome == 20);
  EXPECT_FALSE(map.contains(1));
  map.remove(2);
  EXPECT_TRUE(map.empty());
}

ASYNC_TEST(TaskMap, ReportsTheTaskOfAKeyThatWasAborted) {
  TaskMap<int, int> map;
  map.spawn(1, "aborted", end_after(1h, 10));
  map.spawn(2, "other", end_after(1s, 20));
  map.abort(1);
  map.abort(3);
  auto aborted = co_await map.next();
  EXPECT_TRUE(aborted.key == 1 && aborted.outcome.error().aborted);
  EXPECT_EQ((co_await map.next()).outcome, 20);
}

}  // namespace
}  // namespace async
