// Task<T>: a coroutine that other coroutines await.
//
//   Task<Answer> ask(std::string question) {
//     auto connection = co_await connect();
//     co_return co_await connection.request(std::move(question));
//   }
//
// A task is lazy: it runs when it is awaited or spawned. Destroying one that waits cancels it at
// once: its frames are destroyed from the innermost outwards, and with them every timer, read and
// child task inside. What a task throws, its awaiter is thrown.
//
// Parameters are taken by value, since a reference may be gone after the first wait, and so may the
// captures of a lambda. The compiler refuses references (but for a first parameter, which may be
// the object of a member function), string views, and lambdas that are not declared static. A
// callback that starts a task is a plain lambda that calls a coroutine, as in select.h.

#pragma once

#include <coroutine>
#include <expected>
#include <optional>
#include <source_location>
#include <string_view>
#include <type_traits>
#include <utility>

#include "async/chain.h"
#include "async/future.h"

namespace async {

template <class T = void>
class Task;

namespace detail {

// An outcome that may be a failure is not dropped unseen: the compiler warns. Where it does not
// matter, write std::ignore = co_await ...
template <class T>
inline constexpr bool may_fail = false;
template <class T, class E>
inline constexpr bool may_fail<std::expected<T, E>> = true;

// Awaits a future that is held in the frame, or one that the caller keeps.
template <Future F>
struct AwaitFuture {
  F future;
  Chain& chain;

  bool await_ready() noexcept { return chain.poll(future); }
  void await_suspend(std::coroutine_handle<>) noexcept { chain.wait_for(future); }
  decltype(auto) await_resume() { return future.take(); }
  [[nodiscard]] auto await_resume()
    requires may_fail<typename std::remove_reference_t<F>::Output>
  {
    return future.take();
  }
};

template <class T>
struct AwaitTask {
  Task<T> task;
  Link& caller;

  bool await_ready() noexcept { return false; }
  std::coroutine_handle<> await_suspend(std::coroutine_handle<>) noexcept {
    return caller.chain->enter(task.link(), caller);
  }
  T await_resume() { return std::move(task).result(); }
  [[nodiscard]] T await_resume()
    requires may_fail<T>
  {
    return std::move(task).result();
  }
};

struct FinalAwait {
  Link& link;
  bool await_ready() noexcept { return false; }
  std::coroutine_handle<> await_suspend(std::coroutine_handle<>) noexcept {
    return link.chain->leave(link);
  }
  void await_resume() noexcept {}
};

struct PromiseBase : Link {
  std::suspend_always initial_suspend() noexcept { return {}; }
  FinalAwait final_suspend() noexcept { return {*this}; }
  void unhandled_exception() noexcept { thrown = std::current_exception(); }

  template <class T>
  AwaitTask<T> await_transform(Task<T>&& task,
                               std::source_location place = std::source_location::current()) {
    waits_at = place;
    return {std::move(task), *this};
  }
  template <class T>
  void await_transform(Task<T>&) = delete;  // a task runs once: co_await std::move(task)
  template <class F>
    requires Future<std::remove_reference_t<F>>
  auto await_transform(F&& future, std::source_location place = std::source_location::current()) {
    using Held = std::conditional_t<std::is_lvalue_reference_v<F>,
                                    BorrowedFuture<std::remove_reference_t<F>>, F>;
    waits_at = place;
    return AwaitFuture<Held>{Held(std::forward<F>(future)), *chain};
  }
};

template <class T>
struct Promise : PromiseBase {
  std::optional<T> value;
  Task<T> get_return_object();
  template <class U = T>
  void return_value(U&& returned) {
    value.emplace(std::forward<U>(returned));
  }
};

template <>
struct Promise<void> : PromiseBase {
  Task<void> get_return_object();
  void return_void() noexcept {}
};

}  // namespace detail

template <class T>
class [[nodiscard]] Task {
 public:
  using promise_type = detail::Promise<T>;

  Task(Task&& other) noexcept : frame_(std::exchange(other.frame_, {})) {}
  Task& operator=(Task other) noexcept {
    std::swap(frame_, other.frame_);
    return *this;
  }
  ~Task() {
    if (frame_) frame_.destroy();
  }

  // For the runtime.
  detail::Link& link() const { return frame_.promise(); }
  T result() && {
    auto& promise = frame_.promise();
    if (promise.thrown) std::rethrow_exception(promise.thrown);
    if constexpr (!std::is_void_v<T>) return std::move(*promise.value);
  }

 private:
  friend promise_type;
  explicit Task(promise_type& promise)
      : frame_(std::coroutine_handle<promise_type>::from_promise(promise)) {
    promise.coroutine = frame_;
  }
  std::coroutine_handle<promise_type> frame_;
};

template <class T>
Task<T> detail::Promise<T>::get_return_object() {
  return Task<T>(*this);
}
inline Task<void> detail::Promise<void>::get_return_object() { return Task<void>(*this); }

// A task as a future: runs inside the waits of the task that polls it, without being spawned. Keep
// one beside a loop to go on with the same task in every select:
//
//   PinnedTask connecting(connect(host));
//   while (...) co_await select(on(connecting, ...), on(commands.receive(), ...));
//
// Between the selects it stands still, with the locks that it holds: a handler that waits for one
// of them waits for ever.
template <class T>
class PinnedTask {
 public:
  using Output = T;

  explicit PinnedTask(Task<T> task) : task_(std::move(task)) {}
  PinnedTask(PinnedTask&& other) noexcept : task_(std::move(other.task_)) {}  // before it is polled

  bool poll(Context& context) noexcept {
    if (!task_.link().chain) chain_.begin(task_.link());
    return chain_.run(context);
  }
  T take() { return std::move(task_).result(); }

  detail::Chain& chain() { return chain_; }
  const std::exception_ptr& thrown() const { return task_.link().thrown; }

 private:
  detail::Chain chain_;  // outlives the frames
  Task<T> task_;
};

// A future that may be absent, and then never completes.
template <Future F>
class OptionalFuture {
 public:
  using Output = typename F::Output;
  OptionalFuture() = default;
  explicit OptionalFuture(F future) : future_(std::move(future)) {}
  bool poll(Context& context) noexcept { return future_ && future_->poll(context); }
  Output take() { return future_->take(); }

 private:
  std::optional<F> future_;
};

// Makes a future of anything that select, join and time-outs accept: futures, tasks, either of them
// as an optional, and futures that stay with their owner.
template <Future F>
F as_future(F&& future)
  requires(!std::is_lvalue_reference_v<F>)
{
  return std::forward<F>(future);
}
template <Future F>
BorrowedFuture<F> as_future(F& future) {
  return BorrowedFuture<F>(future);
}
template <class T>
PinnedTask<T> as_future(Task<T>&& task) {
  return PinnedTask<T>(std::move(task));
}
template <class F>
auto as_future(std::optional<F>&& future) {
  using Inner = decltype(as_future(std::move(*future)));
  return future ? OptionalFuture<Inner>(as_future(std::move(*future))) : OptionalFuture<Inner>();
}

namespace detail {

template <class T>
consteval bool is_named(std::string_view beginning) {
  std::string_view name = __PRETTY_FUNCTION__;
  return name.substr(name.find("[T = ") + 5).starts_with(beginning);
}

// The first parameter is the object when the coroutine is a member function, so a reference to a
// class of ours must pass there.
template <class First>
consteval bool may_come_first() {
  using T = std::remove_cvref_t<First>;
  return std::is_lvalue_reference_v<First> && std::is_class_v<T> && !is_named<T>("(lambda at") &&
         !is_named<T>("std::");
}
template <class... Parameters>
consteval bool outlive_first_wait() {
  return ((!std::is_reference_v<Parameters> && !std::is_same_v<Parameters, std::string_view>) &&
          ...);
}

}  // namespace detail
}  // namespace async

template <class T>
struct std::coroutine_traits<async::Task<T>> {
  using promise_type = async::detail::Promise<T>;
};
template <class T, class First, class... Others>
struct std::coroutine_traits<async::Task<T>, First, Others...> {
  using promise_type = async::detail::Promise<T>;
  static_assert(
      async::detail::outlive_first_wait<First>() || async::detail::may_come_first<First>(),
      "what a coroutine's reference or string_view parameter refers to, and the captures of a "
      "lambda, may be gone after its first wait; pass values, and declare a lambda static: "
      "[](int n) static -> Task<>");
  static_assert(
      async::detail::outlive_first_wait<Others...>(),
      "what a coroutine's reference or string_view parameter refers to may be gone after its "
      "first wait; pass the value");
};
