#include "async/runtime.h"

#include <algorithm>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <mutex>
#include <thread>
#include <vector>

#include "async/blocking_pool.h"
#include "async/local_thread.h"
#include "async/reactor.h"
#include "async/timers.h"
#include "async/workers.h"
#include "ring/queue.h"

namespace async {

namespace asio = boost::asio;

namespace {

constinit std::atomic<UncaughtHandler> uncaught_handler = nullptr;

// The base of a runtime's executors. Tasks run as handlers of an io_context.
class IoExecutor : public detail::Executor {
 public:
  explicit IoExecutor(Runtime::Parts& owner) : runtime(owner) {}

  bool is_here() const override {
    auto owner = owner_.load(std::memory_order_relaxed);
    return owner == std::thread::id() || owner == std::this_thread::get_id();
  }
  // The thread that alone may touch the tasks; none: any thread may.
  void set_owner(std::thread::id owner) { owner_.store(owner, std::memory_order_relaxed); }

  Runtime::Parts& runtime;

 private:
  std::atomic<std::thread::id> owner_ = {};
};

// The thread of block_on runs its tasks in the order in which they were woken.
class SerialExecutor final : public IoExecutor {
 public:
  SerialExecutor(Runtime::Parts& owner, asio::io_context& io) : IoExecutor(owner), io_(io) {}

  void post(detail::TaskRef task) override {
    asio::post(io_, [task = std::move(task)] { task.get()->run(); });
  }

 private:
  asio::io_context& io_;
};

// A thread with an event loop of its own runs its tasks when the loop calls poll().
class PolledExecutor final : public IoExecutor {
 public:
  PolledExecutor(Runtime::Parts& owner, std::function<void()> wake)
      : IoExecutor(owner), wake_(std::move(wake)) {
    set_owner(std::this_thread::get_id());
  }

  void post(detail::TaskRef task) override {
    std::lock_guard lock(mutex_);
    woken_.push_back(std::move(task));
    if (!std::exchange(is_awake_, true) && wake_) wake_();
  }

  // Tasks that are woken meanwhile run in the next poll, for which post() has asked.
  void run_woken() {
    std::unique_lock lock(mutex_);
    auto tasks = std::exchange(woken_, {});
    is_awake_ = false;
    lock.unlock();
    while (!tasks.empty()) tasks.pop_front().get()->run();
  }

  void let_go() {
    registry->abort_all();
    std::lock_guard lock(mutex_);
    wake_ = nullptr;
  }

 private:
  std::mutex mutex_;  // of the rest
  std::function<void()> wake_;
  ring::Queue<detail::TaskRef> woken_;
  bool is_awake_ = false;  // the loop has been told and has not come yet
};

class PoolExecutor final : public IoExecutor {
 public:
  PoolExecutor(Runtime::Parts& owner, asio::io_context& io, unsigned threads)
      : IoExecutor(owner), workers(io, threads) {}

  void post(detail::TaskRef task) override { workers.post(std::move(task)); }
  void post_again(detail::TaskRef task) override { workers.post_again(std::move(task)); }

  detail::Workers workers;
};

unsigned thread_count(const Runtime::Options& options) {
  if (options.test_clock || options.on_calling_thread) return 0;
  return options.threads ? options.threads : std::max(1u, std::thread::hardware_concurrency());
}

}  // namespace

// The event loop and the executor for a thread's own tasks. Kept after use: another thread may be
// about to wake a task that has ended here.
struct Runtime::Local {
  explicit Local(Parts& parts);

  asio::io_context own{1};
  asio::executor_work_guard<asio::io_context::executor_type> work{own.get_executor()};
  asio::io_context& io;  // its own, or that of a runtime without workers
  SerialExecutor executor;
};

// Destroyed from the last to the first: when the reactor goes, nothing is left that uses it.
struct Runtime::Parts {
  explicit Parts(Options options);

  asio::io_context io{1};  // one thread at a time runs it
  asio::executor_work_guard<asio::io_context::executor_type> work{io.get_executor()};
  asio::steady_timer alarm{io};
  detail::Timers timers{[this](Instant earliest) { set_alarm(earliest); }};
  std::optional<detail::TestClock> test_clock;
  std::unique_ptr<IoExecutor> shared;
  std::mutex mutex;
  std::vector<std::unique_ptr<Local>> unused_locals;              // guarded by mutex
  std::vector<std::unique_ptr<PolledExecutor>> polled;            // the same; one is never removed
  std::vector<std::shared_ptr<detail::TaskRegistry>> registries;  // of all executors; the same
  std::shared_ptr<detail::BlockingPool> blocking = std::make_shared<detail::BlockingPool>();
  const Duration blocking_patience;
  // Null when the thread of block_on runs the shared tasks too, with one io_context for all.
  detail::Workers* workers = nullptr;

  PolledExecutor& add_polled(std::function<void()> wake);
  void set_alarm(Instant earliest);
  void run_on_test_clock(const detail::TaskCore& main);
};

Runtime::Parts::Parts(Options options) : blocking_patience(options.blocking_patience) {
  if (unsigned count = thread_count(options)) {
    auto pool = std::make_unique<PoolExecutor>(*this, io, count);
    workers = &pool->workers;
    shared = std::move(pool);
  } else {
    shared = std::make_unique<SerialExecutor>(*this, io);
  }
  shared->registry = registries.emplace_back(std::make_shared<detail::TaskRegistry>());
  shared->timers = &timers;
  if (options.test_clock) test_clock.emplace();
}

PolledExecutor& Runtime::Parts::add_polled(std::function<void()> wake) {
  std::lock_guard lock(mutex);
  auto& executor = *polled.emplace_back(std::make_unique<PolledExecutor>(*this, std::move(wake)));
  executor.registry = registries.emplace_back(std::make_shared<detail::TaskRegistry>());
  executor.timers = &timers;
  return executor;
}

void Runtime::Parts::set_alarm(Instant earliest) {
  if (test_clock) return;
  // The timer's own clock may go on while the computer sleeps. It then rings too early, once.
  alarm.expires_after(earliest - now());
  alarm.async_wait([this](const boost::system::error_code& replaced) {
    if (!replaced) timers.wake_due(now());
  });
}

void Runtime::Parts::run_on_test_clock(const detail::TaskCore& main) {
  while (!main.ended()) {
    // Asked first: whatever the last function has woken is then found below.
    bool blocked = blocking->busy();
    if (io.poll_one() > 0) continue;
    if (blocked) {
      io.run_one_for(std::chrono::milliseconds(1));
    } else if (Instant next = timers.earliest(); next != never) {
      detail::TestClock::move_to(next);
      timers.wake_due(next);
    } else {
      io.run_one();  // only the outside world can go on
    }
  }
}

Runtime::Runtime(Options options) : parts_(std::make_unique<Parts>(options)) {}

Runtime::~Runtime() {
  if (parts_->workers) parts_->workers->stop();
  parts_->shared->registry->abort_all();
  parts_->blocking->stop(parts_->blocking_patience);
}

Spawner Runtime::spawner() { return Spawner(*parts_->shared); }

std::string Runtime::dump_tasks() {
  std::unique_lock lock(parts_->mutex);
  auto registries = parts_->registries;
  lock.unlock();
  std::string text;
  for (const auto& registry : registries) text += registry->describe();
  return text;
}

void Runtime::set_wall_time(timing::WallTime time) {
  if (!parts_->test_clock) throw std::logic_error("only a test clock can be set");
  parts_->test_clock->set_wall_time(time);
}

Runtime::Local::Local(Parts& parts) : io(parts.workers ? own : parts.io), executor(parts, io) {
  std::lock_guard lock(parts.mutex);
  executor.registry = parts.registries.emplace_back(std::make_shared<detail::TaskRegistry>());
  executor.timers = &parts.timers;
}

Runtime::CallingThread::CallingThread(Runtime& runtime) : parts_(*runtime.parts_) {
  if (detail::current_executor()) throw std::logic_error("block_on would hold up the calling task");
  {
    std::lock_guard lock(parts_.mutex);
    if (!parts_.unused_locals.empty()) {
      local_ = std::move(parts_.unused_locals.back());
      parts_.unused_locals.pop_back();
    }
  }
  if (!local_) local_ = std::make_unique<Local>(parts_);
  local_->executor.set_owner(std::this_thread::get_id());
  if (!parts_.workers) parts_.shared->set_owner(std::this_thread::get_id());
}

Runtime::CallingThread::~CallingThread() {
  local_->executor.registry->abort_all();
  parts_.shared->set_owner({});
  std::lock_guard lock(parts_.mutex);
  parts_.unused_locals.push_back(std::move(local_));
}

detail::Executor& Runtime::CallingThread::executor() { return local_->executor; }

void Runtime::CallingThread::run_until_ended(const detail::TaskCore& task) {
  if (parts_.test_clock) return parts_.run_on_test_clock(task);
  while (!task.ended()) local_->io.run_one();
}

LocalThread::LocalThread(Runtime& runtime, std::function<void()> wake) {
  if (detail::current_executor()) throw std::logic_error("this thread already runs tasks");
  if (!runtime.parts_->workers) throw std::logic_error("the runtime has no threads of its own");
  executor_ = &runtime.parts_->add_polled(std::move(wake));
  detail::set_executor_between_tasks(executor_);
}

LocalThread::~LocalThread() {
  static_cast<PolledExecutor*>(executor_)->let_go();
  detail::set_executor_between_tasks(nullptr);
}

void LocalThread::poll() { static_cast<PolledExecutor*>(executor_)->run_woken(); }

namespace detail {

namespace {

IoExecutor& executor_of_task() {
  auto* executor = current_executor();
  if (!executor) throw std::logic_error("only tasks can do this, and this thread runs none");
  return static_cast<IoExecutor&>(*executor);
}

Runtime::Parts& current_runtime() { return executor_of_task().runtime; }

}  // namespace

Executor& shared_executor() { return *current_runtime().shared; }

Executor& local_executor() {
  auto& executor = executor_of_task();
  if (&executor == executor.runtime.shared.get()) throw std::logic_error("this is no local task");
  return executor;
}

BlockingPool& blocking_pool() { return *current_runtime().blocking; }

asio::io_context& reactor() { return current_runtime().io; }

TaskFailure failure_of(const std::exception_ptr& thrown) {
  if (auto handler = uncaught_handler.load()) handler(thrown);
  try {
    std::rethrow_exception(thrown);
  } catch (const std::exception& exception) {
    return {.text = exception.what()};
  } catch (...) {
    return {.text = "something that is no exception was thrown"};
  }
}

}  // namespace detail

void set_uncaught_handler(UncaughtHandler handler) { uncaught_handler = handler; }

}  // namespace async
