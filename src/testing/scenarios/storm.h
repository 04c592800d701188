// The fixture of the stories in which faults coincide.

#pragma once

#include <chrono>
#include <random>
#include <string>
#include <vector>

#include "scenarios/administrator.h"
#include "scenarios/protected.h"

namespace scenarios {

using Seed = unsigned;

// By default, or as `./test storm` says.
Seed first_seed();
Seed end_of_seeds();

const Carrier& carrier_of(Seed seed);

// Who takes a step, and is given its words.
enum class Actor {
  bed,            // the test bed, which waits until it has happened
  user,           // vayl-cli, as root; nobody waits for it unless it has to be lifted
  killer,         // of the process that is named; the system starts it again
  administrator,  // who orders a command, or what order() makes of it; nobody waits for that
};

struct Step {
  Actor actor;
  bed::Words action;
  bed::Words lifting = {};  // by the same actor; none for what passes by itself

  std::string to_text() const;
};

// A random walk over the steps, with up to 2 s between them. The seed decides on the steps and the
// pauses.
class Storm : public ProtectedMac {
 protected:
  explicit Storm(Seed seed);
  void SetUp() override;
  void TearDown() override;

  void blow();
  void lift_all();
  // Within so many seconds from now on.
  void expect_to_be_soon_protected(std::chrono::seconds limit);

  // Empty when, all at the same time, the status says Connected, traffic takes the tunnel, and none
  // gets past it.
  virtual std::string find_flaw();
  // The same without a look at the traffic.
  std::string find_flaw_of_status();

  // The same on every computer, unlike the standard's distributions.
  std::size_t random(std::size_t end) { return engine_() % end; }
  // With the time as the daemon's log has it.
  static void tell(const std::string& event);

  const Seed seed_;
  const bool is_consumer_;
  std::vector<Step> steps_;
  // Stays until the end: when a fault of the same kind is lifted, these come back in its place.
  std::vector<Step> lasting_;
  Terms terms_at_rest_ = Terms::tunnel_is_up;

 private:
  void take(const Step& step);
  void lift(const Step& step);
  void act(Actor actor, const bed::Words& words);
  void order(const bed::Words& words);
  void kill(const std::string& process);

  std::mt19937 engine_;
  std::vector<Step> in_force_;
  std::vector<bed::Process> clients_;
  Administrator administrator_{bed};
  bool has_emergency_ = false;  // everything may leave the Mac, until it has connected again
};

}  // namespace scenarios
