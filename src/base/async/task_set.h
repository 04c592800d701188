// Tasks that are kept together: waited for as they end, and aborted with their owner.

#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "async/spawn.h"

namespace async {

namespace detail {

// The tasks of a set that have ended and were not yet reported.
class EndedTasks final : public TaskListener {
 public:
  void on_task_ended(std::uint64_t task_id) override;
  std::optional<std::uint64_t> pop();
  // False when one has ended meanwhile.
  bool wait(Waiter& waiter, Context& context);

 private:
  std::mutex mutex_;
  std::deque<std::uint64_t> ids_;
  WaitList waiting_{mutex_};
};

}  // namespace detail

// Used by one task at a time.
template <class T = void>
class TaskSet {
 public:
  struct Ended {
    std::uint64_t id;
    std::string name;
    std::expected<T, TaskFailure> outcome;
  };

  TaskSet() = default;
  TaskSet(TaskSet&&) noexcept = default;
  TaskSet& operator=(TaskSet&&) noexcept = default;
  ~TaskSet() { abort_all(); }  // all at once; the handles then wait for each

  // Starts a task, on all cores or on this thread, and answers its id.
  std::uint64_t spawn(std::string name, Task<T> task) {
    return add(detail::shared_executor(), std::move(name), std::move(task));
  }
  std::uint64_t spawn_local(std::string name, Task<T> task) {
    return add(detail::local_executor(), std::move(name), std::move(task));
  }

  class [[nodiscard]] Next {
   public:
    using Output = Ended;
    explicit Next(TaskSet& set) : set_(set) {}
    Next(Next&&) noexcept = default;
    ~Next() {
      if (ended_) set_.ended_->on_task_ended(*ended_);  // for the next one
    }
    bool poll(Context& context) noexcept {
      if (waiter_.waiting()) return false;
      do {
        ended_ = set_.ended_->pop();
        if (!ended_ && set_.ended_->wait(waiter_, context)) return false;
      } while (!ended_ || !set_.tasks_.contains(*ended_));
      return true;
    }
    Ended take() {
      auto id = *std::exchange(ended_, std::nullopt);
      auto task = std::move(set_.tasks_.extract(id).mapped());
      return {id, task.name(), task.wait().take()};
    }

   private:
    TaskSet& set_;
    std::optional<std::uint64_t> ended_;
    Waiter waiter_;
  };

  // Completes with the next task that has ended; never while the set is empty. Tasks that have
  // ended stay in the set until they are taken here.
  Next next() { return Next(*this); }

  // Aborted tasks are still reported by next().
  void abort_all() {
    for (auto& [id, task] : tasks_) task.abort();
  }
  void abort(std::uint64_t id) {
    if (auto task = tasks_.find(id); task != tasks_.end()) task->second.abort();
  }
  // Aborts a task and forgets it.
  void remove(std::uint64_t id) { tasks_.erase(id); }

  std::size_t size() const { return tasks_.size(); }
  bool empty() const { return tasks_.empty(); }

 private:
  std::uint64_t add(detail::Executor& executor, std::string name, Task<T> task) {
    auto handle = detail::spawn_on(executor, std::move(name), std::move(task), ended_);
    auto id = handle.id();
    tasks_.emplace(id, std::move(handle));
    return id;
  }

  std::shared_ptr<detail::EndedTasks> ended_ = std::make_shared<detail::EndedTasks>();
  std::map<std::uint64_t, TaskHandle<T>> tasks_;
};

// Tasks found by a key. A new task under a key that is taken aborts and replaces the old one.
template <class Key, class T = void>
class TaskMap {
 public:
  struct Ended {
    Key key;
    std::expected<T, TaskFailure> outcome;
  };

  void spawn(Key key, std::string name, Task<T> task) {
    remove(key);
    keys_.emplace(std::move(key), set_.spawn(std::move(name), std::move(task)));
  }

  class [[nodiscard]] Next {
   public:
    using Output = Ended;
    explicit Next(TaskMap& map) : map_(map), next_(map.set_) {}
    bool poll(Context& context) noexcept { return next_.poll(context); }
    Ended take() {
      auto ended = next_.take();
      for (auto entry = map_.keys_.begin();; ++entry) {
        if (entry->second != ended.id) continue;
        auto key = std::move(map_.keys_.extract(entry).key());
        return {std::move(key), std::move(ended.outcome)};
      }
    }

   private:
    TaskMap& map_;
    typename TaskSet<T>::Next next_;
  };

  // Works like TaskSet::next().
  Next next() { return Next(*this); }

  void abort_all() { set_.abort_all(); }
  void abort(const Key& key) {
    if (auto entry = keys_.find(key); entry != keys_.end()) set_.abort(entry->second);
  }
  void remove(const Key& key) {
    if (auto entry = keys_.extract(key)) set_.remove(entry.mapped());
  }
  bool contains(const Key& key) const { return keys_.contains(key); }
  std::size_t size() const { return keys_.size(); }
  bool empty() const { return keys_.empty(); }

 private:
  TaskSet<T> set_;
  std::map<Key, std::uint64_t> keys_;
};

}  // namespace async
