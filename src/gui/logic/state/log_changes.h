// Writes into the log what a state becomes, so that support sees what the user has seen:
//
//   auto following = log_changes("onboarding", onboarding.state());
//
// The log goes to the help desk. What has a secret in its text does not belong here.

#pragma once

#include <string>
#include <utility>

#include "events/log.h"
#include "state/state.h"

namespace state {

template <class T>
Following log_changes(std::string name, const State<T>& state) {
  return state.follow_changes([name = std::move(name)](const T& now) {
    LOG_INFO("The state of the {} has changed", name).with("state", now);
  });
}

}  // namespace state
