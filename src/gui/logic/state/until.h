// Waiting in a task for what a state will be.
//
//   co_await until(&tunnel.state(), is_connected);

#pragma once

#include "async/notify.h"
#include "async/task.h"
#include "state/state.h"

namespace state {

// Gives the first value of which `wanted` is true, the present one included. The state outlives the
// wait.
template <class T, class Predicate>
async::Task<T> until(const State<T>* state, Predicate wanted) {
  async::Notify changed;
  auto following = state->follow_changes([&](const T&) { changed.notify_one(); });
  while (!wanted(state->value())) co_await changed.notified();
  co_return state->value();
}

}  // namespace state
