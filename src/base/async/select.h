// Waiting for the first of several events.
//
//   co_await select(
//       on(commands_.receive(), [this](auto command) { return handle(std::move(command)); }),
//       on(ticks_.tick(), [this](Instant) { refresh(); }),
//       on(std::move(probe), [this](ProbeResult result) { on_probe(result); }));
//
// Arms are asked in the order in which they stand, so an earlier one that is ready always wins;
// select_fair begins at a random one. The arms that lose are dropped before the winner's handler
// runs, and have taken nothing: what they would have received is still there.
//
// An arm whose future is an empty optional never wins. An input that has ended, such as a channel
// without senders, always does: stop the loop then, or leave the arm out.
//
//   on(stopping_ ? std::nullopt : std::optional(commands_.receive()), ...)
//
// A handler returns a value, nothing, or a Task that is then awaited; its result is select's.

#pragma once

#include <concepts>
#include <exception>
#include <optional>
#include <tuple>
#include <type_traits>
#include <utility>
#include <variant>

#include "async/task.h"

namespace async {

namespace detail {

template <class T>
struct Awaited {
  using Type = T;
  static constexpr bool is_task = false;
};
template <class T>
struct Awaited<Task<T>> {
  using Type = T;
  static constexpr bool is_task = true;
};

template <class H, class Value>
struct HandlerResult {
  using Type = std::invoke_result_t<H, Value>;
};
template <class H>
struct HandlerResult<H, void> {
  using Type = std::invoke_result_t<H>;
};

// Whether a handler takes what the future completes with.
template <class H, class F>
concept Handles = std::invocable<H, typename F::Output> ||
                  (std::is_void_v<typename F::Output> && std::invocable<H>);

template <Future F, class H>
struct Arm {
  using Returned = typename HandlerResult<H, typename F::Output>::Type;
  using Result = typename Awaited<Returned>::Type;

  std::optional<F> future;
  H handler;

  Returned handle() {
    if constexpr (std::is_void_v<typename F::Output>) {
      future->take();
      return handler();
    } else {
      return handler(future->take());
    }
  }
};

std::size_t random_below(std::size_t limit);

template <bool fair, class First, class... Others>
class [[nodiscard]] Select {
  using Result = typename First::Result;
  static_assert((std::is_same_v<Result, typename Others::Result> && ...),
                "all handlers of a select must have the same result");

 public:
  using Output = Result;

  explicit Select(First&& first, Others&&... others)
      : arms_(std::move(first), std::move(others)...) {}

  bool poll(Context& context) noexcept {
    if (handling_) return handling_->poll(context);
    constexpr std::size_t count = 1 + sizeof...(Others);
    std::size_t first = fair ? random_below(count) : 0;
    for (std::size_t i = 0; i < count; ++i) {
      if (poll_arm((first + i) % count, context)) return !handling_ || handling_->poll(context);
    }
    return false;
  }

  Result take() {
    if (thrown_) std::rethrow_exception(thrown_);
    if (handling_) return handling_->take();
    if constexpr (!std::is_void_v<Result>) return std::move(*result_);
  }

 private:
  template <std::size_t... index>
  bool poll_arm(std::size_t wanted, Context& context, std::index_sequence<index...>) noexcept {
    return ((wanted == index && poll_arm(std::get<index>(arms_), context)) || ...);
  }
  bool poll_arm(std::size_t wanted, Context& context) noexcept {
    return poll_arm(wanted, context, std::index_sequence_for<First, Others...>());
  }

  template <class A>
  bool poll_arm(A& arm, Context& context) noexcept {
    if (!arm.future->poll(context)) return false;
    std::apply([&](auto&... other) { (drop_unless(other, arm), ...); }, arms_);
    try {
      if constexpr (Awaited<typename A::Returned>::is_task) {
        handling_.emplace(arm.handle());
      } else if constexpr (std::is_void_v<Result>) {
        arm.handle();
      } else {
        result_.emplace(arm.handle());
      }
    } catch (...) {
      thrown_ = std::current_exception();
    }
    return true;
  }

  template <class Other, class A>
  static void drop_unless(Other& other, A& arm) {
    if (static_cast<void*>(&other) != static_cast<void*>(&arm)) other.future.reset();
  }

  std::tuple<First, Others...> arms_;
  std::optional<PinnedTask<Result>> handling_;
  std::optional<std::conditional_t<std::is_void_v<Result>, std::monostate, Result>> result_;
  std::exception_ptr thrown_;
};

}  // namespace detail

template <class F, class H>
  requires detail::Handles<H, decltype(as_future(std::declval<F>()))>
auto on(F&& future, H handler) {
  using Pinned = decltype(as_future(std::forward<F>(future)));
  return detail::Arm<Pinned, H>{as_future(std::forward<F>(future)), std::move(handler)};
}

template <class... Arms>
detail::Select<false, Arms...> select(Arms&&... arms) {
  return detail::Select<false, Arms...>(std::move(arms)...);
}

template <class... Arms>
detail::Select<true, Arms...> select_fair(Arms&&... arms) {
  return detail::Select<true, Arms...>(std::move(arms)...);
}

}  // namespace async
