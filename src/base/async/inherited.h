// Values that follow a task through its waits and on to the tasks it starts.
//
//   inline const async::Inherited<RequestId> request_id;
//
//   auto scope = request_id.set(id);   // for the rest of the block, and for the tasks it starts
//   if (const RequestId* id = request_id.get()) ...
//
// Works on plain threads too, where a value lasts as long as its scope.

#pragma once

#include <memory>
#include <utility>

namespace async {

// One value on the list that a task carries. The list is shared and never changes; setting a value
// puts a new head before it.
class InheritedValue {
 public:
  using List = std::shared_ptr<InheritedValue>;

  virtual ~InheritedValue() = default;
  // Called whenever a task that carries the value begins to run and stops running, if `watches`.
  virtual void on_resume() {}
  virtual void on_pause() {}

  const void* key = nullptr;
  bool watches = false;
  List outer;
};

// Holds a value on the list of the running task (or thread) and takes it off again.
class [[nodiscard]] InheritedScope {
 public:
  InheritedScope(const void* key, std::shared_ptr<InheritedValue> value);
  InheritedScope(const InheritedScope&) = delete;
  ~InheritedScope();

 private:
  InheritedValue::List& list_;
};

// The list of the running task, else of this thread.
InheritedValue::List& inherited_values();
InheritedValue* find_inherited(const void* key);

template <class T>
class Inherited {
 public:
  Inherited() = default;
  Inherited(const Inherited&) = delete;

  const T* get() const {
    auto* found = static_cast<Holder*>(find_inherited(this));
    return found ? &found->value : nullptr;
  }
  InheritedScope set(T value) const {
    return InheritedScope(this, std::make_shared<Holder>(std::move(value)));
  }

 private:
  struct Holder : InheritedValue {
    explicit Holder(T held) : value(std::move(held)) {}
    T value;
  };
};

}  // namespace async
