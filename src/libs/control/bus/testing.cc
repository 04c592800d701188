#include "bus/testing.h"

#include <stdexcept>

namespace bus {

class TestBus::StandIn : public Actor {
 public:
  explicit StandIn(ActorName name) : Actor(name) {}
  using Actor::inbox;
};

// Defined here because destroying the map's unique pointers needs the complete StandIn.
TestBus::TestBus() = default;
TestBus::~TestBus() = default;

Inbox& TestBus::stand_in_for(detail::Kind kind) {
  constexpr ActorName listener{0xff};  // a name that no real actor has
  ActorName name = kind.target().value_or(listener);
  auto& stand_in = stand_ins_[name];
  if (!stand_in) stand_in = std::make_unique<StandIn>(name);
  return stand_in->inbox;
}

void TestBus::require(error::Result<> registered) {
  if (!registered) throw std::logic_error(registered.error().to_text());
}

void TestBus::start() {
  for (auto& [name, stand_in] : std::exchange(stand_ins_, {}))
    require(bus_.register_inner(std::move(stand_in), nullptr));
  task_ = async::spawn("bus", bus_.run());
}

async::Task<BusRunResult> TestBus::stop() {
  bus_.handle().shutdown();
  return ended();
}

async::Task<BusRunResult> TestBus::ended() { co_return (co_await task_.wait()).value(); }

}  // namespace bus
