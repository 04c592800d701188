#pragma once

#include <optional>
#include <string>

#include "bus/inbox.h"
#include "bus/send.h"

namespace bus {

// A part of an actor whose end is also the actor's end.
enum class LongRunningComponent { UserSessionEventStream };
std::string_view to_text(LongRunningComponent component);

// How an actor's task ended.
struct ActorRunResult {
  enum class Kind {
    Shutdown,          // it was told to
    RunLoopExhausted,  // its inputs ended
    Cancelled,
    Panicked,       // with `error`
    ShutdownPanic,  // `component` stopped
  };
  Kind kind;
  std::optional<error::Error> error = std::nullopt;
  LongRunningComponent component = {};

  std::string to_text() const;
};

// A component of the daemon that owns state. The bus makes it, runs it as one task, and destroys it
// when that has ended; nothing but this task touches it, so it needs no lock.
//
//   class ProbeActor : public bus::Actor {
//    public:
//     explicit ProbeActor(Duration period) : Actor(bus::ActorName::AlternateNetwork),
//     ticks_(period) {
//       inbox.handle(this, &ProbeActor::on_settings_changed);
//       inbox.handle(this, &ProbeActor::on_get_alternate_network);
//     }
//
//    private:
//     Task<> run() override {
//       while (inbox.is_open())
//         co_await select(inbox.next(), on(ticks_.tick(), [this](Instant) { probe(); }));
//     }
//     ...
//   };
//
//   TRY(bus.register_actor<ProbeActor>(30s));
//
// An actor whose task ends, also by an exception, is made anew from copies of the same arguments.
// One that the daemon cannot go on without declares `can_reinitialize` as false; its end is the
// bus's, and its arguments need not be copyable.
class Actor {
 public:
  static constexpr bool can_reinitialize = true;

  virtual ~Actor();
  ActorName name() const { return name_; }

 protected:
  explicit Actor(ActorName name) : name_(name) {}

  // Ends the run loop from within: the inbox is no longer open.
  void stop(ActorRunResult result);

  Inbox inbox;

 private:
  friend class Bus;

  // The run loop; this one only handles messages. What follows an actor's loop has a few seconds to
  // clean up, and no bus to send to.
  virtual async::Task<> run();

  ActorName name_;
  std::optional<ActorRunResult> result_;  // as given to stop()
};

}  // namespace bus
