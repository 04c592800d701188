/*
 * Runs actors as tasks and carries messages between them. The loop in run() waits for three things
 * at once: a message to route, the end of an actor's task, and a request to shut down. An ended
 * actor is rebuilt from its factory if it has one; otherwise its outcome decides whether the bus
 * ends too. All of this works on one State, whose `actors` entry for a name holds the sending end
 * of that actor's queue, so dropping an entry is also how an actor is told to end.
 */
#include "bus/bus.h"

#include <algorithm>
#include <map>
#include <set>

#include "async/task_set.h"
#include "bus/bus_stats.h"
#include "bus/ticket.h"
#include "events/log.h"
#include "events/span.h"

namespace bus {

using namespace std::chrono_literals;
using async::on;

namespace {

constexpr const char* log_target = "actor_framework::bus";

// An actor that has lived no longer than this waits as long before it is restarted. Messages to it
// are kept meanwhile.
constexpr async::Duration short_life = 1s;

// An exception that left the actor's run() arrives here as a failure with a text and becomes
// Panicked; an aborted task becomes Cancelled.
ActorRunResult outcome_of(std::expected<ActorRunResult, async::TaskFailure> ended) {
  if (ended) return std::move(*ended);
  if (ended.error().aborted) return {ActorRunResult::Kind::Cancelled};
  return {ActorRunResult::Kind::Panicked, error::Error(ended.error().text)};
}

// What the end of an actor means for the bus, unless the actor is restarted.
std::optional<BusRunResult> consequence_of(ActorName name, const ActorRunResult& outcome) {
  using enum ActorRunResult::Kind;
  switch (outcome.kind) {
    case Shutdown:
    case RunLoopExhausted:
      // Even an orderly end counts as an error here, because the bus has not asked for it.
      // Outcomes that come during shutdown() are not looked at.
      return BusRunResult{BusRunResult::Kind::ActorError, name, error::Error(outcome.to_text())};
    case Panicked:
      return BusRunResult{BusRunResult::Kind::ActorError, name, outcome.error};
    case ShutdownPanic:
      return BusRunResult{.kind = BusRunResult::Kind::ShutdownPanic,
                          .component = outcome.component};
    case Cancelled:
      // The bus goes on without this actor; later messages for it are dropped in route().
      return std::nullopt;
  }
  std::unreachable();
}

}  // namespace

std::string BusRunResult::to_text() const {
  switch (kind) {
    case Kind::ActorError:
      return "ActorError((" + std::string(bus::to_text(actor)) + ", " + error->to_text() + "))";
    case Kind::Shutdown:
      return "Shutdown";
    case Kind::ShutdownPanic:
      return "ShutdownPanic(" + std::string(bus::to_text(component)) + ")";
  }
  std::unreachable();
}

struct Bus::Registered {
  Factory make_anew;
  detail::ActorStats stats;
  std::uint64_t initializations = 1;
  async::Instant last_init = async::now();
  // The queue of the actor that runs now. Its inbox ends when `front` goes.
  std::optional<async::UnboundedSender<detail::Message>> front = std::nullopt;
  std::set<std::string_view> interested_updates = {};

  // Needs `front`, so start() must have run for this entry. An update is counted once for each
  // actor that gets it.
  void deliver(detail::Message message) const {
    stats.count(message.kind.category());
    front->send(std::move(message));
  }
};

struct Bus::State {
  std::optional<detail::GlobalTicketGuard> ticket{std::in_place};  // until the bus shuts down
  BusHandle handle;
  std::map<ActorName, Registered> actors;
  async::TaskMap<ActorName, ActorRunResult> tasks;
};

Bus::Bus() : state_(std::make_unique<State>()) { detail::current_actors(); }

// Defined here because unique_ptr needs the complete State to destroy it.
Bus::~Bus() = default;

BusHandle Bus::handle() const { return state_->handle; }

error::Result<> Bus::register_inner(std::unique_ptr<Actor> actor, Factory make_anew) {
  ActorName name = actor->name();
  if (state_->actors.contains(name))
    return std::unexpected("'" + std::string(to_text(name)) +
                           "' is already registered as an actor");
  auto added =
      state_->actors.emplace(name, Registered{std::move(make_anew), detail::ActorStats(name)});
  start(added.first->second, std::move(actor), 0s);
  return {};
}

void Bus::start(Registered& registered, std::unique_ptr<Actor> actor, async::Duration pause) {
  ActorName name = actor->name();
  // The sender must leave the inbox: if the actor kept it, its own queue would never end and
  // shutdown() would wait for the whole grace period. On a restart this replaces the old sender,
  // and nothing queued for the old actor moves over.
  registered.front = std::move(actor->inbox.front_);
  for (const auto& handler : actor->inbox.handlers_) {
    // Only updates have no target. Commands and requests find their actor by name and need no
    // entry here.
    if (!handler.kind.target()) registered.interested_updates.insert(handler.kind.name());
  }
  detail::current_actors().increment();
  state_->tasks.spawn(name, std::string(to_text(name)) + " actor",
                      run_actor(std::move(actor), pause));
}

// The coroutine owns the actor, which therefore lives as long as its task. During the pause the
// actor is already constructed and its queue is connected, so messages gather there until run()
// starts.
async::Task<ActorRunResult> Bus::run_actor(std::unique_ptr<Actor> actor, async::Duration pause) {
  using enum ActorRunResult::Kind;
  if (pause > 0s) co_await async::sleep(pause);
  co_await actor->run();
  // Without a result from stop(), the inbox tells the cases apart: closed means that the queue
  // ended, still open means that run() returned of its own accord.
  co_return actor->result_.value_or(
      ActorRunResult{actor->inbox.is_open() ? RunLoopExhausted : Shutdown});
}

async::Task<BusRunResult> Bus::run() {
  std::optional<BusRunResult> result;
  while (!result) {
    co_await async::select_fair(
        on(state_->ticket->receive(),
           [&](std::optional<detail::Queued> queued) {
             detail::record_duration_in_bus(queued->message.kind, queued->started);
             route(std::move(queued->message));
           }),
        on(state_->tasks.next(),
           [&](auto ended) {
             result = handle_actor_task_failure(ended.key, outcome_of(std::move(ended.outcome)));
           }),
        on(state_->handle.requested_.cancelled(),
           [&] { result = {BusRunResult::Kind::Shutdown}; }));
  }
  co_await shutdown();
  co_return std::move(*result);
}

void Bus::route(detail::Message message) {
  if (auto target = message.kind.target()) {
    auto found = state_->actors.find(*target);
    // A message whose target is not registered is destroyed here together with its reply, so
    // whoever asked learns of it at once.
    if (found != state_->actors.end()) found->second.deliver(std::move(message));
    return;
  }
  for (const auto& [name, actor] : state_->actors) {
    // The receivers share one payload, which is why Inbox passes updates to handlers as const.
    if (actor.interested_updates.contains(message.kind.name()))
      actor.deliver({message.kind, message.type, message.payload, std::nullopt});
  }
}

// Takes the entry out of the map while it decides, and puts it back only after a successful
// restart. An empty result means that the bus goes on, with the actor restarted or, if it was
// cancelled and has no factory, without it.
std::optional<BusRunResult> Bus::handle_actor_task_failure(ActorName name, ActorRunResult outcome) {
  SPAN_DEBUG_TO(log_target, span, "handle_actor_task_failure")
      .with("actor_name", to_text(name))
      .with("task_run_result", outcome);
  LOG_DEBUG_TO(log_target, "Handling actor task failure");
  auto entry = state_->actors.extract(name);
  Registered& registered = entry.mapped();
  detail::current_actors().decrement();
  // Emptied here because start() fills the set again from the new actor's handlers.
  for (auto update : std::exchange(registered.interested_updates, {}))
    LOG_TRACE_TO(log_target, "Removing {} from {} update interest", to_text(name), update);

  auto consequence = consequence_of(name, outcome);
  bool can_reinitialize = registered.make_anew != nullptr;
  LOG_WARN_TO(log_target, "{} actor encountered error: {}", to_text(name),
              consequence ? "Some(" + consequence->to_text() + ")" : "None")
      .with("can_reinit", can_reinitialize);
  if (!can_reinitialize) return consequence;

  if (auto restarted = reinitialize(name, registered); !restarted) {
    LOG_ERROR_TO(log_target, "{} actor failed to reinitialize", to_text(name));
    return BusRunResult{BusRunResult::Kind::ActorError, name, restarted.error()};
  }
  state_->actors.insert(std::move(entry));
  LOG_DEBUG_TO(log_target, "Successfully re-registered {} actor after restart", to_text(name));
  return std::nullopt;
}

error::Result<> Bus::reinitialize(ActorName name, Registered& registered) {
  auto lifetime = async::now() - registered.last_init;
  registered.stats.record_lifetime(lifetime);
  async::Duration pause = 0s;
  // A life of 500ms leads to a pause of 1s, one of 1001ms to none.
  if (lifetime <= short_life) {
    LOG_WARN_TO(log_target, "{} is reinitializing too quickly. Last init: {}ms ago, total: {}",
                to_text(name), lifetime / 1ms, registered.initializations);
    pause = short_life;
  }
  // Set to the end of the pause, so that the pause does not count as part of the next life.
  registered.last_init = async::now() + pause;
  try {
    start(registered, registered.make_anew(), pause);
  } catch (const std::exception& thrown) {
    // A constructor that throws ends the bus: the caller turns this into an ActorError.
    return std::unexpected(thrown.what());
  }
  // Raised after the warning above, which therefore says "total: 1" at the first restart.
  ++registered.initializations;
  registered.stats.reinitializations.increment();
  return {};
}

// The order matters: first the bus stops taking messages, then the senders go, which lets each
// actor finish its queue and leave its loop, and only then does it wait for the tasks.
async::Task<> Bus::shutdown() {
  state_->ticket.reset();
  // An actor still in its restart pause has a `last_init` in the future, hence the lower bound of
  // zero.
  for (const auto& [name, actor] : std::exchange(state_->actors, {}))
    actor.stats.record_lifetime(std::max<async::Duration>(async::now() - actor.last_init, 0s));

  // One deadline for all actors together, not one for each.
  auto deadline = async::after(shutdown_grace);
  while (!state_->tasks.empty()) {
    if (!co_await async::timeout_at(deadline, state_->tasks.next())) {
      LOG_WARN_TO(log_target, "Actors did not end in time").with("count", state_->tasks.size());
      break;
    }
  }
}

}  // namespace bus
