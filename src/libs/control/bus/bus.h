#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "async/cancellation.h"
#include "bus/actor.h"

namespace bus {

struct BusRunResult {
  enum class Kind {
    ActorError,     // `actor` ended with `error` and was not restarted
    Shutdown,       // on request
    ShutdownPanic,  // `component` stopped
  };
  Kind kind;
  ActorName actor = {};
  std::optional<error::Error> error = std::nullopt;
  LongRunningComponent component = {};

  std::string to_text() const;
};

// Asks a bus to shut down, from any thread.
class BusHandle {
 public:
  void shutdown() const { requested_.cancel(); }

 private:
  friend class Bus;
  async::CancellationToken requested_;
};

// The router between the actors of a process, and their supervisor. There is one at a time, and it
// belongs to one task, which registers the actors and then runs it:
//
//   bus::Bus bus;                                  // from here on, send.h reaches it
//   TRY(bus.register_actor<WatchdogActor>(ticks));
//   auto result = co_await bus.run();
//
// Destroying it aborts the actors that are left.
class Bus {
 public:
  // How long actors have to end by themselves when the bus shuts down.
  static constexpr async::Duration shutdown_grace = std::chrono::seconds(5);

  Bus();
  Bus(const Bus&) = delete;
  ~Bus();

  // Makes an actor and starts its task. Fails when its name is taken.
  template <std::derived_from<Actor> A, class... Arguments>
  error::Result<> register_actor(Arguments... arguments) {
    if constexpr (A::can_reinitialize) {
      Factory make = [arguments...] { return std::make_unique<A>(arguments...); };
      return register_inner(make(), make);
    } else {
      return register_inner(std::make_unique<A>(std::move(arguments)...), nullptr);
    }
  }

  BusHandle handle() const;

  // Routes messages and restarts actors, until it is asked to shut down or an actor ends that
  // cannot be restarted. Either way it then takes no more messages and lets the actors end.
  async::Task<BusRunResult> run();

 private:
  friend class TestBus;
  using Factory = std::function<std::unique_ptr<Actor>()>;
  struct Registered;
  struct State;

  // `make_anew` is null for an actor that cannot be restarted.
  error::Result<> register_inner(std::unique_ptr<Actor> actor, Factory make_anew);
  void start(Registered& registered, std::unique_ptr<Actor> actor, async::Duration pause);
  static async::Task<ActorRunResult> run_actor(std::unique_ptr<Actor> actor, async::Duration pause);

  void route(detail::Message message);
  std::optional<BusRunResult> handle_actor_task_failure(ActorName name, ActorRunResult outcome);
  error::Result<> reinitialize(ActorName name, Registered& registered);
  async::Task<> shutdown();

  std::unique_ptr<State> state_;
};

}  // namespace bus
