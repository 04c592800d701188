/*
 * Passes an attempt's peer on as the establishing stage, or does nothing when the attempt has no
 * status updater.
 */
#include "edge_dialer/dialer.h"

namespace edge_dialer {

void Attempt::report_establishing() const {
  if (status) status->advance_stage(daemon_status::EstablishingConnection{peer});
}

}  // namespace edge_dialer
