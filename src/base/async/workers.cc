#include "async/workers.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <condition_variable>
#include <optional>
#include <thread>
#include <vector>

#include "async/task_core.h"
#include "ring/queue.h"

namespace async::detail {

namespace asio = boost::asio;

namespace {

using Tasks = ring::Queue<TaskRef>;

constexpr auto patrol_period = std::chrono::milliseconds(1);
// A worker that gets through fewer tasks than this between two patrols loses those that wait for
// it.
constexpr std::uint64_t least_pace = 8;
// Then the thread turns to the reactor, or two tasks that talk could keep it for ever.
constexpr int most_in_a_row = 128;

struct alignas(64) Worker {
  TaskRef take_next() {
    std::lock_guard lock(mutex);
    if (kept.empty()) return {};
    ++taken;
    return kept.pop_front();
  }

  void run_kept() {
    for (int count = 0; count < most_in_a_row; ++count) {
      const TaskRef task = take_next();
      if (!task.get()) return;
      task.get()->run();
    }
  }

  bool has_tasks() {
    std::lock_guard lock(mutex);
    return has_tasks_locked();
  }
  bool has_tasks_locked() const { return !kept.empty() || !yielded.empty(); }

  void queue_yielded() {
    std::lock_guard lock(mutex);
    queue_yielded_locked();
  }
  void queue_yielded_locked() {
    while (!yielded.empty()) kept.push_back(yielded.pop_front());
  }

  Workers::Pool* pool = nullptr;

  std::mutex mutex;  // of the rest, which the patrol looks at
  Tasks kept;
  Tasks yielded;  // until the reactor has been asked
  std::uint64_t taken = 0;
  std::optional<std::uint64_t> taken_at_last_patrol;  // if that found tasks here
};

thread_local Worker* this_worker = nullptr;

}  // namespace

// No task and no event may wait for a thread that sleeps. Only two things wake one: an event wakes
// the thread that waits in the reactor, and the patrol wakes a thread that rests. Between any two
// operations of the functions below, this holds:
//
//   While a worker has tasks in its queue or the reactor is free, `patrol_is_due` is set, or the
//   patrol has cleared it and has yet to look.
//
// Three rules keep it so:
// - Whoever queues a task or leaves the reactor calls schedule_patrol() afterwards. Where that
// finds
//   the flag set, the patrol clears it later, and so looks later still.
// - The patrol clears the flag first and then looks. It sets the flag again when it finds work or a
//   free reactor. A reactor that is taken needs no patrol: its thread schedules one on leaving.
// - `is_called` stays set until a thread takes it, so a call also reaches one that is about to
// rest.
//   That thread has found its own queue empty, and nobody else adds to it.
//
// A single worker has no patrol and needs none: the reactor is always free for it, so it never
// rests.
struct Workers::Pool {
  Pool(asio::io_context& context, unsigned count) : io(context), workers(count) {}

  // ---- On the threads of the workers ----

  void work(Worker& worker) {
    this_worker = &worker;
    worker.pool = this;
    while (!is_stopping) {
      const bool has_tasks = worker.has_tasks();
      if (!visit_reactor(/*may_wait=*/!has_tasks) && !has_tasks) rest();
      worker.queue_yielded();
      worker.run_kept();
    }
  }

  // Takes one event; its handler runs no tasks, but hands them to this thread. False when another
  // thread is there.
  bool visit_reactor(bool may_wait) {
    if (reactor_is_taken.exchange(true)) return false;
    may_wait ? io.run_one() : io.poll_one();
    ++reactor_visits;
    reactor_is_taken = false;
    schedule_patrol();
    return true;
  }

  void rest() {
    std::unique_lock lock(rest_mutex);
    called.wait(lock, [this] { return is_stopping || std::exchange(is_called, false); });
  }

  // ---- On any thread ----

  void post(Tasks Worker::* queue, TaskRef task) {
    Worker* worker = this_worker;
    if (!worker || worker->pool != this) return offer(std::move(task));
    std::unique_lock lock(worker->mutex);
    (worker->*queue).push_back(std::move(task));
    lock.unlock();
    schedule_patrol();
  }

  void offer(TaskRef task) {
    asio::post(io,
               [this, task = std::move(task)]() mutable { post(&Worker::kept, std::move(task)); });
  }

  // A single worker has no patrol, which so stays due for ever.
  void schedule_patrol() {
    if (patrol_is_due || patrol_is_due.exchange(true)) return;
    std::lock_guard lock(rest_mutex);
    patrol_scheduled.notify_one();
  }

  void stop() {
    std::unique_lock lock(rest_mutex);
    is_stopping = true;
    lock.unlock();
    called.notify_all();
    patrol_scheduled.notify_one();
    io.stop();
    threads.clear();
  }

  // ---- On the thread of the patrol ----

  void patrol() {
    while (wait_for_patrol()) {
      const std::uint64_t visits = reactor_visits;
      std::this_thread::sleep_for(patrol_period);
      // The flag goes first: whatever happens after the looks below schedules the next patrol.
      patrol_is_due = false;
      for (Worker& worker : workers) look_after(worker);
      if (reactor_is_taken) continue;
      if (reactor_visits == visits) call_a_worker();
      schedule_patrol();
    }
  }

  bool wait_for_patrol() {
    std::unique_lock lock(rest_mutex);
    patrol_scheduled.wait(lock, [this] { return is_stopping || patrol_is_due; });
    return !is_stopping;
  }

  void look_after(Worker& worker) {
    std::unique_lock lock(worker.mutex);
    auto before = std::exchange(worker.taken_at_last_patrol, std::nullopt);
    if (!worker.has_tasks_locked()) return;
    if (!before || worker.taken - *before >= least_pace) {
      worker.taken_at_last_patrol = worker.taken;
      return schedule_patrol();
    }
    worker.queue_yielded_locked();
    Tasks waiting = std::exchange(worker.kept, {});
    lock.unlock();
    while (!waiting.empty()) offer(waiting.pop_front());
  }

  void call_a_worker() {
    std::lock_guard lock(rest_mutex);
    is_called = true;
    called.notify_one();
  }

  asio::io_context& io;
  std::vector<Worker> workers;
  std::atomic<bool> is_stopping = false;
  std::atomic<bool> reactor_is_taken = false;
  std::atomic<std::uint64_t> reactor_visits = 0;
  std::atomic<bool> patrol_is_due = false;

  std::mutex rest_mutex;
  std::condition_variable patrol_scheduled;
  std::condition_variable called;
  bool is_called = false;  // guarded by rest_mutex

  std::vector<std::jthread> threads;
};

Workers::Workers(asio::io_context& io, unsigned count) : pool_(std::make_unique<Pool>(io, count)) {
  for (Worker& worker : pool_->workers)
    pool_->threads.emplace_back(&Pool::work, pool_.get(), std::ref(worker));
  if (count > 1) pool_->threads.emplace_back(&Pool::patrol, pool_.get());
}

Workers::~Workers() { stop(); }

void Workers::stop() { pool_->stop(); }

void Workers::post(TaskRef task) { pool_->post(&Worker::kept, std::move(task)); }

void Workers::post_again(TaskRef task) { pool_->post(&Worker::yielded, std::move(task)); }

}  // namespace async::detail
