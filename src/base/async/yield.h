#pragma once

#include "async/task_core.h"

namespace async {

// Lets all else that is ready go first: other tasks, the other arms of a select, and the reactor.
// For loops that may find work for ever.
class [[nodiscard]] Yield {
 public:
  using Output = void;

  bool poll(Context& context) noexcept {
    if (std::exchange(has_yielded_, true)) return true;
    context.task().wake();
    return false;
  }
  void take() {}

 private:
  bool has_yielded_ = false;
};

inline Yield yield() { return {}; }

}  // namespace async
