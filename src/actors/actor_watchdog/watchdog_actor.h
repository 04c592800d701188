#pragma once

#include "bus/actor.h"

namespace actor_watchdog {

// An answer proves that the bus routes and the runtime runs tasks.
struct WatchdogTick {
  static constexpr auto kind = bus::ActorRequest::WatchdogTick;
  using Answer = async::Instant;
};

class WatchdogActor : public bus::Actor {
 public:
  static constexpr bool can_reinitialize = false;

  WatchdogActor() : Actor(bus::ActorName::Watchdog) {
    inbox.handle([](WatchdogTick) { return async::now(); });
  }
};

}  // namespace actor_watchdog
