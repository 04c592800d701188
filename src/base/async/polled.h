// A future made of a function.
//
//   auto read(std::span<std::uint8_t> buffer) {
//     return polled([=, this](Waiter& waiter, Context& context) { return poll_read(...); });
//   }

#pragma once

#include <optional>
#include <type_traits>
#include <utility>

#include "async/future.h"

namespace async {

// The function answers with an optional: the outcome, or nothing after it has left the waiter where
// the event will be seen.
template <class Function>
class [[nodiscard]] Polled {
  using Answer = std::invoke_result_t<Function&, Waiter&, Context&>;

 public:
  using Output = typename Answer::value_type;

  explicit Polled(Function function) : function_(std::move(function)) {}

  bool poll(Context& context) noexcept {
    answer_ = function_(waiter_, context);
    return answer_.has_value();
  }
  Output take() { return *std::move(answer_); }

 private:
  Function function_;
  Answer answer_;
  Waiter waiter_;
};

template <class Function>
Polled<Function> polled(Function function) {
  return Polled<Function>(std::move(function));
}

}  // namespace async
