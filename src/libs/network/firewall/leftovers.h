#pragma once

#include "packet_filter/control.h"

namespace firewall {

// Removes the rules that a killed daemon has left in the packet filter, if there are any. Blocks.
packet_filter::Result<> remove_leftover_rules();

}  // namespace firewall
