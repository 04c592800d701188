#pragma once

#include "actor_connection/controller.h"

namespace actor_connection {

// Keeps what connections have learnt about the Mac's uplink for the next ones, and forgets it when
// the Mac has another uplink. If the uplink changes during a start, the memory is cleared only once
// that start has ended, since it still learns from the last uplink.
//
// For the run loop only.
class UplinkMemory {
 public:
  explicit UplinkMemory(const network_info::NetworkInfo& network);

  void forget(const network_info::NetworkInfo& now);
  void forget_after_start() { has_left_ = true; }
  // Returns whether the uplink has changed during the start.
  bool on_start_ended(const network_info::NetworkInfo& now);

  LearntPreferences preferences;
  edge_dialer::ConnectionIdCache connection_ids;

 private:
  std::vector<ip::Address> addresses_;  // in the last network that had any
  bool has_left_ = false;
};

}  // namespace actor_connection
