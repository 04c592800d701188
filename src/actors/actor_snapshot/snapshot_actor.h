#pragma once

#include "actor_snapshot/checks.h"
#include "async/rate_limit.h"
#include "async/time.h"
#include "bus/actor.h"
#include "error/error.h"

namespace actor_snapshot {

// Records what the network is like when a connection is in trouble: a file for each command, ten of
// them at a time, in a folder that never holds more than 25 MiB. A command that comes while ten are
// being made is dropped. So is a failed race within twelve minutes of the last: an outage brings
// one every few seconds, all alike, and the first must not be lost for them.
class SnapshotActor : public bus::Actor {
 public:
  explicit SnapshotActor(std::string directory);

 private:
  using Tasks = async::TaskMap<std::string, error::Result<std::string>>;

  async::Task<> run() override;

  void start(const char* kind, async::Task<Sections> collector);
  async::Task<> on_completed(Tasks::Ended ended);
  async::Task<> enforce_storage_policy();

  const std::string directory_;
  async::Interval ticks_{std::chrono::seconds(300)};
  async::RateLimit races_{1, std::chrono::seconds(720)};
  Tasks tasks_;  // by the ids of their snapshots
};

}  // namespace actor_snapshot
