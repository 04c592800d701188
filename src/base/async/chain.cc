#include "async/chain.h"

#include <string_view>

#include "async/task_core.h"

namespace async {

namespace detail {

namespace {

thread_local Chain* running_chain = nullptr;

// Tell the values on a list that their task begins and stops running: the outermost first, and
// last. Not those from `known` on, which belong to a chain that runs already.
void resume(InheritedValue* value, const InheritedValue* known) {
  if (!value || value == known || !value->watches) return;
  resume(value->outer.get(), known);
  value->on_resume();
}
void pause(InheritedValue* value, const InheritedValue* known) {
  for (; value && value != known && value->watches; value = value->outer.get()) value->on_pause();
}

}  // namespace

Chain* Chain::current() { return running_chain; }

Chain::Chain() : inherited(inherited_values()) {}

Chain::~Chain() {
  move_into(nullptr);
  // A task that somebody keeps outlives the chains in which it was polled.
  for (auto* inner = first_inner_; inner; inner = inner->next_sibling_) inner->outer_ = nullptr;
}

void Chain::move_into(Chain* outer) noexcept {
  if (outer == outer_) return;
  if (outer_) {
    *place_ = next_sibling_;
    if (next_sibling_) next_sibling_->place_ = place_;
  }
  outer_ = outer;
  if (outer_) {
    place_ = &outer_->first_inner_;
    next_sibling_ = std::exchange(*place_, this);
    if (next_sibling_) next_sibling_->place_ = &next_sibling_;
  }
}

void Chain::begin(Link& outermost) {
  outermost.chain = this;
  innermost_ = &outermost;
}

bool Chain::exhausted() noexcept {
  if (--outcomes_left_ > 0) return false;
  task_->wake();
  return true;
}

bool Chain::run(Context& context) noexcept {
  // The future that the chain waits for knows the first task, and would go on waking that one.
  assert(!task_ || task_ == &context.task());
  task_ = &context.task();
  context_ = &context;
  outcomes_left_ = 128;
  Chain* outer = std::exchange(running_chain, this);
  move_into(outer);
  const InheritedValue* known = outer ? outer->inherited.get() : nullptr;
  resume(inherited.get(), known);
  if (!future_ || poll_(future_, context)) {
    future_ = nullptr;
    innermost_->coroutine.resume();
  }
  pause(inherited.get(), known);
  running_chain = outer;
  return innermost_ == nullptr;
}

std::coroutine_handle<> Chain::enter(Link& callee, Link& caller) noexcept {
  callee.chain = this;
  callee.awaited_by = &caller;
  innermost_ = &callee;
  return callee.coroutine;
}

std::coroutine_handle<> Chain::leave(Link& callee) noexcept {
  innermost_ = callee.awaited_by;
  return innermost_ ? innermost_->coroutine : std::noop_coroutine();
}

void Chain::describe(std::string& text, int depth) const {
  auto describe_link = [&](auto& self, const Link* link) -> void {
    if (!link) return;
    self(self, link->awaited_by);
    text.append(static_cast<std::size_t>(depth) * 2, ' ');
    std::string_view file = link->waits_at.file_name();
    text += link->waits_at.function_name();
    text += " at ";
    text += file.substr(file.rfind('/') + 1);
    text += ":" + std::to_string(link->waits_at.line()) + "\n";
  };
  describe_link(describe_link, innermost_);
  for (auto* inner = first_inner_; inner; inner = inner->next_sibling_) {
    inner->describe(text, depth + 1);
  }
}

}  // namespace detail

InheritedValue::List& inherited_values() {
  thread_local InheritedValue::List of_thread;
  auto* chain = detail::Chain::current();
  return chain ? chain->inherited : of_thread;
}

InheritedValue* find_inherited(const void* key) {
  auto* value = inherited_values().get();
  while (value && value->key != key) value = value->outer.get();
  return value;
}

InheritedScope::InheritedScope(const void* key, std::shared_ptr<InheritedValue> value)
    : list_(inherited_values()) {
  value->key = key;
  value->watches |= list_ && list_->watches;
  value->outer = std::move(list_);
  list_ = std::move(value);
  if (list_->watches) list_->on_resume();
}

InheritedScope::~InheritedScope() {
  auto ended = std::move(list_);
  list_ = ended->outer;
  // The scope of an aborted task ends while the task is paused already.
  if (ended->watches && &list_ == &inherited_values()) ended->on_pause();
}

}  // namespace async
