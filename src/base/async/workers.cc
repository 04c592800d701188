#include "async/workers.h"

#include <boost/asio/defer.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <vector>

#include "async/task_core.h"

namespace async::detail {

namespace asio = boost::asio;

namespace {

constexpr auto patrol_period = std::chrono::milliseconds(1);
// Then the thread turns to the common queue, or two tasks that talk could keep it for ever.
constexpr int most_kept_in_a_row = 32;

struct alignas(64) Worker {
  // Takes the kept task with its reference.
  TaskRef take() {
    TaskCore* task = kept.exchange(nullptr);
    if (!task) return {};
    TaskRef taken(task);
    task->release();
    return taken;
  }

  Workers::Pool* pool = nullptr;
  std::atomic<TaskCore*> kept = nullptr;  // set by the worker alone; the patrol may take it
  bool runs_task = false;                 // else a handler of the reactor, which is short
  bool has_deferred = false;              // since its last task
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
    for (int i = 0; task.get() && i <= most_kept_in_a_row; ++i) {
      task.get()->run();
      task = worker.take();
    }
    worker.runs_task = worker.has_deferred = false;
    if (task.get()) defer(std::move(task));
  }

  void keep(Worker& worker, TaskCore& task) {
    task.acquire();
    worker.kept = &task;
    if (!patrol_is_due && !patrol_is_due.exchange(true)) schedule_patrol();
  }

  void schedule_patrol() {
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
      if (TaskRef task = worker.take(); task.get()) offer(std::move(task));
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
  if (worker->runs_task) {
    if (!worker->kept.load(std::memory_order_relaxed)) return pool_->keep(*worker, *task.get());
  } else if (!std::exchange(worker->has_deferred, true)) {
    return pool_->defer(std::move(task));
  }
  pool_->offer(std::move(task));
}

}  // namespace async::detail
