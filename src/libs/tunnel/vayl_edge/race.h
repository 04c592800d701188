#pragma once

#include <list>

#include "async/task.h"

namespace vayl_edge {

// Runs tasks side by side inside the task that waits for them, and only while it does. Dropping the
// race drops those that are left.
template <class T>
class Race {
  using Runners = std::list<async::PinnedTask<T>>;

 public:
  void add(async::Task<T> task) { runners_.emplace_back(std::move(task)); }
  bool empty() const { return runners_.empty(); }

  class [[nodiscard]] Next {
   public:
    using Output = T;
    explicit Next(Runners& runners) : runners_(runners) {}

    bool poll(async::Context& context) noexcept {
      for (first_ = runners_.begin(); first_ != runners_.end(); ++first_)
        if (first_->poll(context)) return true;
      return false;
    }
    T take() {
      T result = first_->take();
      runners_.erase(first_);
      return result;
    }

   private:
    Runners& runners_;
    Runners::iterator first_;
  };

  // The result of the next to end; of two that end together, that of the one added first.
  Next next() { return Next(runners_); }

 private:
  Runners runners_;
};

}  // namespace vayl_edge
