// Work that blocks its thread: files, databases, system calls without an asynchronous form.
//
//   auto text = co_await blocking([path] { return read_file(path); });
//
// The function runs on a pool of its own. It cannot be taken back: once it has been awaited it
// runs to its end, also when the waiting task is aborted, so it captures values, never references
// to what the task owns. It cannot start tasks.

#pragma once

#include <exception>
#include <memory>
#include <optional>
#include <type_traits>
#include <variant>

#include "async/future.h"
#include "async/inherited.h"

namespace async {

namespace detail {

// One function, shared by the thread that runs it and the future that waits for it.
class BlockingJob : public std::enable_shared_from_this<BlockingJob> {
 public:
  virtual ~BlockingJob() = default;

  // Hands the job to the pool the first time; true when the function has returned.
  bool poll(Waiter& waiter, Context& context) noexcept;
  void run() noexcept;

 protected:
  virtual void call() = 0;
  std::exception_ptr thrown_;

 private:
  InheritedValue::List inherited_ = inherited_values();
  std::mutex mutex_;
  WaitList waiting_{mutex_};
  bool started_ = false;
  bool returned_ = false;
};

}  // namespace detail

template <class F>
class [[nodiscard]] Blocking {
 public:
  using Output = std::invoke_result_t<F>;

  explicit Blocking(F function) : job_(std::make_shared<Job>(std::move(function))) {}
  Blocking(Blocking&&) noexcept = default;

  bool poll(Context& context) noexcept { return job_->poll(waiter_, context); }
  Output take() { return job_->take(); }

 private:
  struct Job final : detail::BlockingJob {
    explicit Job(F held) : function(std::move(held)) {}
    void call() override {
      F called = std::move(function);  // what it captured goes before the task is told
      if constexpr (std::is_void_v<Output>) {
        called();
      } else {
        result.emplace(called());
      }
    }
    Output take() {
      if (thrown_) std::rethrow_exception(thrown_);
      if constexpr (!std::is_void_v<Output>) return std::move(*result);
    }

    F function;
    std::optional<std::conditional_t<std::is_void_v<Output>, std::monostate, Output>> result;
  };

  std::shared_ptr<Job> job_;
  Waiter waiter_;  // leaves before the job goes
};

template <class F>
Blocking<F> blocking(F function) {
  return Blocking<F>(std::move(function));
}

}  // namespace async
