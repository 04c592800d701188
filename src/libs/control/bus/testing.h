// A bus for tests, with stand-ins for the actors that the tested one talks to.
//
//   ASYNC_TEST(ProbeActor, AnnouncesTheNetworkThatItFinds) {
//     bus::TestBus bus;
//     bus.fake([](GetNetworkInfo) { return office_network; });   // any handler of inbox.h
//     auto found = bus.listen<AlternateNetworkChanged>();        // an update or a command
//     bus.add<ProbeActor>(30s);
//     bus.start();
//
//     co_await bus::send_update(SettingsChanged{settings});
//     EXPECT_EQ((co_await found.receive())->name, "office");
//   }
//
// Stand-ins run as tasks of their own: declare what they use before the bus.

#pragma once

#include <map>

#include "async/spawn.h"
#include "bus/bus.h"

namespace bus {

class TestBus {
 public:
  TestBus();
  ~TestBus();

  // ---- Before start(). ----

  template <class A, class... Arguments>
  void add(Arguments... arguments) {
    require(bus_.register_actor<A>(std::move(arguments)...));
  }

  template <class F>
  void fake(F handler) {
    stand_in_for(detail::Handled<F>::kind).handle(std::move(handler));
  }

  template <class M>
  async::Receiver<M> listen() {
    auto [sender, receiver] = async::unbounded_channel<M>();
    fake([sender](M message) { sender.send(std::move(message)); });
    return std::move(receiver);
  }

  // For an actor that has a function of its own to register it.
  Bus& bus() { return bus_; }

  void start();

  // ---- After it. ----

  // Shuts the bus down and waits for the actors. Without it they are aborted.
  async::Task<BusRunResult> stop();
  // Waits until the bus ends by itself.
  async::Task<BusRunResult> ended();

 private:
  class StandIn;

  Inbox& stand_in_for(detail::Kind kind);
  static void require(error::Result<> registered);

  Bus bus_;
  std::map<ActorName, std::unique_ptr<StandIn>> stand_ins_;
  async::TaskHandle<BusRunResult> task_;
};

}  // namespace bus
