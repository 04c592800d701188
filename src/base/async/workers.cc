#include "async/workers.h"

#include <boost/asio/defer.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <deque>
#include <optional>
#include <vector>

#include "async/task_core.h"

namespace async::detail {

namespace asio = boost::asio;

namespace {

using Tasks = std::deque<TaskRef>;

constexpr auto patrol_period = std::chrono::milliseconds(1);
// A worker that gets through fewer tasks than this between two patrols loses those that wait for
// it.
constexpr std::uint64_t least_pace = 8;
// Then the thread turns to the common queue, or two tasks that talk could keep it for ever.
constexpr int most_in_a_row = 128;

struct alignas(64) Worker {
  TaskRef take_next() {
    std::lock_guard lock(mutex);
    if (kept.empty()) return {};
    TaskRef task = std::move(kept.front());
    kept.pop_front();
    ++taken;
    return task;
  }

  Workers::Pool* pool = nullptr;
  bool runs_task = false;     // else a handler of the reactor, which is short
  bool has_deferred = false;  // since its last task

  std::mutex mutex;  // of the rest, which the patrol looks at
  Tasks kept;
  std::uint64_t taken = 0;
  std::optional<std::uint64_t> taken_at_last_patrol;  // if that found tasks here
};

thread_local Worker* this_worker = nullptr;

}  // namespace

struct Workers::Pool {
  Pool(asio::io_context& context, unsigned count) : io(context), workers(count) {}

  void offer(TaskRef task) {
    asio::post(io, [this, task = std::move(task)]() mutable { run(std::move(task)); });
  }
  // Joins the common queue when the running handler has ended, and wakes no other thread.
  void defer(TaskRef task) {
    asio::defer(io, [this, task = std::move(task)]() mutable { run(std::move(task)); });
  }

  void run(TaskRef task) {
    Worker& worker = *this_worker;
    worker.runs_task = true;
    for (int count = 1; task.get(); ++count) {
      task.get()->run();
      task = count < most_in_a_row ? worker.take_next() : defer_rest(worker);
    }
    worker.runs_task = worker.has_deferred = false;
  }

  // They stay together, whichever thread comes to them.
  TaskRef defer_rest(Worker& worker) {
    std::lock_guard lock(worker.mutex);
    if (worker.kept.empty()) return {};
    asio::defer(io, [this, rest = std::exchange(worker.kept, {})]() mutable {
      for (TaskRef& task : rest) keep(*this_worker, std::move(task));
      run(this_worker->take_next());
    });
    return {};
  }

  void keep(Worker& worker, TaskRef task) {
    {
      std::lock_guard lock(worker.mutex);
      worker.kept.push_back(std::move(task));
    }
    schedule_patrol();
  }

  void schedule_patrol() {
    if (patrol_is_due || patrol_is_due.exchange(true)) return;
    std::lock_guard lock(timer_mutex);
    timer.expires_after(patrol_period);
    timer.async_wait([this](const boost::system::error_code& cancelled) {
      if (!cancelled) patrol();
    });
  }

  // The flag goes first: a task that is kept after the look below schedules the next patrol.
  void patrol() {
    patrol_is_due = false;
    for (Worker& worker : workers) {
      std::unique_lock lock(worker.mutex);
      auto before = std::exchange(worker.taken_at_last_patrol, std::nullopt);
      if (worker.kept.empty()) continue;
      if (before && worker.taken - *before < least_pace) {
        Tasks waiting = std::exchange(worker.kept, {});
        lock.unlock();
        for (TaskRef& task : waiting) offer(std::move(task));
      } else {
        worker.taken_at_last_patrol = worker.taken;
        schedule_patrol();
      }
    }
  }

  asio::io_context& io;
  std::vector<Worker> workers;
  std::atomic<bool> patrol_is_due = false;
  std::mutex timer_mutex;
  asio::steady_timer timer{io};
};

Workers::Workers(asio::io_context& io, unsigned count) : pool_(std::make_unique<Pool>(io, count)) {}

Workers::~Workers() = default;

void Workers::work(unsigned number) {
  this_worker = &pool_->workers[number];
  this_worker->pool = pool_.get();
  pool_->io.run();
}

void Workers::post(TaskRef task) {
  Worker* worker = this_worker;
  if (!worker || worker->pool != pool_.get()) return pool_->offer(std::move(task));
  if (worker->runs_task) return pool_->keep(*worker, std::move(task));
  if (!std::exchange(worker->has_deferred, true)) return pool_->defer(std::move(task));
  pool_->offer(std::move(task));
}

}  // namespace async::detail
