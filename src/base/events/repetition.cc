/*
 * Counts failures whose text matches one of the last two, and from the third on mutes further
 * attempts through a shared flag. enter() puts that flag among the values that tasks inherit, so
 * on_failure() and begin_anew() also reach tasks already running inside. is_muted() looks for a
 * raised flag from the innermost value outwards.
 */
#include "events/repetition.h"

#include "events/log.h"

namespace events {

namespace {

constexpr int told_in_full = 3;
constexpr char key = 0;

using Flag = std::shared_ptr<std::atomic<bool>>;

struct Mute final : async::InheritedValue {
  explicit Mute(Flag on) : on(std::move(on)) {}
  const Flag on;
};

}  // namespace

bool is_muted() {
  for (const auto* value = async::inherited_values().get(); value; value = value->outer.get()) {
    // One raised flag anywhere around is enough, so an inner mute(false) does not lift an outer
    // mute.
    if (value->key == &key && *static_cast<const Mute*>(value)->on) return true;
  }
  return false;
}

async::InheritedScope mute(bool muted) {
  return {&key, std::make_shared<Mute>(std::make_shared<std::atomic<bool>>(muted))};
}

async::InheritedScope Repetition::enter() const {
  return {&key, std::make_shared<Mute>(is_muted_)};
}

void Repetition::on_failure(std::string how) {
  if (std::ranges::find(known_, how) == known_.end()) {
    *is_muted_ = false;
    times_ = 0;
    known_ = {how, std::move(known_[0])};
  }
  if (++times_ < told_in_full) return;
  // The flag is down while the line is logged, since the caller may still be inside the scope of
  // enter(). The third failure finds it down and only raises it; the fourth logs times=4.
  if (is_muted_->exchange(false)) {
    LOG_WARN("{} has failed in the same way again", what_)
        .with("failure", how)
        .with("times", times_);
  }
  *is_muted_ = true;
}

void Repetition::begin_anew() {
  *is_muted_ = false;
  known_ = {};
  times_ = 0;
}

}  // namespace events
