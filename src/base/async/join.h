// Waiting for several things at the same time, within one task.
//
//   auto [trace, dns] = co_await join(check_trace(), check_dns());
//
// The first results are kept until the last one is there, and are lost if the join is dropped
// before. So select and timeout refuse a join, unless it says that this loss does not matter:
//
//   co_await timeout(5s, lossy(join(child.wait(), output.read_to_end(limit))));

#pragma once

#include <optional>
#include <tuple>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "async/task.h"

namespace async {

namespace detail {

// A future that remembers that it is ready.
template <Future F>
struct Joined {
  using Value =
      std::conditional_t<std::is_void_v<typename F::Output>, std::monostate, typename F::Output>;
  F future;
  bool ready = false;

  bool poll(Context& context) noexcept { return ready || (ready = future.poll(context)); }
  Value take() {
    if constexpr (std::is_void_v<typename F::Output>) {
      future.take();
      return {};
    } else {
      return future.take();
    }
  }
};

}  // namespace detail

// Completes when all have. What one of them throws is thrown then.
template <Future... F>
class [[nodiscard]] Join {
 public:
  using Output = std::tuple<typename detail::Joined<F>::Value...>;

  explicit Join(F... futures) : joined_(detail::Joined<F>{std::move(futures)}...) {}
  bool poll(Context& context) noexcept {
    return std::apply([&](auto&... joined) { return (joined.poll(context) & ...); }, joined_);
  }
  Output take() {
    return std::apply([](auto&... joined) { return Output{joined.take()...}; }, joined_);
  }

 private:
  std::tuple<detail::Joined<F>...> joined_;
};

template <class... F>
auto join(F&&... futures) {
  return Join(as_future(std::forward<F>(futures))...);
}

// The same for tasks of one kind; the results stand in their order.
template <class T>
class [[nodiscard]] JoinAll {
 public:
  using Output = std::vector<typename detail::Joined<PinnedTask<T>>::Value>;

  explicit JoinAll(std::vector<Task<T>> tasks) {
    joined_.reserve(tasks.size());
    for (auto& task : tasks) joined_.push_back({PinnedTask<T>(std::move(task))});
  }
  bool poll(Context& context) noexcept {
    bool ready = true;
    for (auto& joined : joined_) ready &= joined.poll(context);
    return ready;
  }
  Output take() {
    Output results;
    for (auto& joined : joined_) results.push_back(joined.take());
    return results;
  }

 private:
  std::vector<detail::Joined<PinnedTask<T>>> joined_;
};

template <class T>
JoinAll<T> join_all(std::vector<Task<T>> tasks) {
  return JoinAll<T>(std::move(tasks));
}

template <Future F>
class [[nodiscard]] Lossy {
 public:
  using Output = typename F::Output;
  explicit Lossy(F future) : future_(std::move(future)) {}
  bool poll(Context& context) noexcept { return future_.poll(context); }
  Output take() { return future_.take(); }

 private:
  F future_;
};

template <Future F>
Lossy<F> lossy(F join) {
  return Lossy<F>(std::move(join));
}

// Whatever may drop a future takes it through as_future. A join that its owner keeps is fine.
template <class... F>
void as_future(Join<F...>&&) = delete;  // write lossy(join(...))
template <class T>
void as_future(JoinAll<T>&&) = delete;  // write lossy(join_all(...))

// Asks a future exactly once; empty when it was not ready.
template <Future F>
class [[nodiscard]] PollOnce {
 public:
  using Value = typename detail::Joined<F>::Value;
  using Output = std::optional<Value>;

  explicit PollOnce(F future) : joined_{std::move(future)} {}
  bool poll(Context& context) noexcept {
    joined_.poll(context);
    return true;
  }
  Output take() { return joined_.ready ? Output(joined_.take()) : std::nullopt; }

 private:
  detail::Joined<F> joined_;
};

template <class F>
auto poll_once(F&& future) {
  return PollOnce(as_future(std::forward<F>(future)));
}

}  // namespace async
