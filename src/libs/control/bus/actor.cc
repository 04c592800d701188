/*
 * Gives the texts for the ways an actor can end, and the default run loop, which handles messages
 * until its inbox closes.
 */
#include "bus/actor.h"

namespace bus {

std::string_view to_text(LongRunningComponent) { return "UserSessionEventStream"; }

std::string ActorRunResult::to_text() const {
  switch (kind) {
    case Kind::Shutdown:
      return "Shutdown";
    case Kind::RunLoopExhausted:
      return "Run Loop Exhausted";
    case Kind::Cancelled:
      return "Cancelled";
    case Kind::Panicked:
      return "Panicked: " + error->to_text();
    case Kind::ShutdownPanic:
      return "Shutdown Panic: " + std::string(bus::to_text(component));
  }
  std::unreachable();
}

Actor::~Actor() = default;

void Actor::stop(ActorRunResult result) {
  result_ = std::move(result);
  // The loop sees this at its next check of is_open(), so the handler that called stop() still
  // finishes.
  inbox.is_open_ = false;
}

async::Task<> Actor::run() {
  while (inbox.is_open()) co_await async::select(inbox.next());
}

}  // namespace bus
