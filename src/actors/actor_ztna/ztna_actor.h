#pragma once

#include "async/task_set.h"
#include "bus/actor.h"
#include "vayl_ipc/messages.h"

namespace actor_ztna {

using ListTargets =
    vayl_ipc::Forwarded<vayl_ipc::request::ListTargets, bus::ActorRequest::ListTargets>;

// Lists the machines of the organisation that the user may reach. The device API knows virtual
// networks by their ids and the user by their names, which the registration has. Listings run side
// by side, and keep nothing.
class ZtnaActor : public bus::Actor {
 public:
  ZtnaActor();

 private:
  async::Task<> run() override;

  async::TaskSet<> listings_;
};

}  // namespace actor_ztna
