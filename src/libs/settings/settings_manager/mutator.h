#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <string>

#include "record/record.h"
#include "settings/consumer_overrides.h"
#include "settings/user_overrides.h"

namespace settings_manager {

enum class MutateResult : std::uint8_t {
  Applied,
  NotFound,       // what was to be removed was not there
  AlreadyExists,  // what was to be added was there
};
ENUMERATION(MutateResult);

// The settings manager has ended. It is unknown whether the change was made.
struct Unanswered {
  std::string to_text() const { return "the settings manager has ended"; }
};
using Answer = std::expected<MutateResult, Unanswered>;

// A change of the user's settings. Called once, on the task that owns them: it must not wait.
using UserMutator = std::move_only_function<MutateResult(settings::UserOverrides&)>;
using ConsumerMutator = std::move_only_function<MutateResult(settings::ConsumerOverrides&)>;

}  // namespace settings_manager
