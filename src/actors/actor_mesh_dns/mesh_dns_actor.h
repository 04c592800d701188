#pragma once

#include "async/task_set.h"
#include "bus/actor.h"
#include "vayl_ipc/messages.h"

namespace actor_mesh_dns {

using MeshDnsRequest = vayl_ipc::Forwarded<vayl_ipc::request::MeshDns, bus::ActorRequest::MeshDns>;

// Lists and changes the device's names in its organisation's mesh DNS. They are kept at the device
// API alone: each operation reads the list, and then writes once at most. Operations run side by
// side, in no order.
class MeshDnsActor : public bus::Actor {
 public:
  MeshDnsActor();

 private:
  async::Task<> run() override;

  async::TaskSet<> operations_;
};

}  // namespace actor_mesh_dns
