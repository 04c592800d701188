#pragma once

#include "async/task_core.h"

namespace async {

// Lets others go first: the tasks that are ready, and those that the reactor's next event wakes.
// The other arms of a select are polled in their order, so one that stands behind this sees that
// event only afterwards. For loops that may find work for ever.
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
