#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "async/notify.h"
#include "vayl_ipc/response.h"

namespace actor_ipc {

// The broadcasts that a client has missed by reading too slowly. Keeps the newest of each kind,
// which tells the client what to ask for anew, and no lines of the DNS log. Any thread may use it.
class MissedBroadcasts {
 public:
  using Frame = std::shared_ptr<const std::string>;

  // Tells the broadcasts of one kind from those of another.
  using Kind = std::pair<vayl_ipc::ResponseKind, std::size_t>;
  static Kind kind_of(const vayl_ipc::IpcResponse& broadcast);

  void keep(Kind kind, Frame frame);
  // Call it before a newer one of this kind is sent.
  void forget(Kind kind);
  // Null when nothing is left.
  Frame take();
  async::Notify::Notified added() { return added_.notified(); }

 private:
  std::mutex mutex_;
  std::map<Kind, Frame> frames_;
  async::Notify added_;
};

}  // namespace actor_ipc
